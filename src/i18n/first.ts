// The dictionary as the first screen has it, with the texts of this table alone. All others stand in `index.ts` and come with
// the first screen that needs one.
import { fr as shell } from './shell.ts';

export type Language = 'fr' | 'en';

/** French is always there, English, whole, once it has been chosen: the first screen carries one language. */
export const STRINGS: Record<Language, Map<string, string>> = {
  fr: new Map(Object.entries<string>(shell)),
  en: new Map(),
};

let current: Language = 'fr';
let chosen: Language = 'fr';
let arrival = Promise.resolve();

/** A text whose lines do not begin with the punctuation that French sets apart from its word, or end with an opening quote. */
export const unbroken = (text: string): string => text.replace(/ (?=[:;!?»])|(?<=«) /g, '\u00a0');

/** The text of a key in the current language, else in French, else the key itself. */
export function t(key: string, params: Record<string, string | number> = {}): string {
  let text = unbroken(STRINGS[current].get(key) ?? STRINGS.fr.get(key) ?? key);
  for (const [name, value] of Object.entries(params)) text = text.replaceAll(`{${name}}`, () => String(value));
  return text;
}

/**
 * Makes a language current, at once or as soon as its texts are loaded; an unknown one becomes French. The caller redraws what it
 * has already built, after `languageReady`.
 */
export function setLanguage(code?: string | null): Language {
  chosen = code === 'en' ? 'en' : 'fr';
  arrival = STRINGS[chosen].size ? Promise.resolve() : loadEnglish();
  if (STRINGS[chosen].size) speak(chosen);
  return chosen;
}

/** Waits for the texts of the language chosen last. Where they can't be had, the page keeps its language. */
export const languageReady = (): Promise<void> => arrival;

function speak(language: Language): void {
  current = language;
  document.documentElement.lang = language;
}

async function loadEnglish(): Promise<void> {
  try {
    const { ENGLISH } = await import('./english.ts');
    for (const [key, text] of ENGLISH) STRINGS.en.set(key, text);
  } catch {
    return; // offline, which the start module tells; the next choice tries again
  }
  if (chosen === 'en') speak('en');
}

export function getLanguage(): Language {
  return current;
}

/** How dates and numbers are written in the current language. */
export const locale = (): string => (current === 'en' ? 'en-GB' : 'fr-FR');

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
