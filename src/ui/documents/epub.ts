// The window in which a book is read, one chapter at a time. It opens at the chapter that was shown last.
import { type EpubBook, fileName, titleFromName } from '../../core/documents/epub.ts';
import { readInWorker } from '../../core/documents/reading.ts';
import type { EpubBlock } from '../../core/documents/xhtml.ts';
import { db } from '../../core/transport/db.ts';
import { t, unbroken } from '../../i18n/index.ts';
import { button, el, endOf, icon, type ModalHandle, onEscape, openModal } from '../kit/dom.ts';
import { openElsewhere } from './foot.ts';
import { longText, selectsItself } from './long-text.ts';

const CLE_PROGRESSION = 'epub.progression';
const PROGRESSION_MAX = 30;
const KEY_MAX = 200;
/** What is said of a book in one line is shown no further. */
const LINE_MAX = 500;
/** By then a book that can be read has been. */
const READING_MAX = 30_000;
/** So many paragraphs are put on the page in one go. */
const SLICE = 3000;
/** So many characters of a chapter are laid out together, once they come into sight. */
const PART = 4000;
/** About as many of them as a line holds. */
const LINE = 70;

const TAILLES = ['normal', 'grand', 'tresgrand'] as const;
/** For every book, until the page is loaded again. */
let tailleTexte: (typeof TAILLES)[number] = 'normal';

/** Opens at once, and reads the book then. Null when there is nothing to read. */
export function ouvrirEpub(_ui: unknown, options: { blob?: Blob | null; nom?: string; mime?: string }): ModalHandle | null {
  const { blob, nom = '' } = options;
  if (!Number.isFinite(blob?.size) || !blob?.arrayBuffer) return null;
  const reader = new Reader(blob, nom);
  reader.open();
  return reader.dialog;
}

class Reader {
  readonly dialog: ModalHandle;
  private readonly closing = new AbortController();
  private book: EpubBook | null = null;
  private index = 0;
  private key = '';
  private filling = 0;

  private readonly title = el('h3', { dir: 'auto' });
  private readonly author = el('p', { className: 'book__author', dir: 'auto', hidden: true });
  private readonly contentsButton = el('button', {
    type: 'button',
    className: 'btn btn--small',
    text: t('epub.sommaire'),
    disabled: true,
    'aria-expanded': 'false',
    on: { click: () => this.showContents(!!this.contents.hidden) },
  });
  private readonly position = el('span', { className: 'book__position', 'aria-live': 'polite' });
  private readonly previous = button('back', t('epub.precedent'), event => this.turn(-1, event));
  private readonly next = button('chevron-right', t('epub.suivant'), event => this.turn(1, event));
  private readonly size = el('button', {
    type: 'button',
    className: 'btn btn--small',
    title: t('epub.taille'),
    on: { click: () => this.resize(TAILLES[(TAILLES.indexOf(tailleTexte) + 1) % TAILLES.length]!) },
  });
  private readonly contents = el('nav', { className: 'book__contents', hidden: true, 'aria-label': t('epub.sommaire') });
  private readonly area = el('article', { className: 'book__area', tabIndex: 0 });
  private readonly note = el('p', { className: 'book__note', text: t('epub.honestLimit') });
  private readonly blob: Blob;
  private readonly nom: string;

  constructor(blob: Blob, nom: string) {
    this.blob = blob;
    this.nom = nom;
    const title = short(titleFromName(nom)) || t('epub.titreInconnu');
    this.title.textContent = title;
    this.previous.disabled = this.next.disabled = true;
    this.area.append(el('p', { className: 'empty', role: 'status' }, el('span', { className: 'spinner' }), t('epub.chargement')));
    this.resize(tailleTexte);
    selectsItself(this.area);
    const bar = el('div', { className: 'book__bar' }, this.contentsButton, this.position, this.previous, this.next, this.size);
    const header = el('header', { className: 'book__head' }, this.title, this.author);
    const page = el('div', { className: 'book__page' }, this.contents, this.area);
    this.contents.addEventListener(
      'keydown',
      onEscape(() => this.showContents(false)),
    );
    this.dialog = openModal({
      title,
      body: el('div', { className: 'book' }, header, bar, page, this.note),
      wide: true,
      className: 'modal--book',
      actions: [{ label: t('modal.close'), className: 'btn--ghost' }],
      onClose: () => this.closing.abort(),
    });
    this.dialog.modal.querySelector('h2')!.dir = 'auto';
  }

