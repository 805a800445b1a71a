/**
 * Brings in the envelopes: those that waited on the server, in batches, and those that arrive live. The position moves past what
 * is handled and nothing else, so that a page may close at any moment.
 */
import { db } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered } from '../../transport/net-traffic.ts';
import { type Envelope, T, type UserId } from '../../transport/protocol.ts';
import { ARCHIVE_READ, MAILBOX_KEPT, PULL_BEGUN, PULL_COMPLETE } from '../clocks.ts';
import { catchUpEnds, endParted } from '../people/contact-requests.ts';
import { askWithoutPause } from '../people/server-contacts.ts';
import type { App } from '../store.ts';
import { readCutOff } from './mail-room.ts';
import { isUrgent, ToJudge, ToRead } from './reception.ts';

const NEXT_BATCH = 50;
const GATE_CLOSED_MAX = 1500;
const UNJUDGED_MAX = 100;

/** The wait after the n-th failed pull in a row. */
const backoff = (missed: number): number => Math.min(60_000, 1000 * 2 ** missed);

export async function _onEnvelope(
  app: App,
  env: Envelope,
  viaP2P: UserId | null = null,
  seq: number | null = null,
): Promise<void> {
  const mail = app._mail;
  const place = { seq: Number(seq) || 0, done: false };
  if (place.seq) mail.places.push(place);
  try {
    const { gate } = mail;
    if (gate && isUrgent(env)) await Promise.race([gate.judged, gate.opened]);
    else if (gate) {
      await (isOfGroup(env) ? gate.read : gate.opened);
      await gate.judged;
    }
    await app._traiterEnveloppe(env, viaP2P);
    if (place.seq) await mail.receiptsSent;
  } catch (error) {
    if (!(error instanceof ToRead)) throw error;
    console.warn('[kelvo] enveloppe à relire', error.message);
    resumePull(app);
  } finally {
    place.done = true;
    await advancePlaces(app);
  }
}

/**
 * Reads what waits in the account's mailbox. One pull at a time; a call during a pull is answered by the next one. Resolves
 * when that pull is over; what is left beyond its batch follows by itself, and so does another attempt after a failure.
 */
export function pullMailbox(app: App): Promise<void> {
  const mail = app._mail;
  mail.behindSince ??= performance.now();
  closeGate(app);
  mail.pullRequested ??= (async () => {
    await mail.pull;
    mail.pullRequested = null;
    mail.pull = pullAll(app).finally(() => {
      mail.pull = null;
    });
    await mail.pull;
  })();
  return mail.pullRequested;
}

async function pullAll(app: App): Promise<void> {
  const mail = app._mail;
  const { net } = app;
  const account = app.me?.id;
  const current = () => app.me?.id === account && app.net === net;
  clearTimeout(mail.pullTimer);
  if (!net || !account) return openGate(app);
  try {
    await attachPosition(app, account);
    const begun = Date.now();
    const unread = begun - (await db.kvGet<number>(PULL_COMPLETE, begun));
    const wasBehind = app._groups.isBehind;
    const isRestored = await db.kvGet<boolean>(ARCHIVE_READ, false);
    app._groups.isBehind = unread > MAILBOX_KEPT || isRestored;
    if (app._groups.isBehind) app._noteReturn(!wasBehind);
    if (!wasBehind) mail.partings = null;
    // Their parting is no longer in the mailbox, and all that they have written there came after it
    if (app._groups.isBehind) {
      mail.partings ??= endParted(app, begun - MAILBOX_KEPT).catch((error: ApiError) => {
        mail.partings = null;
        if (error.offline) throw error; // the next pull asks again, and what waits is read after that
      });
      await mail.partings;
    }
    if (!isRestored) mail.gate?.judge(); // an archive may name somebody whose parting is still in the mailbox
    const { envelopes, seq, count, pending } = answered(await net.pullMailbox(app.mailboxSeq));
    const arrival = Date.now();
    askWithoutPause(app);
    if (envelopes.length) await note(PULL_BEGUN, begun);
    for (const envelope of [...mail.unjudged.values(), ...envelopes]) {
      if (!current()) return openGate(app);
      await takeIn(app, envelope, arrival);
    }
    const handled = performance.now();
    await mail.receiptsSent;
    await _avancerCurseur(app, seq);
    if (count) app._announce('mailbox', { count });
    if (!mail.unjudged.size) mail.missedPulls = 0;
    if (pending > 0) resumeLater(app, NEXT_BATCH - (performance.now() - handled));
    else if (!mail.pullRequested) {
      const last = await db.kvGet<number>(PULL_COMPLETE, begun);
      // What waits must not leave for somebody with whom the account has parted meanwhile
      if (begun - last > MAILBOX_KEPT) await endParted(app).catch(() => {});
      mail.behindSince = null;
      mail.readAt = performance.now();
      openGate(app);
      app._announce('mailbox-read');
      app._purgerEphemeres().catch(() => {}); // what stays now is met again by the next purge
      await advancePlaces(app);
      await note(PULL_COMPLETE, begun);
      if (begun - last > MAILBOX_KEPT || (await db.kvGet<boolean>(ARCHIVE_READ, false))) {
        catchUpEnds(app).catch(error => console.warn('[kelvo] fins de relation non vérifiées', error));
        import('./missed.ts')
          .then(({ takeUpMissed }) => takeUpMissed(app))
          .catch(error => console.warn('[kelvo] nouveaux contacts non repris', error));
      }
      await app._catchUpGroups(begun - last).catch(error => console.warn('[kelvo] groupes non vérifiés', error));
      if (app.outboxCount || !mail.interruptedResumed) app._flushOutbox().catch(() => {}); // what is for groups has waited for this
      if (mail.unjudged.size) resumeLater(app, backoff(mail.missedPulls++));
    }
  } catch (error) {
    console.warn('[kelvo] relève de la boîte aux lettres impossible', (error as Error).message);
    openUnread(app);
    if (current()) resumePull(app);
  }
}

