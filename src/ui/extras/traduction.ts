/** The translation under a message's bubble. It is the reader's own: never sent, and gone with the page. */
import type { Langue } from '../../core/extras/language.ts';
import type { Provenance, Refus, Traduction } from '../../core/extras/traduction.ts';
import type { Message } from '../../core/store/types.ts';
import { getLanguage, t } from '../../i18n/index.ts';
import type { ChatViewPublic } from '../conversation/types.ts';
import { breakable, confirmDialog, el, icon, type ToastLevel, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/** What stands under a message; without a translation, one is awaited. */
export interface Line {
  /** The text of which it was made. */
  source: string;
  traduction?: { texte: string; de: Langue; vers: Langue; provenance: Provenance };
}

/** What takes less is not announced: a line that comes and goes at once would make the list jump. */
const UNNOTICED = 150;

type View = Pick<ChatViewPublic, 'app' | 'chatId' | 'traductions' | 'renderMessages'>;

const textOf = ({ text }: Message): string => (typeof text === 'string' ? text.trim() : '');

function traductionsDe(chatView: View): Map<string, Line> {
  chatView.traductions ??= new Map();
  return chatView.traductions;
}

function rendre(chatView: View): void {
  try {
    chatView.renderMessages();
  } catch (error) {
    console.warn('[kelva] conversation fermée avant sa traduction', error);
  }
}

const langueLibelle = (code: Langue): string => t(`traduction.lang.${code}`);

/** Asks whether a text may leave the end-to-end encryption. */
function demanderConsentement(de: Langue, vers: Langue): Promise<boolean> {
  const languages = `${t('traduction.detected', { langue: langueLibelle(de) })} → ${langueLibelle(vers)}`;
  return confirmDialog({
    title: t('traduction.consentTitle'),
    message: el(
      'div',
      { className: 'dialog-form' },
      el('p', { text: t('traduction.consentRemote') }),
      el('p', { text: languages }),
    ),
    confirmLabel: t('traduction.accept'),
  });
}

const REFUSALS: { [R in Refus['raison']]?: [key: string, level: ToastLevel] } = {
  limite: ['traduction.limit', 'info'],
  memeLangue: ['traduction.sameLanguage', 'info'],
  nonConfigure: ['traduction.unconfigured', 'info'],
  echec: ['traduction.failed', 'error'],
};

/** Shows a message in the reader's language, or hides that again. */
export async function traduireMessage({ app }: Pick<Ui, 'app'>, chatView: View, message: Message): Promise<void> {
  const { id, chatId, kind } = message;
  const lines = traductionsDe(chatView);
  const shown = lines.get(id);
  const source = textOf(message);
  if (shown?.source === source) {
    if (!shown.traduction) return; // one is on its way
    lines.delete(id);
    return rendre(chatView);
  }
  if (!source) return toast(t('traduction.noText'));

  const line: Line = { source };
  lines.set(id, line);
  const busy = setTimeout(rendre, UNNOTICED, chatView);
  const end = (traduction?: Line['traduction']) => {
    if (lines.get(id) !== line) return;
    if (traduction) lines.set(id, { source, traduction });
    else lines.delete(id);
    rendre(chatView);
  };
  const refuse = (raison: Refus['raison'], n = 0) => {
    const [key, level] = REFUSALS[raison] ?? [];
    if (key) toast(t(key, { n }), level);
    end();
  };

  try {
    const { capaciteServeur, enregistrerConsentement, TRADUCTION_TEXTE_MAX, traduire } = await import(
      '../../core/extras/traduction.ts'
    );
    // What is to disappear leaves no translation behind
    const garder = kind !== 'statut' && !app.chats.get(chatId)?.ephemere;
    const ask = (): Promise<Traduction | Refus> => traduire(source, { langueUI: getLanguage(), application: app, garder });
    let outcome = await ask();
    if (!outcome.ok && outcome.raison === 'consentement') {
      // Nobody gives up the encryption for a service that does not exist
      const { disponible, injoignable } = await capaciteServeur(app);
      if (!disponible) return refuse(injoignable ? 'echec' : 'nonConfigure');
      // About another message than the one on screen, people would agree to something else; what was deleted meanwhile stays here
      const isCurrent = () => chatView.chatId === chatId && !message.deleted && textOf(message) === source;
      const { de, vers } = outcome;
      if (!isCurrent() || !(await demanderConsentement(de, vers)) || !isCurrent()) return end();
      await enregistrerConsentement();
      outcome = await ask();
    }
    if (!outcome.ok) return refuse(outcome.raison, TRADUCTION_TEXTE_MAX);
    const { texte, de, vers, provenance } = outcome;
    end({ texte, de, vers, provenance });
  } catch (error) {
    console.warn('[kelva] traduction impossible', error);
    refuse('echec');
  } finally {
    clearTimeout(busy);
  }
}

/** What stands under a message's bubble: its translation, or the sign that one is awaited; null when there is none. */
export function ligneTraduction(chatView: View, message: Message): HTMLElement | null {
  const { id, deleted } = message;
  const line = chatView.traductions?.get(id);
  if (!line) return null;
  if (deleted || line.source !== textOf(message)) {
    chatView.traductions!.delete(id);
    return null;
  }
  const { texte, provenance, vers } = line.traduction ?? {};
  const hide = (event: Event) => {
    event.stopPropagation();
    chatView.traductions!.delete(id);
    rendre(chatView);
  };
  return el(
    'div',
    { className: 'traduction', role: 'status', dataset: { key: 'traduction', traduction: id, provenance: provenance ?? '' } },
    texte
      ? [
          breakable(el('p', { lang: vers, dir: 'auto', text: texte })),
          el(
            'div',
            { className: 'traduction__foot' },
            icon('globe'),
            el('span', { text: t(provenance === 'locale' ? 'traduction.local' : 'traduction.remote') }),
            el('button', { type: 'button', dataset: { key: 'hide' }, text: t('traduction.hide'), on: { click: hide } }),
          ),
        ]
      : el('div', { className: 'traduction__foot' }, el('span', { className: 'spinner' }), t('traduction.pending')),
  );
}
