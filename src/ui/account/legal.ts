/*
 * Shows the legal documents inside the application and asks for the acceptance of the terms. A
 * document is fetched as a full HTML page, stripped of what surrounds its text and put in a
 * dialog, where links to the other documents open further dialogs on top. Links elsewhere in the
 * page get the same behaviour once they are wired. The acceptance dialog takes the application
 * from the shared `context`, which must be filled before it is called.
 */
import { dateLegale, LEGAL_DOCUMENTS, LEGAL_VERSION, type LegalDocument, urlLegal } from '../../core/account/legal.ts';
import { t } from '../../i18n/index.ts';
import { $, $$, el, type ModalHandle, openModal, toast } from '../kit/dom.ts';
import { context } from './context.ts';

/**
 * Translation keys, not titles. The `Record` type makes a document added to `LegalDocument` a
 * compile error until it has one.
 */
const TITRES: Record<LegalDocument, string> = {
  cgu: 'legal.cgu',
  confidentialite: 'legal.confidentialite',
  mentions: 'legal.mentions',
};

/** What the application says itself, around the text. */
const OUTSIDE_THE_TEXT = 'h1, .legal-meta, .legal-bandeau, .legal-sommaire';

/** "Version 1.1 — 18 novembre 2026". */
export function ligneVersionLegale(): string {
  return t('legal.version', { v: LEGAL_VERSION, d: dateLegale() });
}

/** Opens a document in a dialog; null when it could not be fetched. */
export async function openLegal(cle: string): Promise<ModalHandle | null> {
  let page: string;
  try {
    const response = await fetch(urlLegal(cle), { credentials: 'same-origin' });
    // `fetch` does not reject on a status such as 404. Throwing sends it down the same path as a
    // lost connection: a toast and null.
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    page = await response.text();
  } catch {
    toast(t('legal.unavailable'), 'error', 6000);
    return null;
  }
  // Parsed into a separate document, where scripts do not run. `main` is null when the page lacks
  // the expected element; the dialog then opens with the notice in place of the text.
  const main = $('main.legal', new DOMParser().parseFromString(page, 'text/html'));
  const text = el(
    'div',
    { className: 'legal-text', lang: 'fr' },
    main ? [...main.children].filter(child => !child.matches(OUTSIDE_THE_TEXT)) : el('p', { text: t('legal.unavailable') }),
  );
  // Matches the exact address `/legal/` plus the file name, so a link with an anchor or a full
  // address keeps its normal behaviour. This `cle` hides the parameter, which names the document
  // being shown.
  for (const { cle, fichier } of LEGAL_DOCUMENTS) {
    for (const link of $$(`a[href="/legal/${fichier}"]`, text)) openOnClick(link, cle);
  }
  return openModal({
    title: t(TITRES[cle as LegalDocument] ?? TITRES.cgu),
    wide: true,
    body: el('div', {}, text, el('p', { className: 'legal-version', text: ligneVersionLegale() })),
  });
}

/**
 * The result is not awaited: `openLegal` reports a failed fetch itself and returns null.
 */
function openOnClick(link: HTMLElement, cle: string): void {
  link.addEventListener('click', event => {
    event.preventDefault();
    void openLegal(cle);
  });
}

/** Makes the links marked `data-legal` open their document in place of leaving the page; wiring twice adds nothing. */
export function cablerLiensLegaux(racine: ParentNode = document): void {
  // The mark set below becomes the attribute `data-legal-cable`, which this selector excludes. A
  // later call therefore takes only links added since.
  for (const link of $$('[data-legal]:not([data-legal-cable])', racine)) {
    link.dataset.legalCable = '1';
    openOnClick(link, link.dataset.legal!);
  }
}

/** Asks for the acceptance of the terms in force, and stays until it is recorded. */
export function demanderAcceptation(): void {
  const { app } = context;
  // The returned value decides what becomes of the dialog: false after a failure keeps it open for
  // another try, true lets it close.
  const accept = async () => {
    try {
      await app.accepterConditions();
    } catch (error) {
      console.warn('[kelva] acceptation non enregistrée :', (error as Error).message);
      toast(t('legal.acceptFailed'), 'error', 6000);
      return false;
    }
    toast(t('legal.accepted'), 'success');
    return true;
  };
  // `persistent` keeps a click outside from dismissing the question. The documents can still be
  // read first, each opening above it.
  openModal({
    title: t('legal.consentTitle'),
    persistent: true,
    body: el(
      'div',
      {},
      el('p', { text: t('legal.consentBody') }),
      el(
        'div',
        { className: 'legal-documents' },
        LEGAL_DOCUMENTS.map(({ cle }) =>
          el('button', {
            type: 'button',
            className: 'btn',
            text: t(TITRES[cle]),
            on: { click: () => openLegal(cle) },
          }),
        ),
      ),
      el('p', { className: 'legal-version', text: t('legal.consentInfo') }),
    ),
    actions: [{ label: t('legal.accept'), className: 'btn--primary', onClick: accept }],
  });
}
