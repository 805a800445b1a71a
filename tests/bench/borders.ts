/*
 * Measures how long a friend's text takes to appear on Ana's screen while three other accounts
 * flood her with large envelopes of one type after another, and then how long her conversations
 * take to open after a reload. `measure` sets up the accounts, `meet` gives the three flooders
 * their different relations to Ana, and `send` floods while `textTime` keeps timing texts from
 * Noé. The flooders work without a page, straight on the server's API. Ana's page is a `BarePage`,
 * so that the driver's own handling of long frames does not enter the times.
 */
import type { Browser, Page } from 'playwright';
import type {} from '../../src/app.ts';
import { encryptJson, type PublicJwk, sharedKey } from '../../src/core/transport/crypto.ts';
import { createEnvelope, type EnvelopeType, randomId, T } from '../../src/core/transport/protocol.ts';
import { openBrowser } from '../support/browser.ts';
import { Person } from '../support/person.ts';
import type { TestServer } from '../support/server.ts';
import { Visitor } from '../support/visitor.ts';
import { BarePage } from './bare-page.ts';
import { type Figure, under } from './figure.ts';
import { watchScreen } from './screens.ts';

/** Envelopes of each type from each person, or more where there are more shapes. */
const FLOOD = 15;
/** Characters of the longest body that the server lets through once it is sealed. */
const LONGEST = 1_570_000;
/** Bodies of other lengths pass other limits. */
const LENGTHS = [LONGEST, 900_000, 250_000, 90_000, 2500];

// The engine under the tests lacks the quick way that browsers have.
Object.assign(Uint8Array.prototype, {
  toBase64(this: Uint8Array, { alphabet }: { alphabet: 'base64' | 'base64url' }) {
    // Offset and length are passed on because an array may be a view of part of a larger buffer.
    return Buffer.from(this.buffer, this.byteOffset, this.byteLength).toString(alphabet);
  },
});

/** A list of at most `length` characters as JSON. */
const many = <V>(length: number, value: (n: number) => V): V[] =>
  Array.from({ length: Math.floor(length / (JSON.stringify(value(99_999)).length + 1)) }, (_, n) => value(n));

/**
 * One sender of the flood, with the key shared with Ana, whose id is `to`. `groupId` is set for
 * the group member alone. The order of `known` matters: after `meet`, a contact or member has
 * Ana's message first and their own second, and `bodies` replies and reacts to the first but edits
 * the second. The stranger keeps two made-up ids.
 */
interface Flooder {
  role: string;
  person: Person;
  key: CryptoKey;
  to: string;
  groupId: string | undefined;
  /** Messages of the user and of this person that stand in their conversation. */
  known: string[];
}

