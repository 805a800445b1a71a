import * as account from './account.ts';
import * as calls from './calls.ts';
import * as conversation from './conversation.ts';
import * as coordination from './coordination.ts';
import * as documents from './documents.ts';
import * as extras from './extras.ts';
import * as groups from './groups.ts';
import * as media from './media.ts';
import * as profiles from './profiles.ts';
import * as shell from './shell.ts';
import * as study from './study.ts';

export type Langue = 'fr' | 'en';

const ROOMS = [shell, account, conversation, groups, calls, profiles, media, coordination, study, extras, documents];

function table(language: Langue): Map<string, string> {
  return new Map(ROOMS.flatMap(room => Object.entries<string>(room[language])));
}

export const STRINGS: Record<Langue, Map<string, string>> = { fr: table('fr'), en: table('en') };

let current: Langue = 'fr';

/** The text of a key in the current language, else in French, else the key itself. */
export function t(key: string, params: Record<string, string | number> = {}): string {
  let text = STRINGS[current].get(key) ?? STRINGS.fr.get(key) ?? key;
  for (const [name, value] of Object.entries(params)) text = text.replaceAll(`{${name}}`, () => String(value));
  return text;
}

/** Makes a language current; an unknown one becomes French. The caller redraws what it has already built. */
export function setLanguage(code?: string | null): Langue {
  current = code === 'en' ? 'en' : 'fr';
  document.documentElement.lang = current;
  return current;
}

export function getLanguage(): Langue {
  return current;
}

/** Fills the page's static elements, each of which carries its key in a data attribute. */
export function applyI18n(root: ParentNode = document): void {
  const fill = (attribute: string, write: (element: HTMLElement, text: string) => void) => {
    for (const element of root.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
      write(element, t(element.getAttribute(attribute)!));
    }
  };
  fill('data-i18n', (element, text) => {
    element.textContent = text;
  });
  fill('data-i18n-html', (element, text) => {
    element.innerHTML = text;
  });
  fill('data-i18n-placeholder', (element, text) => element.setAttribute('placeholder', text));
  fill('data-i18n-title', (element, text) => {
    element.title = text;
  });
  fill('data-i18n-aria-label', (element, text) => element.setAttribute('aria-label', text));
}
