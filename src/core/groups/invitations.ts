/** Invitations to a group: short signed texts that grant nothing by themselves, and say who invited, until when. */
import { sign, verify } from '../transport/crypto.ts';
import type { Invitation, InvitationAttendue, JetonInvitation, VerdictInvitation } from './types.ts';

/** How long an invitation lasts, in seconds; 0: for ever. */
export const INVITATIONS = { '30min': 1800, '1j': 86_400, '7j': 604_800, '30j': 2_592_000, jamais: 0 } as const;
export type DureeInvitation = keyof typeof INVITATIONS;

export const PREFIXE_INVITATION = 'kelvo/v1/invitation:';

/**
 * A dot parts the fields and nothing is escaped, so an id with a dot in it would give more than
 * the five parts that the parser accepts. Left out, exp and epoch become 0: no end, and the first
 * epoch.
 */
export const jetonInvitation = ({
  groupId,
  inviterId,
  exp = 0,
  epoch = 0,
  signature,
}: Pick<Invitation, 'groupId' | 'inviterId'> & Partial<Invitation> & { signature: string }): string =>
  [groupId, inviterId, exp, epoch, signature].join('.');

/**
 * Covers each field of the token but the signature, so changing one of them breaks it. Group g,
 * inviter kl-AAAA-0001, exp 0 and epoch 3 give kelvo/v1/invitation:g:kl-AAAA-0001:0:3.
 */
export const messageInvitation = ({ groupId, inviterId, exp, epoch }: Invitation): string =>
  `${PREFIXE_INVITATION}${groupId}:${inviterId}:${exp}:${epoch}`;

export async function signerInvitation(invitation: Invitation, signPrivateJwk: Parameters<typeof sign>[0]): Promise<string> {
  return jetonInvitation({ ...invitation, signature: await sign(signPrivateJwk, messageInvitation(invitation)) });
}

/**
 * Checks the form alone. Two parts are the unsigned legacy form; any other count but five gives
 * null, as does a missing value, which becomes one empty part.
 */
export function parserJetonInvitation(value: unknown): JetonInvitation | null {
  const parts = String(value ?? '').split('.');
  const [groupId = '', inviterId = '', third = '', fourth = '', signature = ''] = parts;
  if (parts.length === 2) return { groupId, inviterId, legacy: true };
  const [exp, epoch] = [Number.parseInt(third, 10), Number.parseInt(fourth, 10)];
  const isAmount = (amount: number) => Number.isSafeInteger(amount) && amount >= 0;
  if (parts.length !== 5 || !groupId || !inviterId || !signature || !isAmount(exp) || !isAmount(epoch)) return null;
  return { groupId, inviterId, exp, epoch, signature, legacy: false };
}

/** Time and epoch come before the signature: an invitation that is merely old is reported as such. */
export async function verifierJetonInvitation(
  token: unknown,
  { groupId, inviterId = null, signPublicJwk = null, epochAttendue = null, maintenant = Date.now() }: InvitationAttendue,
): Promise<VerdictInvitation> {
  const invitation = parserJetonInvitation(token);
  if (!invitation) return { ok: false, raison: 'jeton_malforme' };
  if (invitation.groupId !== groupId) return { ok: false, raison: 'autre_groupe' };
  if (inviterId && invitation.inviterId !== inviterId) return { ok: false, raison: 'autre_invitant' };
  if (invitation.legacy) return { ok: false, raison: 'jeton_non_signe', legacy: true };
  const { exp, epoch, signature } = invitation;
  // exp is in seconds and maintenant in milliseconds: exp 1800 ends after 1,800,000. The very
  // millisecond of the end still passes, and 0 skips the check.
  if (exp > 0 && exp * 1000 < maintenant) return { ok: false, raison: 'expire' };
  // Only the same epoch passes: a higher one is refused like a lower one. With null nothing is
  // compared.
  if (epochAttendue !== null && epoch !== epochAttendue) return { ok: false, raison: 'revoque' };
  if (!signPublicJwk) return { ok: false, raison: 'cle_absente' };
  const genuine = await verify(signPublicJwk, messageInvitation(invitation), signature);
  return genuine ? { ok: true, exp, epoch } : { ok: false, raison: 'signature_invalide' };
}
