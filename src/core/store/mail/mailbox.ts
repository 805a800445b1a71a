import { db } from '../../transport/db.ts';
import type { MailboxAnswer } from '../../transport/net.ts';
import type { Envelope, UserId } from '../../transport/protocol.ts';
import { demanderSansPause } from '../people/server-contacts.ts';
import type { App } from '../store.ts';
import { ARelire, estPressee } from './reception.ts';

/** Until when this device had read its whole mailbox: nothing that comes later has waited for longer. */
export const RELEVE_COMPLETE = 'mailboxReleve';
const SUITE = 50;
const PORTE_FERMEE_MAX = 15_000;
const REPONSE_ATTENDUE = 120_000;

/** The wait after the n-th failed pull in a row. */
const recul = (manquees: number): number => Math.min(60_000, 1000 * 2 ** manquees);

export async function _onEnvelope(
  app: App,
  env: Envelope,
  viaP2P: UserId | null = null,
  seq: number | null = null,
): Promise<void> {
  const courrier = app._courrier;
  const place = { seq: Number(seq) || 0, traitee: false };
  if (place.seq) courrier.places.push(place);
  try {
    if (courrier.porte && !estPressee(env)) await courrier.porte.ouverte;
    await app._traiterEnveloppe(env, viaP2P);
    if (place.seq) await courrier.accusesPartis;
  } catch (error) {
    if (!(error instanceof ARelire)) throw error;
    console.warn('[kelvo] enveloppe à relire', error.message);
    reprendreReleve(app);
  } finally {
    place.traitee = true;
    await avancerPlaces(app);
  }
}

/**
 * Reads what waits in the account's mailbox. One pull at a time; a call during a pull is answered by the next one. Resolves
 * when that pull is over; what is left beyond its batch follows by itself, and so does another attempt after a failure.
 */
export function pullMailbox(app: App): Promise<void> {
  const courrier = app._courrier;
  courrier.aJour = false;
  fermerPorte(app);
  courrier.releveDemandee ??= (async () => {
    await courrier.releve;
    courrier.releveDemandee = null;
    courrier.releve = relever(app);
    await courrier.releve;
  })();
  return courrier.releveDemandee;
}

async function relever(app: App): Promise<void> {
  const courrier = app._courrier;
  const { net } = app;
  const compte = app.me?.id;
  const actuelle = () => app.me?.id === compte && app.net === net;
  clearTimeout(courrier.minuteurReleve);
  if (!net || !compte) return ouvrirPorte(app);
  try {
    await rattacherPosition(app, compte);
    const debut = Date.now();
    const { envelopes, seq, count, pending } = await dansLesTemps(net.pullMailbox(app.mailboxSeq));
    const arrivee = Date.now();
    demanderSansPause(app);
    for (const envelope of envelopes) {
      if (!actuelle()) return ouvrirPorte(app);
      await app._traiterEnveloppe(envelope, null, arrivee).catch(error => {
        if (error instanceof ARelire) throw error;
        console.error('[kelvo] enveloppe non traitée', envelope.type, envelope.from, error);
      });
    }
    await courrier.accusesPartis;
    await _avancerCurseur(app, seq);
    if (count) app._announce('mailbox', { count });
    courrier.relevesManquees = 0;
    if (pending > 0) reprendrePlusTard(app, SUITE);
    else if (!courrier.releveDemandee) {
      courrier.aJour = true;
      ouvrirPorte(app);
      await avancerPlaces(app);
      await noter(RELEVE_COMPLETE, debut);
    }
  } catch (error) {
    console.warn('[kelvo] relève de la boîte aux lettres impossible', (error as Error).message);
    ouvrirPorte(app); // what arrives live need not wait for a server that does not answer
    if (actuelle()) reprendreReleve(app);
  }
}

/** The mailbox of another account has other numbers: it is read from its beginning. */
async function rattacherPosition(app: App, compte: string): Promise<void> {
  const ancien = await db.kvGet<string>('mailboxCompte');
  if (ancien === compte) return;
  if (ancien) {
    app.mailboxSeq = 0;
    await db.kvSet('mailboxSeq', 0);
  }
  await db.kvSet('mailboxCompte', compte);
}

/** A request on a dead connection may never end, and no other pull begins before this one is over. */
async function dansLesTemps(requete: Promise<MailboxAnswer>): Promise<MailboxAnswer> {
  let minuteur: ReturnType<typeof setTimeout> | undefined;
  const abandon = new Promise<never>((_, reject) => {
    minuteur = setTimeout(() => reject(new Error('le serveur ne répond pas')), REPONSE_ATTENDUE);
  });
  return Promise.race([requete, abandon]).finally(() => clearTimeout(minuteur));
}

/** Reads the mailbox again from the position, each time after a longer wait. */
function reprendreReleve(app: App): void {
  const courrier = app._courrier;
  courrier.aJour = false;
  reprendrePlusTard(app, recul(courrier.relevesManquees));
  courrier.relevesManquees += 1;
}

function reprendrePlusTard(app: App, delai: number): void {
  const courrier = app._courrier;
  clearTimeout(courrier.minuteurReleve);
  courrier.minuteurReleve = setTimeout(() => {
    if (app.me && app.net?.isOnline) void pullMailbox(app); // offline, the next connection does it
  }, delai);
}

function fermerPorte(app: App): void {
  const courrier = app._courrier;
  clearTimeout(courrier.porte?.minuteur);
  const minuteur = setTimeout(() => ouvrirPorte(app), PORTE_FERMEE_MAX);
  if (courrier.porte) {
    courrier.porte.minuteur = minuteur;
    return;
  }
  let ouvrir = () => {};
  const ouverte = new Promise<void>(resolve => {
    ouvrir = resolve;
  });
  courrier.porte = { ouverte, ouvrir, minuteur };
}

function ouvrirPorte(app: App): void {
  const { porte } = app._courrier;
  if (!porte) return;
  clearTimeout(porte.minuteur);
  app._courrier.porte = null;
  porte.ouvrir();
}

/** Moves the position past every live envelope that is handled, up to the first that is not. */
async function avancerPlaces(app: App): Promise<void> {
  const { aJour, places } = app._courrier;
  if (!aJour) return;
  let seq = 0;
  while (places[0]?.traitee) seq = places.shift()!.seq;
  await _avancerCurseur(app, seq);
  if (seq && !places.length) await noter(RELEVE_COMPLETE, Date.now());
}

export async function _avancerCurseur(app: App, seq: number | null): Promise<void> {
  const position = Number(seq) || 0;
  if (position <= app.mailboxSeq) return;
  app.mailboxSeq = position;
  await noter('mailboxSeq', position);
}

/** Without these the next page only reads again what it knows. */
async function noter(cle: string, valeur: number): Promise<void> {
  await db.kvSet(cle, valeur).catch(error => console.warn('[kelvo] curseur de boîte non enregistré', (error as Error).message));
}