/** Takes in what waited in the mailbox. Nobody stands behind a stranger whom the server's list may name: he is judged later. */
async function takeIn(app: App, envelope: Envelope, arrival: number): Promise<void> {
  const { unjudged } = app._mail;
  try {
    await app._traiterEnveloppe(envelope, null, arrival);
  } catch (error) {
    const hasRoom = unjudged.size < UNJUDGED_MAX || unjudged.has(envelope.id);
    if (error instanceof ToJudge && hasRoom) return void unjudged.set(envelope.id, envelope);
    if (error instanceof ToRead) throw error;
    console.error('[kelvo] enveloppe non traitée', envelope.type, envelope.from, error);
  }
  if (unjudged.delete(envelope.id)) await app._notePosition(); // it may have waited for this one
}

/** The mailbox of another account has other numbers: it is read from its beginning. */
async function attachPosition(app: App, account: string): Promise<void> {
  const former = await db.kvGet<string>('mailboxCompte');
  if (former === account) return;
  app._mail.unjudged.clear();
  if (former) {
    app.mailboxSeq = 0;
    await db.kvSet('mailboxSeq', 0);
  }
  await db.kvSet('mailboxCompte', account);
}

/** Reads the mailbox again from the position, each time after a longer wait. */
function resumePull(app: App): void {
  const mail = app._mail;
  mail.behindSince ??= performance.now();
  resumeLater(app, backoff(mail.missedPulls));
  mail.missedPulls += 1;
}

function resumeLater(app: App, delay: number): void {
  const mail = app._mail;
  clearTimeout(mail.pullTimer);
  mail.pullTimer = setTimeout(() => {
    if (app.me && app.net?.isOnline) return void pullMailbox(app);
    openUnread(app); // the next connection goes on
    readCutOff(app);
  }, delay);
}

/** Who is in a group, and who leads it: somebody may have been removed by what waits, and must not be quicker than that. */
const isOfGroup = ({ type }: Envelope): boolean => type === T.GROUP_SYNC || type === T.GROUP_UPDATE;

/**
 * Holds back what arrives live until the mailbox is read. Messages not for longer than one slow answer takes: someone may have filled the
 * mailbox, and what a friend writes now does not stand behind all of it.
 */
function closeGate(app: App): void {
  if (app._mail.gate) return;
  let [open, openAll, settle] = [() => {}, () => {}, () => {}];
  const opened = new Promise<void>(resolve => {
    open = resolve;
  });
  const read = new Promise<void>(resolve => {
    openAll = resolve;
  });
  const judged = new Promise<void>(resolve => {
    settle = resolve;
  });
  const judge = () => {
    gate.isJudged = true;
    settle();
  };
  const gate = { opened, read, judged, isJudged: false, open: openAll, judge, timer: setTimeout(open, GATE_CLOSED_MAX) };
  app._mail.gate = gate;
  void read.then(open);
}

/** What arrives live need not wait for a server that does not answer, unless nobody knows yet who has parted with the account. */
function openUnread(app: App): void {
  if (app._mail.gate?.isJudged) openGate(app);
}

function openGate(app: App): void {
  const { gate } = app._mail;
  if (!gate) return;
  clearTimeout(gate.timer);
  app._mail.gate = null;
  gate.judge();
  gate.open();
}

/** Moves the position past every live envelope that is handled, up to the first that is not. */
async function advancePlaces(app: App): Promise<void> {
  const { upToDate, places } = app._mail;
  if (!upToDate) return;
  let seq = 0;
  while (places[0]?.done) seq = places.shift()!.seq;
  await _avancerCurseur(app, seq);
  if (seq && !places.length) await note(PULL_COMPLETE, Date.now());
}

export async function _avancerCurseur(app: App, seq: number | null): Promise<void> {
  const position = Number(seq) || 0;
  if (position <= app.mailboxSeq) return;
  app.mailboxSeq = position;
  await app._notePosition();
}

/** On the disk it waits for what this page holds in memory alone: the next one reads that again. */
export async function _notePosition({ _mail: mail, mailboxSeq }: App): Promise<void> {
  await mail.writes;
  if (!mail.unjudged.size && !mail.unwritten.size) await note('mailboxSeq', mailboxSeq);
}

/** Without these the next page only reads again what it knows. */
async function note(key: string, value: number): Promise<void> {
  await db.kvSet(key, value).catch(error => console.warn('[kelvo] curseur de boîte non enregistré', (error as Error).message));
}
