import type { PublicJwk } from '../transport/crypto.ts';
import type { EnvelopeType, UserId } from '../transport/protocol.ts';
import type { KeySet } from '../transport/trust.ts';
import type { ContactAvecCles } from './sealing.ts';

type Timer = ReturnType<typeof setTimeout>;

/** Works of one key run one after the other, in the order in which they were asked for. */
export class Files {
  private readonly fins = new Map<string, Promise<void>>();

  enOrdre<T>(cle: string, travail: () => Promise<T>): Promise<T> {
    const avant = this.fins.get(cle);
    const course = avant ? avant.then(travail) : travail();
    const fin = course.then(
      () => {},
      () => {},
    );
    this.fins.set(cle, fin);
    fin.then(() => {
      if (this.fins.get(cle) === fin) this.fins.delete(cle);
    });
    return course;
  }
}

/** What memory knows of an entry of the outbox. */
export interface Attente {
  peerId: UserId;
  refId: string | null;
  type: EnvelopeType;
  createdAt: number;
}

/** An edit, a deletion or a reaction that arrived before its message. */
export interface Orpheline {
  from: UserId;
  type: EnvelopeType;
  body: any;
}

/** What the server last said of the account's contacts. */
export interface Carnet {
  /** When the last request left. */
  debut: number;
  reponse: Promise<Map<UserId, KeySet>> | null;
  suivante: Promise<Map<UserId, KeySet>> | null;
}

/** What sending and reception remember between two envelopes; one for each `App`. */
export class Courrier {
  // Sending

  /** One queue for each person and message: what someone gets about a message leaves in order. */
  voies = new Files();
  /** Bodies that the account's other devices have been sent. */
  copies = new WeakSet<object>();
  /** The group form of a body stays one object, whoever asks for it. */
  corpsDeGroupe = new WeakMap<object, { groupId?: string; chatName: string }>();
  /** One queue for each message whose state changes. */
  etats = new Files();
  recherches = new Map<UserId, Promise<ContactAvecCles>>();
  /** Until then the directory answers no more questions. */
  annuaireFerme = 0;
  carnet: Carnet = { debut: 0, reponse: null, suivante: null };

  // Outbox

  attentes = new Map<string, Attente>();
  /** Settled when `attentes` also holds what former pages left behind. */
  heritage: Promise<void> | null = null;
  dernierInstant = 0;
  vidage: Promise<void> | null = null;
  demande: { peerId: UserId | null; force: boolean } | null = null;
  minuteur: Timer | undefined;
  interrompusRepris = false;
  minuteurConnexion: Timer | undefined;

  // Reception

  expediteurs = new Files();
  enTraitement = new Map<string, Promise<void>>();
  /** Failed attempts to store what an envelope brought. */
  echecs = new Map<string, number>();
  orphelines: Orpheline[] = [];
  /** What the directory last said of group members who are not contacts; null when it did not answer. */
  membres = new Map<UserId, { at: number; ecdhPub: PublicJwk | null }>();

  /** Messages whose delivery is told together, by sender and conversation. */
  accuses = new Map<string, string[]>();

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
}
