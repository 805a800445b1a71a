/** The whiteboard: a drawing, on white or on a photo, that leaves as a picture. The next one may draw on that. */
import {
  type Point,
  TABLEAU_COULEURS,
  TABLEAU_EPAISSEURS,
  TABLEAU_MAX_EPAISSEUR,
  type Trait,
} from '../../core/extras/tableau.ts';
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { el, holdPage, type ModalHandle, openModal, pressOne, sendOnPress, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { chargerFond, exporterDessin, HAUTEUR_PIXELS, LARGEUR_PIXELS, nommerDessin } from './board-image.ts';
import { Drawing } from './drawing.ts';
import { sendPicture } from './send-picture.ts';

const EPAISSEUR_DEFAUT = 4;

/** Opens the whiteboard over the picture of a message. What is drawn goes to the conversation of that message. */
export async function dessinerSurMessage(ui: Ui, { app }: { app: App }, message: Message): Promise<ModalHandle | null> {
  const { kind, attachment, chatId } = message;
  const isImage = kind === 'image' || attachment?.mime.startsWith('image/');
  const fond = isImage && (await app.getAttachmentBlob(message).catch(() => null)); // unreadable is as good as gone
  if (fond) return ouvrirTableau(ui, chatId, { fond });
  toast(t('tableau.noImage'), 'warning');
  return null;
}

/** Opens the whiteboard for a conversation, over a photo if there is one. */
export function ouvrirTableau(ui: Ui, chatId: ChatId, { fond }: { fond?: Blob } = {}): ModalHandle | null {
  let drawing: Drawing;
  try {
    drawing = new Drawing();
  } catch {
    toast(t('tableau.sendFailed'), 'error');
    return null;
  }
  const { canvas } = drawing;
  let couleur: Trait['couleur'] = TABLEAU_COULEURS[0];
  let epaisseur: Trait['epaisseur'] = EPAISSEUR_DEFAUT;
  let loading = fond ? chargerFond(fond) : null;
  /** Who draws: one at a time. */
  let pointer: number | null = null;
  let widthThen = 0;
  let isSending = false;
  let isClosed = false;

  const pointDepuis = ({ clientX, clientY }: PointerEvent): Point => {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const within = (share: number) => Math.min(1, Math.max(0, share));
    return { x: within((clientX - left) / width), y: within((clientY - top) / height) };
  };
  const commencerTrait = (event: PointerEvent) => {
    if (pointer !== null || isSending || event.button !== 0) return;
    event.preventDefault();
    pointer = event.pointerId;
    widthThen = canvas.clientWidth;
    try {
      canvas.setPointerCapture(pointer);
    } catch {
      // The pointer has gone already; inside the canvas the gesture works without
    }
    drawing.begin({ couleur, epaisseur, points: [pointDepuis(event)] });
    majEtat();
  };
  const poursuivreTrait = (event: PointerEvent) => {
    if (event.pointerId !== pointer) return;
    const isReleased = event.pointerType !== 'touch' && !event.buttons; // where nobody heard it
    const isTurned = canvas.clientWidth !== widthThen; // the line would leap to where the finger is now
    if (isReleased || isTurned) return terminerTrait(event);
    event.preventDefault();
    const moves = event.getCoalescedEvents?.() ?? []; // a quick gesture has several positions in one event
    drawing.extend((moves.length ? moves : [event]).map(pointDepuis));
  };
  /** Also when the system takes the gesture away: what has been drawn until then stays. */
  const terminerTrait = ({ pointerId }: PointerEvent) => {
    if (pointerId !== pointer) return;
    pointer = null;
    if (canvas.hasPointerCapture(pointerId)) canvas.releasePointerCapture(pointerId);
    drawing.end();
    majEtat();
  };
  const annulerDernierTrait = () => {
    drawing.undo();
    majEtat();
  };
  const effacerToile = () => {
    loading = null;
    drawing.clear();
    majEtat();
  };

  const swatches = TABLEAU_COULEURS.map(one =>
    choice(`${t('tableau.couleur')} ${one}`, { width: '24px', backgroundColor: one }, () => {
      couleur = one;
      majEtat();
    }),
  );
  const widths = TABLEAU_EPAISSEURS.map(one =>
    choice(`${t('tableau.epaisseur')} ${one}`, { width: `${Math.round(6 + (12 * one) / TABLEAU_MAX_EPAISSEUR)}px` }, () => {
      epaisseur = one;
      majEtat();
    }),
  );
  const group = (label: string, buttons: HTMLElement[]) =>
    el('div', { className: 'board__choices', role: 'group', 'aria-label': label }, buttons);
  const undo = el('button', {
    type: 'button',
    className: 'btn btn--small',
    text: t('tableau.undo'),
    on: { click: annulerDernierTrait },
  });
  const erase = el('button', {
    type: 'button',
    className: 'btn btn--small',
    text: t('tableau.clear'),
    on: { click: effacerToile },
  });

  canvas.className = 'board__canvas';
  canvas.role = 'img';
  canvas.ariaLabel = t('tableau.title');
  const prevent = (event: Event) => event.preventDefault();
  const listeners = {
    pointerdown: commencerTrait,
    pointermove: poursuivreTrait,
    pointerup: terminerTrait,
    pointercancel: terminerTrait,
    lostpointercapture: terminerTrait,
    contextmenu: prevent,
    // A quick stroke would count as a flick, which swallows the press on a button after it
    touchstart: prevent,
  };
  for (const [name, listener] of Object.entries(listeners)) canvas.addEventListener(name, listener as EventListener);

  const envoyerDessin = sendOnPress(() => handle, {
    build: () => drawing,
    async send() {
      const releasePage = holdPage();
      isSending = true;
      majEtat();
      try {
        await loading; // nobody draws on a photo to send the strokes alone
        const image = await exporterDessin(canvas);
        await sendPicture(ui.app, chatId, image, {
          name: nommerDessin(image),
          width: LARGEUR_PIXELS,
          height: HAUTEUR_PIXELS,
        });
      } finally {
        releasePage();
        isSending = false;
        majEtat();
      }
    },
    onSent: () => {
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: { sent: t('tableau.sent'), failed: t('tableau.sendFailed') },
  });
  const handle = openModal({
    title: t('tableau.title'),
    className: 'board',
    body: el(
      'div',
      { className: 'board__body' },
      el('div', { className: 'board__tools' }, group(t('tableau.couleur'), swatches), group(t('tableau.epaisseur'), widths)),
      el('div', { className: 'board__tools' }, undo, erase),
      canvas,
      el('p', { text: t('tableau.hint') }),
      el('p', { text: t('tableau.honestLimit') }),
    ),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: t('tableau.send'), className: 'btn--primary', keepOpen: true, onClick: envoyerDessin },
    ],
    onClose: () => {
      isClosed = true;
      pointer = null;
    },
  });
  const submit = handle.modal.querySelector<HTMLButtonElement>('.modal__foot > .btn--primary')!;

  function majEtat(): void {
    const focused = document.activeElement;
    pressOne(swatches, (_button, at) => TABLEAU_COULEURS[at] === couleur);
    pressOne(widths, (_button, at) => TABLEAU_EPAISSEURS[at] === epaisseur);
    const { isEmpty, isPlain } = drawing;
    const isDrawing = pointer !== null;
    const isBusy = isDrawing || isSending;
    undo.disabled = isEmpty || isBusy;
    erase.disabled = isBusy || (isEmpty && isPlain);
    submit.disabled = isEmpty || isDrawing;
    submit.title = t(isEmpty ? 'tableau.empty' : 'tableau.send');
    // Who speaks to the device says what is written on the button
    submit.ariaLabel = isEmpty ? `${t('tableau.send')} : ${submit.title}` : submit.title;
    // A button that can no longer be pressed takes the keys with it
    if (focused?.matches(':disabled')) handle.modal.focus({ preventScroll: true });
  }
  majEtat();

  loading?.then(
    sheet => {
      if (!loading) return; // wiped away before it came
      loading = null;
      drawing.putBelow(sheet);
      majEtat();
    },
    () => {
      if (loading && !isClosed) toast(t('tableau.noImage'), 'warning');
      loading = null;
    },
  );
  return handle;
}

/** A button that shows a dot. */
const choice = (title: string, dot: Record<string, string>, choose: () => void): HTMLButtonElement =>
  el(
    'button',
    { type: 'button', className: 'icon-btn', title, 'aria-label': title, on: { click: choose } },
    el('span', { className: 'board__dot', style: dot }),
  );
