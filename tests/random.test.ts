import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import type { Message } from '../src/core/store/types.ts';
import { eventually } from './support/eventually.ts';
import { browser, server } from './support/stage.ts';
import { introduce, linkDevice, Visitor } from './support/visitor.ts';
import { Wire } from './support/wire.ts';

// Two people, or a group of three, write and use every tool while links, pages, disks and the server come and go. For a long run:
// SEEDS=1,2,3 STEPS=300 npx vitest run --project journeys tests/random.test.ts
// The everyday run is one short group.
const SEEDS = (process.env.SEEDS ?? '21').split(',').map(Number);
const CONVERSATIONS = process.env.SEEDS ? ['two people', 'a group'] : ['a group'];
const STEPS = Number(process.env.STEPS ?? 60);
/** How long a step may take in a page; what a busy machine has kept that page or its disk waiting for does not count. */
const SLOW = 2000;
const DAY = 86_400_000;
/** A record of so many characters holds no voice note and no hand-in. */
const SMALL = 6000;
/** What is to be found in the console while the server or the disk is away. */
const OF_THE_LINE =
  /^Failed to load resource|^WebSocket connection|injoignable|erreur serveur|refused by the disk|^Failed to load module script/;

let wire: Wire;
beforeAll(async () => {
  wire = await Wire.before(server.port);
});
afterAll(() => wire?.close());

declare global {
  /** How many writes the database of a page refuses from now on, and until when it refuses all that are larger than so many characters. */
  var refusing: { left: number; until: number; largest: number } | undefined;
}

/** Has the database of a page refuse the next writes, or for a while all of them, or all that are larger than `largest`. */
const refuse = ({ visitor: { page } }: Device, left: number, time = 0, largest = 0) =>
  page.evaluate(
    ([left, time, largest]) => {
      const refusal = { left, until: performance.now() + time, largest };
      if (globalThis.refusing) return void Object.assign(globalThis.refusing, refusal);
      globalThis.refusing = refusal;
      for (const write of ['put', 'delete'] as const) {
        const former = IDBObjectStore.prototype[write] as (this: IDBObjectStore, ...given: any[]) => IDBRequest<any>;
        IDBObjectStore.prototype[write] = function (this: IDBObjectStore, ...given: unknown[]) {
          const isTooLarge = () => JSON.stringify(given[0]).length > refusal.largest;
          if (refusal.left-- > 0 || (performance.now() < refusal.until && isTooLarge()))
            throw new DOMException('refused by the disk', 'UnknownError');
          return former.apply(this, given);
        };
      }
    },
    [left, time, largest] as const,
  );

/** A page of the built application. Two of one browser are two devices here that share their storage. */
interface Device {
  visitor: Visitor;
  /** The conversation, by its name on this device. */
  chatId: string;
  /** Two devices that change the same reaction at once need not agree: each has its own. */
  emoji: string;
  /** The page that has brought this one up. */
  opener?: Device;
}

