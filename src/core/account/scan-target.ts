// What a scanned code or a pasted link asks for. The links that open the application have a grammar of their own.
import { canonicalId, type UserId } from '../transport/protocol.ts';

export type ScanTarget =
  | { type: 'pair'; secret: string }
  | { type: 'contact'; id: UserId }
  | { type: 'group'; groupId: string; inviterId: UserId; jeton: string | null };

/** Percent-decodes a value; an unreadable one is empty. */
function decoded(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    return '';
  }
}

function groupTarget(invitation: string): ScanTarget | null {
  const [groupId, inviter, ...signature] = invitation.split('.');
  const inviterId = canonicalId(inviter);
  return groupId && inviterId ? { type: 'group', groupId, inviterId, jeton: signature.length ? invitation : null } : null;
}

/** Reads the text of a code. */
export function scanTargetFromScan(text: string): ScanTarget | null {
  const [, secret] = /[#?&]pair=([\w-]{40,64})/i.exec(text) ?? [];
  if (secret) return { type: 'pair', secret };
  const [, invitation] = /[#?&]join=([^&\s]+)/i.exec(text) ?? [];
  if (invitation) return groupTarget(decoded(invitation));
  const [, contact] = /[#?&]add=([^&\s]*)/i.exec(text) ?? [];
  const id = canonicalId(contact === undefined ? text : decoded(contact));
  return id ? { type: 'contact', id } : null;
}

/** Reads a text that may also be the bare secret, as when only the end of a pairing link was copied. */
export function scanTargetFromSaisie(text: string): ScanTarget | null {
  const [secret] = /^[\w-]{40,64}$/.exec(text.trim()) ?? [];
  return scanTargetFromScan(text) ?? (secret ? { type: 'pair', secret } : null);
}

/** The contact that a text invites to add. */
export function kelvoIdFromScan(text: string): UserId | null {
  const target = scanTargetFromScan(text);
  return target?.type === 'contact' ? target.id : null;
}