  private get isClosed(): boolean {
    return this.closing.signal.aborted;
  }

  async open(): Promise<void> {
    try {
      const book = await readInWorker<EpubBook | null>('epub', this.blob, {}, READING_MAX, this.closing.signal);
      if (this.isClosed) return;
      if (!book) return this.fail();
      this.key = keyOf(this.nom, book);
      const index = await lireProgression(this.key);
      if (this.isClosed) return;
      this.apply(book);
      this.aller(index);
    } catch (error) {
      if (this.isClosed) return;
      if ((error as { code?: string }).code !== 'delai') console.warn('[kelvo] livre non lu', error);
      this.fail();
    }
  }

  private apply(book: EpubBook): void {
    this.book = book;
    this.title.textContent = short(book.titre) || this.title.textContent;
    this.area.ariaLabel = this.title.textContent;
    const nom = short(book.auteur);
    this.author.textContent = nom && t('epub.auteur', { nom });
    this.author.hidden = !nom;
    const langue = book.langue.trim();
    if (/^[a-z]{2,3}(-[a-z\d]{2,8})*$/i.test(langue)) this.area.lang = langue;
    this.contents.replaceChildren(
      ...book.chapitres.map(({ titre }, index) =>
        el('button', {
          type: 'button',
          dir: 'auto',
          text: short(titre) || t('epub.chapitre', { n: index + 1 }),
          on: {
            click: () => {
              this.showContents(false);
              this.aller(index);
            },
          },
        }),
      ),
    );
    this.contentsButton.disabled = false;
    if (book.tronque) this.note.replaceChildren(el('span', { text: t('apercu.tronque') }), this.elsewhere());
  }

  private elsewhere(): HTMLElement {
    const open = () => openElsewhere(this.blob, this.nom || 'document', 'application/epub+zip');
    return el('button', { type: 'button', className: 'btn btn--small', text: t('apercu.externe'), on: { click: open } });
  }

  /** After a click the keys scroll the page; whoever turned it from the keyboard may want to turn it again. */
  private turn(step: number, { detail: clicks }: MouseEvent): void {
    this.aller(this.index + step);
    if (clicks) this.area.focus();
  }

  private aller(target: number): void {
    const chapters = this.book?.chapitres ?? [];
    if (this.isClosed || !chapters.length) return;
    this.index = Math.min(Math.max(target, 0), chapters.length - 1);
    this.fill(chapters[this.index]!.blocs);
    this.position.textContent = t('epub.position', { n: this.index + 1, total: chapters.length });
    this.enable(this.previous, this.index > 0);
    this.enable(this.next, this.index < chapters.length - 1);
    for (const [index, entry] of [...this.contents.children].entries()) entry.ariaCurrent = index === this.index ? 'true' : null;
    if (this.dialog.modal === document.activeElement) this.area.focus();
    ecrireProgression(this.key, this.index);
  }

  /** A long chapter comes in slices, between which the page does what else it has to. */
  private async fill(blocs: EpubBlock[]): Promise<void> {
    const filling = ++this.filling;
    this.area.replaceChildren(...parts(blocs.slice(0, SLICE)));
    this.area.scrollTop = 0;
    for (let at = SLICE; at < blocs.length; at += SLICE) {
      await new Promise(resolve => setTimeout(resolve));
      if (this.isClosed || filling !== this.filling) return;
      this.area.append(...parts(blocs.slice(at, at + SLICE)));
    }
  }