/** A question, by its kind: how it is asked, and how others answer it. */
type Call = [method: string, ...args: unknown[]];
const QUESTIONS: Record<string, { ask: Call; answers: ((id: string, n: number) => Call)[] }> = {
  sondage: {
    ask: ['sendSondage', { question: 'Qui ?', options: ['A', 'B', 'C'].map(texte => ({ texte })), multiple: false }],
    answers: [
      (id, n) => ['voterSondage', id, [`o${1 + (n % 3)}`]],
      (id, n) => ['voterSondage', id, [`o${1 + (n % 3)}`]],
      id => ['cloturerSondage', id],
    ],
  },
  anonyme: {
    ask: ['sendSondage', { question: 'Qui donc ?', options: ['A', 'B', 'C'].map(texte => ({ texte })), anonyme: true }],
    answers: [(id, n) => ['voterSondage', id, [`o${1 + (n % 3)}`]]],
  },
  disponibilite: {
    ask: ['sendDisponibilite', { titre: 'Quand ?', creneaux: [1, 2, 3].map(day => ({ quand: Date.now() + day * DAY })) }],
    answers: [(id, n) => ['repondreDisponibilite', id, [`c${1 + (n % 3)}`]]],
  },
  reunion: {
    ask: ['envoyerReunion', { titre: 'Point', ordreDuJour: ['Budget'], quand: Date.now() + DAY, dureeMin: 30 }],
    answers: [
      (id, n) => ['envoyerPresence', id, ['present', 'retard', 'absent'][n % 3]],
      (id, n) => ['envoyerDecisionReunion', id, `Décision ${n}`],
    ],
  },
  tache: {
    ask: ['envoyerTache', { titre: 'Devis', echeance: Date.now() + DAY }],
    answers: [(id, n) => ['changerEtatTache', id, ['a-faire', 'en-cours', 'termine'][n % 3]]],
  },
  quiz: {
    ask: [
      'sendQuiz',
      { titre: 'Capitales', questions: [{ intitule: 'Norvège ?', options: [{ texte: 'Oslo' }, { texte: 'Rome' }], bonne: 0 }] },
    ],
    answers: [(id, n) => ['repondreQuiz', id, { q1: `q1o${1 + (n % 2)}` }]],
  },
  devoir: {
    ask: ['envoyerDevoir', { titre: 'Lecture', consigne: '', echeance: Date.now() + DAY }],
    answers: [(id, n) => ['envoyerDevoirRendu', id, 'a file', { name: `copie${n}.txt` }]],
  },
  live: {
    ask: ['startLivePosition', { lat: 48.1, lon: 2.2 }],
    answers: [(id, n) => ['updateLivePosition', id, { lat: 48 + (n % 9) / 10, lon: 2 }], id => ['stopLivePosition', id]],
  },
  echeance: { ask: ['sendEcheance', { titre: 'Examen', quand: Date.now() + DAY }], answers: [] },
  planning: {
    ask: ['envoyerPlanning', { titre: 'Semestre', entrees: [{ jour: 1, debut: '08:00', fin: '09:00', matiere: 'Droit' }] }],
    answers: [],
  },
  paquet: { ask: ['envoyerPaquetFiches', { titre: 'Villes', fiches: [{ question: 'Où ?', reponse: 'Ici' }] }], answers: [] },
  capsule: { ask: ['sendCapsule', { texte: 'Plus tard', openAt: Date.now() + DAY }], answers: [] },
  statut: {
    ask: ['envoyerStatut', { texte: 'Salle 12', couleur: 'vert', duree: DAY, expiresAt: Date.now() + DAY }],
    answers: [],
  },
  voice: { ask: ['sendAttachment', 'a file', { kind: 'voice', name: 'note.webm', duration: 2 }], answers: [] },
};

/** What a group with signed roles adds. Whoever may not is refused. */
const inGroup = (n: number, memberIds: string[], msgId: string | undefined): Call =>
  (
    [
      ['activerEtatV2'],
      ['setRole', memberIds[n % 3], ['admin', 'moderator', 'member'][(n % 4) % 3]],
      ['ajouterRessource', 'a file', { name: `cours${n}.pdf`, type: 'td' }],
      ['sendAnnonce', `Annonce ${n}`],
      ['pinMessage', msgId],
    ] satisfies Call[]
  )[Math.floor(n / 12) % 5]!;

/**
 * Calls the store as its screens do; a refusal with a code, or of the disk, is an answer. Resolves with the message's id, if there is one,
 * and with null when nothing was done.
 */
