/** The way back to a server that has lost the account and takes people in by invitation only. */
import type { App } from '../../core/store/store.ts';
import type { ApiError } from '../../core/transport/net.ts';
import { t } from '../../i18n/index.ts';
import { el, focusSoon, openModal, toast } from '../kit/dom.ts';

/** The server repeats its refusal at every attempt. */
let isAsked = false;

/** Asks for a code; whoever has closed the question, perhaps to fetch one, meets it again on coming back to the page. */
export function askForInvite(app: App): void {
  if (isAsked) return;
  isAsked = true;
  const code = el('input', { name: 'invite', autocomplete: 'off', required: true });
  const submit = async (event: Event) => {
    event.preventDefault();
    try {
      await app.reopenAccount(code.value.trim());
    } catch (error) {
      toast(t((error as ApiError).offline ? 'onboarding.errOffline' : 'onboarding.errInvite'), 'error');
    }
  };
  const form = el(
    'form',
    { className: 'modal__part', on: { submit } },
    el('p', { text: t('invite.lost') }),
    el('label', { className: 'field' }, el('span', { className: 'field__label', text: t('onboarding.invite') }), code),
  );
  const { close } = openModal({
    title: t('onboarding.invite'),
    body: form,
    onClose: () => document.addEventListener('visibilitychange', () => (isAsked = false), { once: true }),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: t('modal.confirm'), className: 'btn--primary', keepOpen: true, onClick: () => form.requestSubmit() },
    ],
  });
  app._net().addEventListener('ready', close, { once: true }); // also by another page, or because the account is back
  focusSoon(code, 30);
}