  /** A button that is disabled under the focus would take the keys with it, Escape too. */
  private enable(control: HTMLButtonElement, isEnabled: boolean): void {
    if (!isEnabled && control === document.activeElement) this.area.focus();
    control.disabled = !isEnabled;
  }

  private showContents(isShown: boolean): void {
    this.contents.hidden = !isShown;
    this.contentsButton.ariaExpanded = String(isShown);
    this.area.inert = isShown;
    if (isShown) this.contents.querySelector<HTMLElement>('[aria-current]')?.focus();
    else this.area.focus();
  }

  /** The words at the top stay there. */
  private resize(taille: (typeof TAILLES)[number]): void {
    tailleTexte = taille;
    const name = t(`epub.taille.${taille}`);
    this.size.textContent = name;
    this.size.ariaLabel = `${t('epub.taille')}, ${name}`; // whoever speaks to the screen says what stands on it
    const { x, y, width } = this.area.getBoundingClientRect();
    const words = document.elementFromPoint(x + width / 2, y + 1);
    const before = words?.getBoundingClientRect();
    this.area.dataset.taille = taille;
    if (!before || words === this.area || !this.area.contains(words)) return;
    const after = words!.getBoundingClientRect();
    this.area.scrollTop += after.y - y + ((y - before.y) / before.height) * after.height;
  }

  private fail(): void {
    this.area.replaceChildren(el('p', { className: 'empty', role: 'alert' }, icon('book'), t('epub.erreur')));
    this.note.hidden = true;
    this.position.textContent = '';
    for (const control of [this.contentsButton, this.previous, this.next, this.size]) this.enable(control, false);
  }
}

const short = (text: string): string => text.trim().slice(0, endOf(text.trim(), LINE_MAX));

/** Headings and paragraphs, some pages together. None outranks the title of the window. */
function parts(blocs: EpubBlock[]): HTMLElement[] {
  const all: HTMLElement[] = [];
  let length = PART;
  for (const bloc of blocs) {
    const texte = unbroken(bloc.texte.trim());
    if (!texte) continue;
    if (length >= PART) {
      all.push(el('div', { className: 'line-block' }));
      length = 0;
    }
    const part = all.at(-1)!;
    part.append(longText(texte, bloc.type === 'paragraphe' ? 'p' : bloc.niveau > 2 ? 'h3' : 'h2'));
    length += texte.length + LINE;
    part.style.setProperty('--lines', String(Math.ceil(length / LINE)));
  }
  return all;
}

/** Under which the place in a book is kept: its file's name, or its own. */
const keyOf = (nom: string, { titre }: EpubBook): string => (fileName(nom) || titre.trim()).slice(0, KEY_MAX);

/** The books and the chapters at which they were left, the last one read at the end. */
const placesIn = (stored: unknown): [book: string, chapter: number][] =>
  stored && typeof stored === 'object' && !Array.isArray(stored)
    ? Object.entries(stored).filter(([, index]) => Number.isInteger(index) && index >= 0)
    : [];

async function lireProgression(key: string): Promise<number> {
  if (!key) return 0;
  try {
    return placesIn(await db.kvGet(CLE_PROGRESSION)).find(([book]) => book === key)?.[1] ?? 0;
  } catch {
    return 0; // the book begins at its beginning
  }
}

async function ecrireProgression(key: string, index: number): Promise<void> {
  if (!key) return;
  try {
    await db.kvChange<unknown>(CLE_PROGRESSION, null, stored => {
      const others = placesIn(stored).filter(([book]) => book !== key);
      return Object.fromEntries([...others.slice(1 - PROGRESSION_MAX), [key, index]]);
    });
  } catch (error) {
    console.warn('[kelvo] position de lecture non gardée', error);
  }
}
