import type { PublicJwk } from '../../transport/crypto.ts';
import type { UserId } from '../../transport/protocol.ts';
import type { ContactAvecCles } from '../people/directory.ts';
import type { Carnet } from '../people/server-contacts.ts';
import { Queues } from '../queues.ts';
import type { HorsListe, Orpheline } from './early-actions.ts';
import type { Attente } from './waiting.ts';

type Timer = ReturnType<typeof setTimeout>;

/** What sending and reception remember between two envelopes; one for each `App`. */
export class Courrier {
  // Sending

  /** One queue for each person and message: what someone gets about a message leaves in order. */
  voies = new Queues();
  /** Bodies that the account's other devices have been sent; settled when the server or the outbox has the copy. */
  copies = new WeakMap<object, Promise<unknown>>();
  /** The group form of a body stays one object, whoever asks for it. */
  corpsDeGroupe = new WeakMap<object, { groupId?: string; chatName: string }>();
  /** One queue for each message whose state changes. */
  etats = new Queues();

  // Server

  minuteurConnexion: Timer | undefined;
  recherches = new Map<UserId, Promise<ContactAvecCles>>();
  /** Until then the directory answers no more questions. */
  annuaireFerme = 0;
  carnet: Carnet = { debut: 0, reponse: null, suivante: null };
  /** What the directory last said of group members who are not contacts; null when it did not answer. */
  membres = new Map<UserId, { at: number; ecdhPub: PublicJwk | null }>();

  // Outbox

  attentes = new Map<string, Attente>();
  /** Settled when `attentes` also holds what former pages left behind. */
  heritage: Promise<void> | null = null;
  dernierInstant = 0;
  vidage: Promise<void> | null = null;
  demande: { peerId: UserId | null; force: boolean } | null = null;
  minuteurVidage: Timer | undefined;
  interrompusRepris = false;

  // Reception

  expediteurs = new Queues();
  enTraitement = new Map<string, Promise<void>>();
  /** Failed attempts to store what an envelope brought. */
  echecs = new Map<string, number>();
  /** One queue for each message that is arriving or acted upon. */
  cibles = new Queues();
  orphelines: Promise<Set<Orpheline>> | null = null;
  horsListe: HorsListe[] = [];
  /** Messages that the next receipt acknowledges, by sender, conversation and state; there is one while it is awaited. */
  accuses = new Map<string, string[]>();
  /** Settled when the receipts that wait now have left: until then their messages must be read again if the page closes. */
  accusesPartis: Promise<unknown> = Promise.resolve();

  // Mailbox

  releve: Promise<void> | null = null;
  releveDemandee: Promise<void> | null = null;
  minuteurReleve: Timer | undefined;
  relevesManquees = 0;
  /** False from each connection until all that waited is taken in: until then live numbers do not move the position. */
  aJour = true;
  /** Numbers of live envelopes in the order of arrival. */
  places: { seq: number; traitee: boolean }[] = [];
  /** Closed while the mailbox is read: what arrives live comes after what waited. */
  porte: { ouverte: Promise<void>; ouvrir: () => void; minuteur: Timer } | null = null;

  /** Ends what would go on by itself; the next connection begins it again. */
  arreter(): void {
    clearTimeout(this.minuteurConnexion);
    clearTimeout(this.minuteurReleve);
    clearTimeout(this.minuteurVidage);
    this.minuteurVidage = undefined;
  }
}
