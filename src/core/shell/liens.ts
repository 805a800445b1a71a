// What a link opened on this device asks for, in the fragment of its address. The scanner reads codes with a grammar of its own.
import { normalizeKelvoId, type UserId } from '../transport/protocol.ts';

export type LienEntrant =
  /** `id` as it was sent: the person sees it again in that form. */
  { action: 'contact'; id: string } | { action: 'groupe'; groupId: string; inviterId: string; jeton: string | null };

/** The secret of a pairing link, or null. */
export function secretAppairage(fragment: string): string | null {
  return /[#&]pair=([\w-]{40,64})/i.exec(fragment)?.[1] ?? null;
}

/** Whether the address carries an invitation, valid or not, which then leaves the address bar. */
export function carriesInvite(fragment: string): boolean {
  return /[#?&](add|join)=/i.test(fragment);
}

/** Null for a key that is not there, and the empty text for a value that cannot be read. */
function valeur(fragment: string, cle: 'add' | 'join'): string | null {
  const [, brute] = new RegExp(`${cle}=([^&]*)`, 'i').exec(fragment) ?? [];
  if (brute === undefined) return null;
  try {
    return decodeURIComponent(brute);
  } catch {
    return '';
  }
}

/** The invitation that a fragment holds for the account `moi`, or null. */
export function lireInvitation(fragment: string, moi: UserId): LienEntrant | null {
  const contact = valeur(fragment, 'add');
  if (contact !== null) {
    const id = normalizeKelvoId(contact);
    return id && id.toLowerCase() !== moi.toLowerCase() ? { action: 'contact', id: contact } : null;
  }
  const invitation = valeur(fragment, 'join') ?? '';
  const [groupId, inviterId, ...signature] = invitation.split('.');
  if (!groupId || !inviterId) return null;
  const jeton = signature.length ? invitation : null;
  return { action: 'groupe', groupId, inviterId: normalizeKelvoId(inviterId) ?? inviterId, jeton };
}
