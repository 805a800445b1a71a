/** Timetables: their card, and the window that shows the week of a conversation and publishes lessons into it. */
import { nativeDisponible } from '../../core/native/native.ts';
import { agendaMessages } from '../../core/store/conversation/agenda.ts';
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import {
  PLANNING_ENTREES_MAX,
  PLANNING_LIEU_MAX,
  PLANNING_MATIERE_MAX,
  PLANNING_TITRE_MAX,
  planningValide,
} from '../../core/study/planning.ts';
import type { Planning } from '../../core/study/types.ts';
import { entreesDuFil, fusionnerEntrees, type MergedSlot, prochainCreneau, semaine } from '../../core/study/week.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { breakable, card, cardHead, el, type ModalHandle, openModal, rowList, sendOnPress } from '../kit/dom.ts';

/** The `Ui`, or what stands for it on a card. */
interface Around {
  app: App;
  chat?: Pick<ChatView, 'chatId' | 'scrollToBottom'> | null;
}

/** So many lessons stand on a card. */
const SHOWN = 3;
/** So many of each day are drawn at once in the window. */
const SLICE = 40;

const dayName = (jour: number) => t(`planning.jour.${jour}`);

let shown: { chatId: ChatId; week: MergedSlot[] } | null = null;

/** The week of a conversation. All its cards show the same one: it is worked out once for each drawing of the list. */
function weekOf(app: App, chatId: ChatId): MergedSlot[] {
  if (shown?.chatId !== chatId) {
    shown = { chatId, week: entreesDuFil(app.messagesOf(chatId)) };
    queueMicrotask(() => {
      shown = null;
    });
  }
  return shown.week;
}

/** A timetable in its bubble, with the beginning of the week that it belongs to. */
export function cartePlanning(view: ChatView, msg: Message): HTMLElement {
  const planning = planningValide(msg.planning);
  if (!planning) {
    const title = msg.text.trim() || t('planning.title');
    return card(
      'planning is-invalid',
      title,
      breakable(cardHead('calendar', title)),
      el('small', { text: t('planning.invalid') }),
    );
  }
  const { app } = view;
  const merged = weekOf(app, msg.chatId);
  // One that is drawn by itself is not among the loaded messages
  const week = merged.length ? merged : fusionnerEntrees(planning.entrees, msg.id);
  return card(
    'planning',
    planning.titre,
    cardHead('calendar', planning.titre),
    el('small', { text: t('planning.count', { n: week.length }) }),
    week.slice(0, SHOWN).map(({ jour, debut, fin, matiere, lieu }) =>
      el(
        'p',
        {},
        `${dayName(jour)} ${debut}–${fin}`,
        [matiere, lieu].filter(Boolean).map(text => [' · ', el('bdi', { text })]),
      ),
    ),
    el('button', {
      type: 'button',
      className: 'btn btn--small card__action',
      dataset: { key: 'week' },
      text: t('planning.view'),
      on: { click: () => ouvrirPlanningModal({ app, chat: view }, msg.chatId) },
    }),
  );
}

/** Shows the week of a conversation and lets the user publish lessons. The form can be used while the week is still being read. */
export function ouvrirPlanningModal({ app, chat }: Around, chatId: ChatId): ModalHandle {
  const next = el('p', { className: 'week__next', dir: 'auto' });
  const { grid, show } = creerGrille(app);
  const week = el('div', { className: 'week', ariaBusy: 'true' }, next, grid);
  const paint = (messages: readonly Message[]): number => {
    const entrees = entreesDuFil(messages);
    const { matiere, jour, debut } = prochainCreneau(entrees)?.entree ?? {};
    next.textContent = matiere ? t('planning.next', { matiere, jour: dayName(jour!), debut: debut! }) : '';
    show(entrees);
    return entrees.length;
  };
  paint(app.messagesOf(chatId));

  const { form, build } = publishForm();
  const publish = sendOnPress<Planning>(() => handle, {
    build,
    send: planning => app.envoyerPlanning(chatId, planning),
    onSent: () => {
      if (chat?.chatId === chatId) chat.scrollToBottom();
    },
    texts: { invalid: t('planning.invalid'), sent: t('planning.published'), failed: t('planning.sendFailed') },
  });
  form.append(
    el('button', { type: 'button', className: 'btn btn--primary', text: t('planning.publish'), on: { click: publish } }),
  );
  const handle = openModal({
    title: t('planning.title'),
    wide: true,
    className: 'modal--planning',
    body: el('div', {}, week, !nativeDisponible() && el('p', { className: 'note', text: t('planning.honestLimit') }), form),
    actions: [{ label: t('modal.close') }],
  });
  void agendaMessages(app, chatId)
    .catch(() => app.messagesOf(chatId)) // what the disk refuses to tell is missing
    .then(messages => {
      if (!paint(messages)) next.textContent = t('planning.none');
      week.ariaBusy = null;
    });
  return handle;
}

