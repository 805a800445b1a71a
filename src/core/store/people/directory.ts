import type { PublicJwk } from '../../transport/crypto.ts';
import type { ApiError } from '../../transport/net.ts';
import type { UserId } from '../../transport/protocol.ts';
import { etatLiaison } from '../../transport/trust.ts';
import type { App } from '../store.ts';
import type { Contact, DirectoryProfile } from '../types.ts';
import { idCanonique } from './contacts.ts';

const PAUSE_ANNUAIRE = 60_000;

export type ContactAvecCles = Contact & { ecdhPub: PublicJwk };

export async function lookup(app: App, id: string): Promise<DirectoryProfile> {
  const wanted = id.trim();
  const { profile } = await app._net().api<{ profile: DirectoryProfile }>(`/api/directory/${encodeURIComponent(wanted)}`);
  // An answer about somebody else would put its keys in the place of that person's.
  if (profile.id !== idCanonique(wanted)) throw new Error('réponse du serveur illisible');
  return profile;
}

/** A contact's record as the directory presents the person. */
export async function ficheAnnuaire(profil: DirectoryProfile): Promise<ContactAvecCles> {
  const { id, name, avatar, bio, handle = null, signPub, ecdhPub, ecdhProof = null } = profil;
  return { id, name, avatar, bio, handle, signPub, ecdhPub, ecdhProof, binding: await etatLiaison(profil) };
}

/** Keeps the keys of someone whom the user need not have added: a group member, for instance. */
export async function garderProfil(app: App, profil: DirectoryProfile, ajout: Partial<Contact> = {}): Promise<ContactAvecCles> {
  const fiche = await ficheAnnuaire(profil);
  const held = app.findContact(fiche.id);
  // A record that has come by its keys while the directory was asked keeps them: the user may have checked them.
  const contact = { ...(held?.ecdhPub ? (held as ContactAvecCles) : { ...held, ...fiche }), ...ajout };
  await app._putContact(contact);
  return contact;
}

/** The person's record with keys, from the directory when this device has none. Fails as the directory does. */
export async function contactAvecCles(app: App, peerId: UserId): Promise<ContactAvecCles> {
  const { id, name, avatar, bio, identity } = app.me!;
  if (peerId === id) return { id, name, avatar, bio, ecdhPub: identity.ecdh.public };
  const contact = app.findContact(peerId);
  return contact?.ecdhPub ? (contact as ContactAvecCles) : consulterAnnuaire(app, peerId);
}

/** Looks someone up once for all who ask at the same time, and leaves the directory alone when it has had enough. */
export function consulterAnnuaire(app: App, peerId: UserId): Promise<ContactAvecCles> {
  const { recherches } = app._courrier;
  const enCours = recherches.get(peerId);
  if (enCours) return enCours;
  const recherche = chercher(app, peerId).finally(() => recherches.delete(peerId));
  recherches.set(peerId, recherche);
  return recherche;
}

async function chercher(app: App, peerId: UserId): Promise<ContactAvecCles> {
  const courrier = app._courrier;
  if (Date.now() < courrier.annuaireFerme) throw new Error('annuaire momentanément fermé');
  try {
    return await garderProfil(app, await app.lookup(peerId));
  } catch (error) {
    const { status, data } = error as ApiError;
    if (status === 429) courrier.annuaireFerme = Date.now() + (Number(data?.retryAfter) * 1000 || PAUSE_ANNUAIRE);
    throw error;
  }
}
