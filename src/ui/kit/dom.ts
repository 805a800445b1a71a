// The view kit: the one file of it that screens import.
export * from './card.ts';
export * from './dialogs.ts';
export { ignoreEchoes } from './double-press.ts';
export * from './element.ts';
export { closeLightbox } from './enlarged.ts';
export * from './first.ts';
export { coverPage, focusSoon, holdFocus, isOnTop } from './focus.ts';
export * from './form.ts';
export * from './format.ts';
export { holdPage } from './hold-page.ts';
export * from './lightbox.ts';
export * from './long-grid.ts';
export * from './long-text.ts';
export * from './picture.ts';
export * from './redraw.ts';
export * from './spaced.ts';
export * from './surligne.ts';
export * from './tab-keys.ts';
