/** The first 32 bits of the fractional parts of the cube (and square) roots of the first primes. */
const fraction = (root: number) => ((root % 1) * 2 ** 32) | 0;
const primes: number[] = [];
for (let n = 2; primes.length < 64; n++) if (primes.every(prime => n % prime)) primes.push(n);
const ROUNDS = Int32Array.from(primes, prime => fraction(Math.cbrt(prime)));
const START = Int32Array.from(primes.slice(0, 8), prime => fraction(Math.sqrt(prime)));

const BLOCK = 64;

/**
 * SHA-256 in steps, for files too large for the platform's digest, which takes its input whole and copies it once more.
 * Slower than the platform's: use that one for everything that fits in memory with ease.
 */
export class Sha256 {
  private readonly state = START.slice();
  private readonly words = new Int32Array(BLOCK);
  private readonly rest = new Uint8Array(BLOCK);
  private length = 0;

  update(bytes: Uint8Array): this {
    let at = 0;
    const held = this.length % BLOCK;
    this.length += bytes.length;
    if (held) {
      at = Math.min(BLOCK - held, bytes.length);
      this.rest.set(bytes.subarray(0, at), held);
      if (held + at < BLOCK) return this;
      this.compress(this.rest, 0, 1);
    }
    const blocks = Math.floor((bytes.length - at) / BLOCK);
    this.compress(bytes, at, blocks);
    this.rest.set(bytes.subarray(at + blocks * BLOCK));
    return this;
  }

  /** Ends the computation. */
  digest(): Uint8Array<ArrayBuffer> {
    const { length } = this;
    const padding = new Uint8Array(9 + ((2 * BLOCK - 9 - (length % BLOCK)) % BLOCK));
    padding[0] = 0x80;
    const view = new DataView(padding.buffer);
    view.setUint32(padding.length - 8, Math.floor(length / 2 ** 29));
    view.setUint32(padding.length - 4, (length * 8) % 2 ** 32);
    this.update(padding);
    const digest = new Uint8Array(32);
    const out = new DataView(digest.buffer);
    this.state.forEach((word, index) => {
      out.setInt32(4 * index, word);
    });
    return digest;
  }

  private compress(bytes: Uint8Array, start: number, blocks: number): void {
    const { state, words } = this;
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    // One by one: taking the eight apart as a list costs half the speed.
    let a = state[0]!;
    let b = state[1]!;
    let c = state[2]!;
    let d = state[3]!;
    let e = state[4]!;
    let f = state[5]!;
    let g = state[6]!;
    let h = state[7]!;
    for (let at = start; at < start + blocks * BLOCK; at += BLOCK) {
      for (let i = 0; i < 16; i++) words[i] = view.getInt32(at + 4 * i);
      for (let i = 16; i < 64; i++) {
        const x = words[i - 15]!;
        const y = words[i - 2]!;
        const s0 = ((x >>> 7) | (x << 25)) ^ ((x >>> 18) | (x << 14)) ^ (x >>> 3);
        const s1 = ((y >>> 17) | (y << 15)) ^ ((y >>> 19) | (y << 13)) ^ (y >>> 10);
        words[i] = (words[i - 16]! + s0 + words[i - 7]! + s1) | 0;
      }
      for (let i = 0; i < 64; i++) {
        const s1 = ((e >>> 6) | (e << 26)) ^ ((e >>> 11) | (e << 21)) ^ ((e >>> 25) | (e << 7));
        const t1 = (h + s1 + ((e & f) ^ (~e & g)) + ROUNDS[i]! + words[i]!) | 0;
        const s0 = ((a >>> 2) | (a << 30)) ^ ((a >>> 13) | (a << 19)) ^ ((a >>> 22) | (a << 10));
        const t2 = (s0 + ((a & b) ^ (a & c) ^ (b & c))) | 0;
        h = g;
        g = f;
        f = e;
        e = (d + t1) | 0;
        d = c;
        c = b;
        b = a;
        a = (t1 + t2) | 0;
      }
      a = state[0] = (a + state[0]!) | 0;
      b = state[1] = (b + state[1]!) | 0;
      c = state[2] = (c + state[2]!) | 0;
      d = state[3] = (d + state[3]!) | 0;
      e = state[4] = (e + state[4]!) | 0;
      f = state[5] = (f + state[5]!) | 0;
      g = state[6] = (g + state[6]!) | 0;
      h = state[7] = (h + state[7]!) | 0;
    }
  }
}
