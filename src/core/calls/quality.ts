import type { VideoPath } from '../transport/protocol.ts';
import { choisirPaireCandidate } from '../transport/rtc.ts';

/** A link's loss is that of the last ten seconds. */
const WINDOW = 10_000;

/** The last measurement of a link. */
export interface LinkQuality {
  /** Milliseconds there and back; null when unknown. */
  rtt: number | null;
  /** Percent of the packets of the last ten seconds. */
  loss: number;
  kbps: number;
  /** 0 unknown, 1 poor, 2 good, 3 excellent. */
  level: 0 | 1 | 2 | 3;
  bytes: number;
  audio: { recus: number; octetsRecus: number; perdus: number; envoyes: number; octetsEnvoyes: number };
  viaRelais: boolean;
  chemin: 'direct (réseau local)' | 'direct (NAT traversé)' | 'relais' | 'inconnu';
  /** Candidate types at both ends. */
  local: string | null;
  distant: string | null;
  lostCumul: number;
  receivedCumul: number;
  /** When it was made, on a clock that only goes forward. */
  at: number;
  /** Packets between two measurements, and when the later one was made. */
  fenetre: { perdus: number; recus: number; at: number }[];
}

const CHEMINS = {
  local: 'direct (réseau local)',
  nat: 'direct (NAT traversé)',
  relais: 'relais',
  inconnu: 'inconnu',
} as const satisfies Record<VideoPath, LinkQuality['chemin']>;

function levelOf(rtt: number | null, loss: number): LinkQuality['level'] {
  if (rtt === null) return 0;
  if (rtt < 150 && loss < 2) return 3;
  return rtt < 350 && loss < 8 ? 2 : 1;
}

function pathOf(types: (string | undefined)[]): VideoPath {
  if (types.includes('relay')) return 'relais';
  return types.includes('srflx') ? 'nat' : 'local';
}

/** What a link's statistics say, after the measurement before. `at` may come unevenly: rates go by the time that has really passed. */
export function measure(
  report: Iterable<any>,
  before: LinkQuality | undefined,
  at: number,
): { quality: LinkQuality; path: VideoPath } {
  const stats = [...report];
  const byId = new Map(stats.map(one => [one.id, one]));
  const transport = stats.find(({ type }) => type === 'transport');
  const pairs = stats.filter(({ type }) => type === 'candidate-pair');
  const pair = choisirPaireCandidate<any>(pairs, transport?.selectedCandidatePairId);
  const rtt = Number.isFinite(pair?.currentRoundTripTime) ? pair.currentRoundTripTime * 1000 : null;

  const audio = { recus: 0, octetsRecus: 0, perdus: 0, envoyes: 0, octetsEnvoyes: 0 };
  const total = { lost: 0, received: 0, bytes: 0 };
  for (const one of stats) {
    const { type, kind, packetsLost = 0, packetsReceived = 0, bytesReceived = 0, packetsSent = 0, bytesSent = 0 } = one;
    if (type === 'inbound-rtp') {
      total.lost += packetsLost;
      total.received += packetsReceived;
      total.bytes += bytesReceived;
    }
    if (kind !== 'audio') continue;
    if (type === 'inbound-rtp') Object.assign(audio, { recus: packetsReceived, octetsRecus: bytesReceived, perdus: packetsLost });
    if (type === 'outbound-rtp') Object.assign(audio, { envoyes: packetsSent, octetsEnvoyes: bytesSent });
  }

  const [local, distant] = [byId.get(pair?.localCandidateId), byId.get(pair?.remoteCandidateId)];
  const path = pair ? pathOf([local?.candidateType, distant?.candidateType]) : 'inconnu';
  const step = {
    perdus: Math.max(0, total.lost - (before?.lostCumul ?? 0)),
    recus: Math.max(0, total.received - (before?.receivedCumul ?? 0)),
    at,
  };
  const fenetre = [...(before?.fenetre ?? []), step].filter(one => at - one.at < WINDOW);
  const lost = fenetre.reduce((sum, { perdus }) => sum + perdus, 0);
  const packets = fenetre.reduce((sum, { recus }) => sum + recus, lost);
  const loss = packets ? (lost / packets) * 100 : (before?.loss ?? 0);
  const elapsed = before ? at - before.at : 0;
  const quality: LinkQuality = {
    rtt,
    loss,
    // Bits in a millisecond are kilobits in a second
    kbps: elapsed > 0 ? Math.round((Math.max(0, total.bytes - before!.bytes) * 8) / elapsed) : 0,
    level: levelOf(rtt, loss),
    bytes: total.bytes,
    audio,
    viaRelais: path === 'relais',
    chemin: CHEMINS[path],
    local: local?.candidateType ?? null,
    distant: distant?.candidateType ?? null,
    lostCumul: total.lost,
    receivedCumul: total.received,
    at,
    fenetre,
  };
  return { quality, path };
}