/**
 * The seven days side by side; `show` fills them. However many lessons there are, few are drawn at first, and more as the grid is
 * scrolled.
 */
function creerGrille(app: App): { grid: HTMLElement; show: (entrees: readonly MergedSlot[]) => void } {
  let days: MergedSlot[][] = [];
  let drawn = 0;
  const more = () => {
    if (drawn && grid.scrollTop + 2 * grid.clientHeight < grid.scrollHeight) return;
    for (const [jour, day] of days.entries()) {
      grid.children[jour]!.append(...day.slice(drawn, drawn + SLICE).map(slot => creerSlot(app, slot)));
    }
    drawn += SLICE;
  };
  const props = { className: 'week__days', tabIndex: 0, role: 'group', 'aria-label': t('planning.title') };
  const grid = el('div', { ...props, on: { scroll: more } });
  const column = (day: MergedSlot[], jour: number) =>
    el('section', {}, el('h3', { text: dayName(jour) }), !day.length && el('p', { 'aria-hidden': 'true', text: '—' }));
  return {
    grid,
    show(entrees) {
      days = semaine(entrees);
      drawn = 0;
      grid.replaceChildren(...days.map(column));
      more();
    },
  };
}

function creerSlot(app: App, { debut, fin, matiere, lieu, auteurId }: MergedSlot): HTMLElement {
  const author = auteurId && (app.contacts.get(auteurId)?.name.trim() || auteurId);
  return el(
    'div',
    { className: `lesson${auteurId && auteurId === app.me?.id ? ' is-own' : ''}` },
    el('small', { text: `${debut}–${fin}` }),
    el('strong', { dir: 'auto', text: matiere }),
    lieu && el('span', { dir: 'auto', text: lieu }),
    author && el('small', { dir: 'auto', title: author, text: t('planning.by', { nom: author }) }),
  );
}

/** A title and rows of lessons; `build` gives null when they make no timetable. */
function publishForm(): { form: HTMLElement; build: () => Planning | null } {
  const title = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: PLANNING_TITRE_MAX,
    placeholder: t('planning.titrePlaceholder'),
    'aria-label': t('planning.title'),
  });
  const rows = rowList({
    start: 1,
    min: 1,
    max: PLANNING_ENTREES_MAX,
    add: () => t('planning.add'),
    draw: (others, remove) => creerLigne(dayOf(others.at(-1)), remove),
    number: () => {},
  });
  const build = () => {
    const entrees = [...rows.querySelectorAll<HTMLElement>('.lesson-row')].map(readLigne);
    // A row without a subject has not been filled in
    return planningValide({ titre: title.value, entrees: entrees.filter(({ matiere }) => matiere.trim()) });
  };
  return { form: el('div', { className: 'dialog-form field' }, title, rows), build };
}

const FIELDS = ['jour', 'debut', 'fin', 'matiere', 'lieu'] as const;

const entryOf = (row: HTMLElement, name: (typeof FIELDS)[number]) =>
  row.querySelector<HTMLInputElement | HTMLSelectElement>(`[name="${name}"]`)!.value;

const dayOf = (row: HTMLElement | undefined): number => (row ? Number(entryOf(row, 'jour')) : 0);

function readLigne(row: HTMLElement) {
  const [, debut, fin, matiere, lieu] = FIELDS.map(name => entryOf(row, name)) as [string, string, string, string, string];
  return { jour: dayOf(row), debut, fin, matiere, lieu };
}

/** The fields of one lesson. */
function creerLigne(jour: number, remove: HTMLButtonElement): HTMLElement {
  const time = (name: 'debut' | 'fin', value: string) =>
    el('input', { type: 'time', name, value, 'aria-label': t(`planning.${name}`) });
  const text = (name: 'matiere' | 'lieu', maxLength: number) =>
    el('input', {
      type: 'text',
      name,
      maxLength,
      dir: 'auto',
      autocomplete: 'off',
      placeholder: t(`planning.${name}`),
      'aria-label': t(`planning.${name}`),
    });
  const days = Array.from({ length: 7 }, (_, day) =>
    el('option', { value: String(day), text: dayName(day), selected: day === jour }),
  );
  Object.assign(remove, { title: t('modal.delete'), ariaLabel: t('modal.delete') });
  return el(
    'div',
    { className: 'lesson-row' },
    el('select', { name: 'jour', 'aria-label': t('planning.jour') }, days),
    time('debut', '08:00'),
    time('fin', '09:00'),
    text('matiere', PLANNING_MATIERE_MAX),
    text('lieu', PLANNING_LIEU_MAX),
    remove,
  );
}
