// What a link opened on this device asks for, in the fragment of its address. The scanner reads codes with a grammar of its own.
import { normalizeKelvoId, type UserId } from '../transport/protocol.ts';

export type IncomingLink =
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
function valueIn(fragment: string, key: 'add' | 'join'): string | null {
  const [, raw] = new RegExp(`${key}=([^&]*)`, 'i').exec(fragment) ?? [];
  if (raw === undefined) return null;
  try {
    return decodeURIComponent(raw);
  } catch {
    return '';
  }
}

/** The invitation that a fragment holds for the account `self`, or null. */
export function readInvitation(fragment: string, self: UserId): IncomingLink | null {
  const contact = valueIn(fragment, 'add');
  if (contact !== null) {
    const id = normalizeKelvoId(contact);
    return id && id.toLowerCase() !== self.toLowerCase() ? { action: 'contact', id: contact } : null;
  }
  const invitation = valueIn(fragment, 'join') ?? '';
  const [groupId, inviterId, ...signature] = invitation.split('.');
  if (!groupId || !inviterId) return null;
  const jeton = signature.length ? invitation : null;
  return { action: 'groupe', groupId, inviterId: normalizeKelvoId(inviterId) ?? inviterId, jeton };
}