async function call({ visitor, chatId }: Device, [method, ...args]: Call): Promise<string | null> {
  const done = await visitor.page.evaluate(
    async ([method, chatId, args]) => {
      const { app } = kelvo;
      const given = args.map(value => (value === 'a file' ? new File(['x'.repeat(5000)], 'f', { type: 'audio/webm' }) : value));
      let starved = 0;
      let asked = 0;
      let isOver = false;
      const opening = indexedDB.open('probe');
      opening.onupgradeneeded = () => opening.result.createObjectStore('rows', { autoIncrement: true });
      await new Promise(resolve => opening.addEventListener('success', resolve));
      /** Writes next to nothing again and again: whatever that takes the machine has taken from the step, too. */
      const late = () => Math.max(0, performance.now() - asked - 5);
      const probe = async () => {
        while (!isOver) {
          asked = performance.now();
          const writing = opening.result.transaction('rows', 'readwrite');
          writing.objectStore('rows').add(0);
          await new Promise(resolve => writing.addEventListener('complete', resolve));
          starved += late();
          asked = Number.POSITIVE_INFINITY;
          await new Promise(resolve => setTimeout(resolve, 5));
        }
        opening.result.close();
      };
      void probe();
      const began = performance.now();
      const taken = () => performance.now() - began - starved - late();
      try {
        // Words stand on the screen before they have left: nobody waits for that
        const standing = new Promise<Message>(resolve => {
          const look = ({ detail: { message } }: CustomEvent<{ message: Message }>) => {
            const { id, text, attachment } = message;
            if (![id, text].includes(args[0] as string) && (!attachment || attachment.name !== (args.at(-1) as File)?.name))
              return;
            if (method === 'deleteMessage' ? !message.deleted : method === 'editMessage' && text !== args[1]) return;
            resolve(message);
            app.removeEventListener('message', look);
            app.removeEventListener('message-update', look);
          };
          app.addEventListener('message', look);
          app.addEventListener('message-update', look);
        });
        const message = await Promise.race([standing, (app as any)[method](chatId, ...given)]);
        return { id: message?.id ?? '', took: taken() };
      } catch (error) {
        const { code, offline } = error as { code?: string; offline?: boolean };
        const isUnreachable = offline || String(error).includes('dynamically imported'); // no background worker keeps the parts here
        if (!code && !isUnreachable && !String(error).includes('refused by the disk')) throw error;
        return { id: null, took: taken() };
      } finally {
        isOver = true;
      }
    },
    [method, chatId, args] as const,
  );
  // A live share begins when the one before has ended for everybody
  if (done.took > SLOW && method !== 'startLivePosition') slow.push(`${method} ${Math.round(done.took)} ms`);
  return done.id;
}
const slow: string[] = [];