/** The bodies of one type, each about as long as told, in the shapes that cost most. */
function bodies(type: EnvelopeType, length: number, { known, person, to, groupId }: Flooder): object[] {
  // Counts bytes as they stand in JSON, without the two quotes. For a length of 2500, an emoji of
  // 4 bytes is repeated 625 times, and a line break, escaped to 2 bytes, 1250 times.
  const long = (text: string) => text.repeat(Math.floor(length / (Buffer.byteLength(JSON.stringify(text)) - 2)));
  const id = () => randomId('m');
  const photo = `data:image/png;base64,${long('A')}`;
  switch (type) {
    case T.MESSAGE:
      // Each shape gets its own `msgId` and the flooder's group, if there is one. The body is
      // spread last, so the `groupId` of the last shape wins and names a group other than the
      // flooder's.
      return [
        { kind: 'text', text: long('x') },
        { kind: 'text', text: long('😀') },
        { kind: 'text', text: long('https://a.fr/ ') },
        { kind: 'text', text: long('\n') },
        { kind: 'text', text: '@Ana', mentions: many(length, () => ({ id: to, nom: 'Ana' })) },
        { kind: 'text', text: 'oui', replyTo: { id: known[0], text: long('mot '), senderId: to } },
        {
          kind: 'image',
          attachment: { id: randomId('att'), name: 'a.png', mime: 'image/png', inline: true, data: long('AAAA') },
        },
        {
          kind: 'voice',
          attachment: { id: randomId('att'), name: long('n'), mime: 'audio/webm', peaks: many(length / 2, () => 0.5) },
        },
        { kind: 'contact', contact: { id: to, name: long('n') } },
        { kind: 'sondage', sondage: { question: 'Qui ?', options: many(length, n => `o${n}`) } },
        { kind: 'text', text: 'nouveau', groupId: randomId('g'), chatName: long('n') },
      ].map(body => ({ ...(groupId && { groupId }), msgId: id(), ...body }));
    case T.RECEIPT:
      // The first list names messages that were made up, the second repeats the few known ids
      // until the length is reached.
      return [
        { state: 'read', ids: many(length, n => `m_made${n}`) },
        { state: 'read', ids: many(length, n => known[n % known.length]) },
      ];
    case T.TYPING:
      return [
        { state: true, groupId, chatId: long('x') },
        { state: true, groupId },
        { state: false, groupId },
      ];
    case T.CONTACT_REQUEST:
    case T.CONTACT_ACCEPT:
    case T.PROFILE: {
      const { sign, ecdh } = person.keys;
      const keys = { signPub: sign.public, ecdhPub: ecdh.public };
      // The second name contains a fresh id each time the bodies are built, so it differs from one
      // length to the next.
      return [
        { name: long('n'), bio: long('b'), message: long('m'), ...keys },
        { name: `Eve ${id()}`, avatar: photo, ...keys },
      ];
    }
    case T.REACTION:
      // One reaction aims at a known message with a new value, the other at an unknown message
      // with a very long one.
      return [
        { targetId: known[0], emoji: id(), op: 'add', groupId },
        { targetId: id(), emoji: long('😀'), op: 'add', groupId },
      ];
    case T.EDIT:
      return [
        { targetId: known[1], text: long('x'), groupId },
        { targetId: id(), text: long('x'), groupId },
      ];
    case T.DELETE:
      // The target is a fresh id, so the messages in `known` are not the ones named; the weight
      // lies in the extra field.
      return [{ targetId: id(), groupId, x: long('x') }];
    case T.EPHEMERAL:
      return [0, 86_400_000].map(duree => ({ kind: 'ephemere', duree, depuis: Date.now(), groupId, x: long('x') }));
    case T.GROUP_UPDATE: {
      // Writing `n` in octal and adding 2222 gives digits from 2 to 9 without a carry: 8 becomes
      // 10, then 2232. The cap of 18,000 characters yields 1058 made-up ids, since each is
      // reckoned at 17 characters with quotes and comma. The last, 1057, is 2041 in octal and
      // becomes 4263, so all of them keep four digits.
      const members = [to, person.id, ...many(Math.min(length, 18_000), n => `kl-QQQQ-${2222 + Number(n.toString(8))}`)];
      // Someone without a group names a random one, while the group member updates the real one.
      const update = { action: 'update', groupId: groupId ?? randomId('g'), setAt: Date.now() };
      return [
        { ...update, members, admins: members },
        { ...update, members: [to, person.id], name: long('n') },
        { ...update, members, avatar: photo },
      ];
    }
    default:
      // Types without a case of their own, among them those that end a contact, get plain filler.
      return [{ groupId, x: long('x'), liste: many(length / 2, n => n) }];
  }
}

/** What is left of a friend’s text, and of every conversation, while others send the longest bodies that there are. */
export async function benchBorders(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    // The `await` matters: without it, `finally` would close the browser while the measuring is
    // still under way.
    return await measure(browser, server);
  } finally {
    await browser.close();
  }
}

