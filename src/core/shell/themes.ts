import type { Settings } from '../store/types.ts';

export type AccentId = Settings['accent'];

export interface Accent {
  id: AccentId;
  fr: string;
  en: string;
  /** Buttons and active marks. */
  green: string;
  /** Pressed states and accent-coloured text. */
  greenDark: string;
  /** The user's own bubbles, in the light theme and in the dark one. */
  bubbleMe: string;
  bubbleMeDark: string;
}

/** In the order of the picker. The style sheet holds the same colours, keyed by `data-accent`. */
export const ACCENTS: readonly Accent[] = [
  { id: 'vert', fr: 'Vert', en: 'Green', green: '#07c160', greenDark: '#06ad56', bubbleMe: '#95ec69', bubbleMeDark: '#2f7d43' },
  { id: 'bleu', fr: 'Bleu', en: 'Blue', green: '#2b7de9', greenDark: '#1f66c4', bubbleMe: '#a8cef7', bubbleMeDark: '#1f5f9e' },
  {
    id: 'violet',
    fr: 'Violet',
    en: 'Purple',
    green: '#8e5cf7',
    greenDark: '#7343d6',
    bubbleMe: '#cdb8f7',
    bubbleMeDark: '#5a3f96',
  },
  {
    id: 'orange',
    fr: 'Orange',
    en: 'Orange',
    green: '#f08a1d',
    greenDark: '#d2740f',
    bubbleMe: '#ffd39a',
    bubbleMeDark: '#9a5a12',
  },
  { id: 'rose', fr: 'Rose', en: 'Pink', green: '#e5537f', greenDark: '#c93f69', bubbleMe: '#f7b8cc', bubbleMeDark: '#9e2f55' },
  {
    id: 'turquoise',
    fr: 'Turquoise',
    en: 'Turquoise',
    green: '#12b3a6',
    greenDark: '#0f9a8e',
    bubbleMe: '#9fe6dd',
    bubbleMeDark: '#1d6f68',
  },
];

export const ACCENT_DEFAUT: AccentId = 'vert';

const PAR_ID = new Map<unknown, Accent>(ACCENTS.map(accent => [accent.id, accent]));

/** The id when it is one of the six, else null. */
export function accentValide(id: unknown): AccentId | null {
  return PAR_ID.get(id)?.id ?? null;
}