test.each(SEEDS.flatMap(seed => CONVERSATIONS.map(who => [seed, who] as const)))(
  'whatever happens on the way, all devices show the same conversation in the end (seed %i, %s)',
  { timeout: 120_000 + STEPS * 4000 },
  async (seed, who) => {
    let state = seed;
    const random = () => {
      state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
      return state / 2 ** 32;
    };
    const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
    const steps: string[] = [];
    slow.length = 0;

    const people = await Promise.all(
      (who === 'a group' ? ['Ana', 'Noé', 'Lou'] : ['Ana', 'Noé']).map(async name => {
        const visitor = await Visitor.arrive(browser, wire);
        return { visitor, id: await visitor.signUp(name) };
      }),
    );
    const [ana, ...others] = people as [(typeof people)[0], ...typeof people];
    for (const { visitor } of others) await introduce(ana.visitor, visitor);
    const group =
      who === 'a group' &&
      (await ana.visitor.page.evaluate(
        memberIds => kelvo.app.createGroupChat({ name: 'Classe', memberIds }).id,
        others.map(({ id }) => id),
      ));

    const devices: Device[] = [];
    const emojis = Array.from({ length: 60 }, (_, at) => String.fromCodePoint(0x1f400 + at));
    /** Opens the conversation on the screen of a page that has the account. */
    async function show(device: Device): Promise<void> {
      const { page } = device.visitor;
      await page.waitForFunction(() => globalThis.kelvo?.ui && kelvo.app.me);
      const peer = (await page.evaluate(() => kelvo.app.me!.id)) === ana.id ? others[0]!.id : ana.id;
      if (group) await page.waitForFunction(id => kelvo.app.chats.get(id)?.members.length === 3, group);
      device.chatId = group || (await page.evaluate(id => kelvo.app._ensureDmChat(id).id, peer));
      await page.evaluate(id => kelvo.ui!.openChat(id), device.chatId);
    }
    async function enter(visitor: Visitor, opener?: Device): Promise<void> {
      const device = { visitor, chatId: '', opener, emoji: emojis.pop() ?? '👍' };
      await show(device);
      devices.push(device);
    }
    /** Another device, which gets the account and all that was written from one that has it. */
    async function link({ visitor: { page } }: Device): Promise<void> {
      await mend();
      await page.waitForFunction(() => kelvo.app.status === 'online');
      await enter(await linkDevice(browser, wire, page));
    }
    let up = true;
    let isFull = false;
    let proxied = 0;
    const toggle = () => {
      up = !up;
      isFull = false;
      return up ? server.start() : server.kill();
    };
    const isReachable = () => up && !proxied;
    /** A proxy answers everything for so long. */
    function interpose(time: number): void {
      clearTimeout(proxied);
      proxied = time && Number(setTimeout(interpose, time, 0));
      wire.interpose(time > 0);
    }
    /** From now on nothing stands in anybody's way. */
    async function mend(): Promise<void> {
      if (proxied) interpose(0);
      if (!up) await toggle();
      server.fill(false);
      isFull = false;
      for (const device of devices) await refuse(device, 0);
    }

    await Promise.all(people.map(({ visitor }) => enter(visitor)));
    devices.sort((a, b) => people.findIndex(p => p.visitor === a.visitor) - people.findIndex(p => p.visitor === b.visitor));
    await link(devices[0]!);

    const texts = new Map<string, { device: Device; text: string | null }>();
    const asked: { kind: string; id: string; device: Device }[] = [];
    const inPage = (work: () => unknown) => (device: Device) => device.visitor.page.evaluate(work);
    const actions: [weight: number, name: string, act: (device: Device) => Promise<unknown>][] = [
      [
        40,
        'write',
        async device => {
          const text = `text ${texts.size + 1}`;
          const id = await call(device, ['sendText', text]);
          if (id) texts.set(id, { device, text });
        },
      ],
      [
        15,
        'ask',
        async device => {
          const kind = pick(Object.keys(QUESTIONS));
          steps.push(`   ${kind}`);
          const id = await call(device, QUESTIONS[kind]!.ask);
          if (id) asked.push({ kind, id, device });
          else steps.push('   refused');
        },
      ],
      [
        30,
        'answer',
        async device => {
          const question = pick(asked.filter(({ kind }) => QUESTIONS[kind]!.answers.length));
          if (!question) return;
          const answer = pick(QUESTIONS[question.kind]!.answers)(question.id, Math.floor(random() * 1000));
          steps.push(`   ${answer.join(' ')}`);
          await call(device, answer);
        },
      ],
      [
        group ? 10 : 0,
        'use the group',
        async device => {
          const [msgId] = pick([...texts]) ?? [];
          const used = inGroup(
            Math.floor(random() * 1000),
            people.map(({ id }) => id),
            msgId,
          );
          steps.push(`   ${used.join(' ')}`);
          await call(device, used);
        },
      ],
      [
        6,
        'edit',
        async () => {
          const [id, message] = pick([...texts].filter(([, { text }]) => text)) ?? [];
          if (!message) return;
          const text = random() < 0.5 ? null : `edited ${steps.length}`;
          const done = await call(message.device, text ? ['editMessage', id, text] : ['deleteMessage', id, true]);
          if (done !== null) message.text = text;
        },
      ],
      [
        6,
        'react',
        async device => {
          const [id] = pick([...texts].filter(([, { text }]) => text)) ?? [];
          if (id) await call(device, ['react', id, device.emoji]);
        },
      ],
      [5, 'cut the socket', inPage(() => kelvo.app.net!._dropSocket(kelvo.app.net!.ws, 'test'))],
      [
        5,
        'lose the line without a word',
        inPage(() => {
          const { ws } = kelvo.app.net!;
          if (!ws) return;
          ws.send = () => {};
          ws.addEventListener('message', event => event.stopImmediatePropagation(), { capture: true });
        }),
      ],
      [
        4,
        'relay only',
        inPage(() => {
          kelvo.app.peers!.send = () => false;
        }),
      ],
      [4, 'direct again', inPage(() => void delete (kelvo.app.peers as Partial<{ send: unknown }>).send)],
      [3, 'a link that swallows', inPage(() => void Object.assign(kelvo.app.peers!, { send: () => true }))],
      [
        3,
        'everything arrives late and twice',
        inPage(() => {
          const { app } = kelvo;
          const take = Object.getPrototypeOf(app)._onEnvelope.bind(app);
          app._onEnvelope = async (...envelope) => {
            await new Promise(resolve => setTimeout(resolve, 200));
            await Promise.all([take(...envelope), take(...envelope)]);
          };
        }),
      ],
      [
        6,
        'reload',
        async device => {
          if (!isReachable()) return; // there is nobody to load it from
          await device.visitor.page.reload();
          await show(device);
        },
      ],
      [
        4,
        'open or close another page of the browser',
        async device => {
          const opener = device.opener ?? device;
          const other = devices.find(one => one.opener === opener);
          if (other) {
            devices.splice(devices.indexOf(other), 1);
            for (const held of [...texts.values(), ...asked]) if (held.device === other) held.device = opener;
            complaints.push(...other.visitor.complaints);
            const closed = other.visitor.page.waitForEvent('close');
            await other.visitor.page.close({ runBeforeUnload: true }); // as a person does
            await closed;
          } else if (isReachable()) {
            const visitor = new Visitor(await opener.visitor.page.context().newPage());
            await visitor.page.goto(wire.url);
            await enter(visitor, opener);
          }
        },
      ],
      [6, 'kill or start the server', toggle],
      [5, 'the disk refuses a few writes', device => refuse(device, 1 + Math.floor(random() * 3))],
      [3, 'the disk refuses everything for half a minute', device => refuse(device, 0, 30_000)],
      [
        6,
        'the disk takes small writes alone for half a minute, and a voice note leaves',
        async device => {
          await refuse(device, 0, 30_000, SMALL);
          await call(device, QUESTIONS.voice!.ask);
        },
      ],
      [
        4,
        'the server’s disk is full, or has room again',
        async () => {
          isFull = !isFull;
          server.fill(isFull);
        },
      ],
      [3, 'a proxy answers everything for ten seconds', async () => interpose(10_000)],
    ];
    const complaints: string[] = [];

    const total = actions.reduce((sum, [weight]) => sum + weight, 0);
    for (let step = 0; step < STEPS; step++) {
      if (step === Math.floor(STEPS / 2)) await link(devices[1]!);
      if (step === Math.floor(STEPS * 0.8)) interpose(10_000);
      let left = random() * total;
      const [, name, act] = actions.find(([weight]) => {
        left -= weight;
        return left < 0;
      })!;
      const device = pick(devices);
      steps.push(`${devices.indexOf(device)}: ${name}`);
      await act(device);
      if (random() < 0.3) await new Promise(resolve => setTimeout(resolve, random() * 300));
    }

    await mend();
    for (const { visitor } of devices) await visitor.page.evaluate(() => void kelvo.app.connect().catch(() => {}));
    await Promise.all(devices.map(({ visitor }) => visitor.online()));

    /** What the disk of a device holds of the conversation: all that is the same for everybody. */
    const heldOn = ({ visitor, chatId }: Device) =>
      visitor.page.evaluate(async chatId => {
        const request = indexedDB.open('kelvo');
        await new Promise(resolve => request.addEventListener('success', resolve));
        const reading = request.result.transaction('messages').objectStore('messages').getAll();
        await new Promise(resolve => reading.addEventListener('success', resolve));
        request.result.close();
        const local = new Set([
          'chatId',
          'state',
          'via',
          'outgoing',
          'hasLeft',
          'receipts',
          'attachment',
          'reactions',
          'mentions',
          'editedAt',
          'readByMe',
        ]);
        return (reading.result as any[])
          .filter(message => message.chatId === chatId && !message.system && !message.deleted)
          .sort((a, b) => (a.id < b.id ? -1 : 1))
          .map(message => {
            const { attachment, reactions = {}, live, state } = message;
            // A share that one device stops while another moves it may end a step apart
            if (live && !live.actif) message.live = message.position = null;
            const shared = Object.entries(message).filter(([key, value]) => !local.has(key) && value != null && value !== false);
            return JSON.stringify([
              ...shared.sort(([a], [b]) => (a < b ? -1 : 1)),
              attachment?.name,
              ['sending', 'queued', 'failed'].includes(state) || attachment?.pending ? `on its way: ${state}` : '',
              Object.keys(reactions).sort(),
            ]);
          });
      }, chatId);
    /** What its page knows of the group. */
    const groupOn = ({ visitor, chatId }: Device) =>
      visitor.page.evaluate(chatId => {
        const { state, pins = [], admins, members } = kelvo.app.chats.get(chatId)!;
        const library = kelvo.app
          .bibliothequeDe(chatId)
          .entries.map(({ name }) => name)
          .sort();
        // Without signed roles each device has pins of its own
        return { version: state?.version, pins: state && pins.map(({ msgId }) => msgId), admins, members, library };
      }, chatId);
    /** The latest cards: older ones are drawn when they come into sight. */
    const cardsOn = async ({ visitor: { page } }: Device) => {
      // What stands on the disk is drawn when the page has heard that it does, as it has before it can read there again
      await page.evaluate(() => kelvo.app.search('nothing of the kind'));
      await page.waitForFunction(() => !kelvo.ui!.chat!.renderScheduled); // after a drawing the list rests, for seconds on a busy machine
      return (await page.locator('#messages .card').allTextContents())
        .slice(-8)
        .map(text => text.replace(/Encore \d+ min|dans( \d+ (j|h|min))+|Mise à jour interrompue/, ''));
    };
    const expected = [...texts.values()].flatMap(({ text }) => text ?? []).sort();
    await eventually(async () => {
      for (const { visitor } of devices) await visitor.page.evaluate(() => kelvo.app._flushOutbox(null, { force: true }));
      const held = await Promise.all(devices.map(heldOn));
      const lines = [...new Set(held.flat())].filter(line => !held.every(lines => lines.includes(line)));
      const apart = lines.map(line => `${held.map(lines => Number(lines.includes(line))).join('')} ${line}`);
      expect(apart, steps.join('\n')).toEqual([]);
      if (group) {
        const [state, ...states] = await Promise.all(devices.map(groupOn));
        for (const other of states) expect(other, steps.join('\n')).toEqual(state);
      }
      const written = held[0]!.flatMap(line => /\["kind","text"\].*\["text","([^"]*)"\]/.exec(line)?.[1] ?? []);
      expect(written.sort(), steps.join('\n')).toEqual(expected);
    });
    for (const device of devices) {
      const shown = await cardsOn(device);
      await device.visitor.page.reload();
      await show(device);
      await eventually(async () => {
        const again = await cardsOn(device);
        expect(again.length > 0, steps.join('\n')).toBe(shown.length > 0);
        expect(again, steps.join('\n')).toEqual(shown.slice(-again.length));
      });
    }
    complaints.push(...devices.flatMap(({ visitor }) => visitor.complaints));
    expect(complaints.filter(complaint => !OF_THE_LINE.test(complaint))).toEqual([]);
    expect(slow).toEqual([]);
    for (const { visitor } of devices) await visitor.page.context().close();
  },
);