async function measure(browser: Browser, server: TestServer): Promise<Figure[]> {
  const [ana, noe] = [await BarePage.open(browser, server.url), await Visitor.arrive(browser, server)];
  const noeId = await noe.signUp('Noé');
  const anaId = await signUp(ana);
  // Has to be in place before the first text, because `textTime` calls `shown` in this page.
  await ana.evaluate(watchScreen);
  await noe.page.evaluate(id => kelvo.app.requestContact(id), anaId);
  await ana.until(id => kelvo.app.contacts.get(id)?.incomingRequest, noeId);
  // The empty `then` drops the result, which would otherwise have to be serialized to leave the
  // page.
  await ana.evaluate(id => kelvo.app.acceptContact(id).then(() => {}), noeId);
  await noe.page.waitForFunction(id => kelvo.app.contacts.get(id)?.added, anaId);
  await noe.page.evaluate(() => {
    kelvo.app.peers!.send = () => false; // by the server, behind all the others
  });
  await ana.evaluate(id => void kelvo.ui!.openChatWithContact(id), noeId);
  const flooders = await meet(server, ana, anaId);

  const times: { type: string; time: number }[] = [];
  const ends: EnvelopeType[] = [T.CONTACT_REJECT, T.CONTACT_REMOVE]; // what makes a stranger of someone comes last
  const others = Object.values(T).filter(type => !ends.includes(type));
  for (const type of [...others, ...ends]) {
    // Not awaited here: the texts are to be timed while the flood is running.
    const flood = Promise.all(flooders.map((flooder, place) => send(flooder, type, place)));
    let isOver = false;
    void flood.then(() => {
      isOver = true;
    });
    // Runs at least once for each type, since `isOver` can change only during an `await`.
    while (!isOver) times.push({ type, time: await textTime(ana, noe.page, anaId) });
    // One more text, sent when the server has taken the whole flood, has to wait behind whatever
    // Ana's page has not yet worked through.
    times.push({ type, time: await textTime(ana, noe.page, anaId) });
  }
  const worst = times.reduce((a, b) => (b.time > a.time ? b : a));
  const label = `a friend’s text while three people send ${3 * FLOOD} of the longest bodies of each type`;
  const openings = await openingTimes(ana);
  return [
    under(label, worst.time, 2000, `${worst.time.toFixed()} ms at worst (${worst.type})`),
    under(`the slowest of the ${openings.length} conversations, opened after that`, Math.max(...openings), 200),
  ];
}

/** Opens every conversation for the first time since a start, until its messages are seen. */
async function openingTimes(page: BarePage): Promise<number[]> {
  await page.evaluate(() => {
    // The mark lives in the old document. Its absence below proves that the new one has loaded;
    // without it, the old page, still online, could pass the test. The reload is put off by a
    // timer so that this call can return first.
    Object.assign(globalThis, { isLeaving: true });
    setTimeout(() => location.reload());
  });
  await page.until(() => !('isLeaving' in globalThis) && kelvo.app.status === 'online' && kelvo.ui && kelvo.app._mail.upToDate);
  return page.evaluate(async () => {
    // The timer set inside the animation frame fires after that frame has had its turn to be
    // painted.
    const frame = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
    const times: number[] = [];
    for (const { id, lastMessage } of kelvo.app.chatsList()) {
      // A conversation without messages would keep `isShown` false and the loop below would not
      // end.
      if (!lastMessage) continue;
      const isShown = () => {
        // The first message on screen must belong to this conversation, as those of the one opened
        // before may still be standing there.
        const first = document.querySelector<HTMLElement>('#messages [data-msg]')?.dataset.msg;
        return kelvo.app.messagesOf(id).some(message => message.id === first);
      };
      await frame();
      const begun = performance.now();
      void kelvo.ui!.openChat(id);
      while (!isShown()) await frame();
      // The messages are in the document by now; this waits for them to be painted too.
      await frame();
      times.push(performance.now() - begun);
    }
    return times;
  });
}

/** Creates the account as a person does. */
async function signUp(page: BarePage): Promise<string> {
  // An element that is not displayed has no client rectangles, so this waits for the button to be
  // visible, not just present.
  await page.until(() => document.querySelector('#btn-create')?.getClientRects().length);
  await page.evaluate(() => {
    document.querySelector<HTMLInputElement>('#create-name')!.value = 'Ana';
    for (const id of ['create-age', 'create-terms', 'btn-create']) document.getElementById(id)!.click();
  });
  await page.until(() => document.querySelector('#btn-start')?.getClientRects().length);
  await page.evaluate(() => document.getElementById('btn-start')!.click());
  await page.until(() => kelvo.app.status === 'online' && kelvo.ui);
  return page.evaluate(() => kelvo.app.me!.id);
}

