// The way into a group by an invitation.
import type { JoinOutcome } from '../../core/groups/types.ts';
import { canonicalUserId } from '../../core/store/people/contacts.ts';
import type { ApiError } from '../../core/transport/net.ts';
import { t } from '../../i18n/index.ts';
import { confirmDialog, toast } from '../kit/dom.ts';
import type { Ui } from './ui.ts';
import { showWaiting } from './waiting.ts';

/** Follows the invitation to a group: to its conversation, for who is a member. */
export async function joinGroupFromLink(ui: Ui, groupId: string, inviterId: string, jeton: string | null = null): Promise<void> {
  const { app } = ui;
  const { chats, me } = app;
  const inviter = canonicalUserId(inviterId);
  const { added, blocked } = app.findContact(inviter) ?? {};
  const isKnown = inviter === me!.id || (added && !blocked);
  const joined = [...chats.values()].find(chat => chat.groupId === groupId && chat.members.includes(me!.id));
  if (joined) {
    toast(t('group.alreadyMember'));
    // Nobody is told that he was removed: he asks to come back without knowing, and a member gets no more than the group as it is
    if (isKnown) void app.requestJoinGroup(groupId, inviter, jeton).catch(() => {});
    await ui.openChat(joined.id);
    return;
  }
  // Any page can open such a link: a stranger learns nothing of who follows it without a yes
  if (!isKnown && !(await confirmInviter(inviter))) return;
  try {
    const { state } = await showWaiting(app.requestJoinGroup(groupId, inviter, jeton));
    toast(...OUTCOMES[state]());
  } catch (error) {
    console.warn('[kelva] invitation non suivie', (error as Error).message);
    toast(t((error as ApiError).offline ? 'onboarding.errOffline' : 'group.inviteFailed'), 'error');
  }
}

const confirmInviter = (id: string) =>
  confirmDialog({
    title: t('group.joinRequest'),
    message: t('group.joinStranger', { id: id.toUpperCase() }),
    confirmLabel: t('group.joinAsk'),
  });

const OUTCOMES: Record<JoinOutcome, () => Parameters<typeof toast>> = {
  self: () => [t('group.joinSelf'), 'warning'],
  invitation_expiree: () => [t('group.invitationExpiree'), 'error', 7000],
  invitation_invalide: () => [t('group.invitationInvalide'), 'error', 7000],
  'contact-first': () => [t('group.joinContactFirst'), 'info', 9000],
  sent: () => [t('group.joinSent'), 'success', 7000],
};