/** Someone who has only asked, a contact, and a member of a group who is no contact. */
async function meet(server: TestServer, page: BarePage, to: string): Promise<Flooder[]> {
  const flooders: Flooder[] = [];
  for (const role of ['a stranger', 'a contact', 'a group member']) {
    const person = await Person.create(server, role);
    const { body } = await person.request('GET', `/api/directory/${to}`);
    // Derived from the person's private key and Ana's public one out of the directory; everything
    // this person sends her is sealed with it.
    const key = await sharedKey(person.keys.ecdh.private, body.profile.ecdhPub as PublicJwk, person.id, to);
    flooders.push({ role, person, key, to, groupId: undefined, known: ['m_0', 'm_1'] });
  }
  const [stranger, contact, member] = flooders as [Flooder, Flooder, Flooder];
  // Both ask and both requests are awaited, but only the contact is accepted afterwards. The group
  // member sends no request, and comes in through the group that Ana creates.
  for (const { person, key } of [stranger, contact]) {
    const { sign, ecdh } = person.keys;
    const request = { kind: 'contact-request', name: 'Eve', signPub: sign.public, ecdhPub: ecdh.public, from: person.id };
    const envelope = createEnvelope({ from: person.id, to, type: T.CONTACT_REQUEST, body: await encryptJson(key, request) });
    await person.request('POST', '/api/relay', { envelope: { ...envelope, pub: ecdh.public } });
    await page.until(id => kelvo.app.contacts.get(id)?.incomingRequest, person.id);
  }
  await page.evaluate(id => kelvo.app.acceptContact(id).then(() => {}), contact.person.id);
  member.groupId = await page.evaluate(
    id => kelvo.app.createGroupChat({ name: 'Groupe', memberIds: [id] }).groupId,
    member.person.id,
  );
  for (const flooder of [contact, member]) {
    const said = { kind: 'text', msgId: randomId('m'), text: 'Bonjour', groupId: flooder.groupId };
    await relay(flooder, T.MESSAGE, said);
    // The ids are sorted so that the name does not depend on who is who: for `a` and `b` it is
    // `dm_a__b` either way.
    const chatId = flooder.groupId ? `grp_${flooder.groupId}` : `dm_${[to, flooder.person.id].sort().join('__')}`;
    const own = await page.evaluate(async chatId => (await kelvo.app.sendText(chatId, 'Bonjour'))!.id, chatId);
    // Replaces the made-up ids, in the order that `bodies` counts on.
    flooder.known = [own, said.msgId];
  }
  return flooders;
}

async function relay({ person, key, to }: Flooder, type: EnvelopeType, body: object): Promise<void> {
  // The body is spread last, so a `kind` of its own replaces the type: a text is sealed as `text`
  // inside an envelope of type `T.MESSAGE`.
  const sealed = await encryptJson(key, { kind: type, from: person.id, sentAt: Date.now(), ...body });
  const envelope = { ...createEnvelope({ from: person.id, to, type, body: sealed }), pub: person.keys.ecdh.public };
  await person.request('POST', '/api/relay', { envelope });
}

/** The shapes of a type are shared out among the three: each is sent once at least. */
async function send(flooder: Flooder, type: EnvelopeType, place: number): Promise<void> {
  // Messages have 11 shapes in 5 lengths, 55 in all: the first person gets 19 and the others 18
  // each. Where a type has three shapes, each person keeps to one of them through all the lengths.
  const shapes = LENGTHS.flatMap(length => bodies(type, length, flooder)).filter((_, at) => at % 3 === place);
  let left = Math.max(FLOOD, shapes.length);
  const line = async () => {
    // The count falls before the wait begins, so the two lines do not take the same turn. With 15
    // turns and 4 shapes, the first is 14 % 4 = 2, then 1, 0, 3 and so on.
    while (left > 0) await relay(flooder, type, shapes[--left % shapes.length]!);
  };
  // Two lines for each person keep up to six requests under way at once.
  await Promise.all([line(), line()]);
}

/**
 * Numbers the texts, so that one which is already on the screen cannot be taken for the next.
 */
let texts = 0;

/** From the sending of a text until it stands on the other screen. */
async function textTime(to: BarePage, from: Page, toId: string): Promise<number> {
  const text = `À ${texts++} heures`;
  // The watch is requested before the text is sent, so a quick arrival is not missed. Adding
  // `timeOrigin` puts the times of both pages on one clock, which makes them comparable.
  const arrival = to.evaluate(async text => performance.timeOrigin + (await shown('#messages .msg', text)), text);
  const departure = await from.evaluate(
    async ([id, text]) => {
      const begun = performance.timeOrigin + performance.now();
      // The sending is not awaited: the time runs from the call, and what counts is the arrival.
      void kelvo.app.sendText(kelvo.app._ensureDmChat(id).id, text);
      return begun;
    },
    [toId, text] as const,
  );
  const at = await arrival;
  return at - departure;
}
