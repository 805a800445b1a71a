/** "Ma semaine": the seven days from today on, out of all conversations and the revision cards of this device. */
import { agendas } from '../../core/store/conversation/agenda.ts';
import type { App } from '../../core/store/store.ts';
import {
  type Evenement,
  evenementsDuFil,
  evenementsFiches,
  type Journee,
  prochainEvenement,
  semaine,
  TYPES,
  type TypeEvenement,
} from '../../core/study/calendrier.ts';
import { lireFiches } from '../../core/study/fiches.ts';
import { t } from '../../i18n/index.ts';
import {
  button,
  dayLabel,
  el,
  fmtTime,
  frenchDate,
  icon,
  type ModalHandle,
  openModal,
  pressOne,
  redraw,
  startOfDay,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openLoaded } from '../shell/waiting.ts';

/**
 * "tous" is no event type, so it can never hide an event by matching one.
 */
type Filtre = 'tous' | TypeEvenement;

/**
 * The filter buttons are made in this order, and peindre finds the filter of a button by its index
 * here.
 */
const FILTRES: readonly Filtre[] = ['tous', ...TYPES];

const fullDate = frenchDate({ day: 'numeric', month: 'long', year: 'numeric' });
const shortDate = frenchDate({ day: 'numeric', month: 'short' });

const typeName = (type: TypeEvenement) => t(`calendrier.type.${type}`);

/** Its date stands behind it, and is what matters. */
const shortened = (titre: string) => (titre.length > 50 ? `${Array.from(titre).slice(0, 49).join('').trimEnd()}…` : titre);

/** Opens the week. What it shows stays as it was at that moment: no line moves away under the finger. */
export function ouvrirCalendrier(ui: Ui): ModalHandle {
  // One moment serves for gathering, laying out and counting, so a window left open past midnight
  // keeps the same seven days.
  const maintenant = Date.now();
  let evenements: readonly Evenement[] = [];
  let filtre: Filtre = 'tous';
  // Tells "not read yet" from "read, and nothing there". Without it the empty note would show
  // while the reading is still under way.
  let isLoaded = false;
  let isClosed = false;

  const due = el('span', { className: 'chip is-warning', hidden: true });
  const next = el('p', { className: 'agenda__next', dir: 'auto' });
  const empty = el('p', { className: 'empty agenda__empty', hidden: true }, icon('calendar'), t('calendrier.vide'));
  const days = el('div', { className: 'agenda__days' });
  const filters = FILTRES.map(one =>
    el('button', {
      type: 'button',
      dataset: { type: one },
      text: one === 'tous' ? t('calendrier.tous') : typeName(one),
      on: {
        click: () => {
          filtre = one;
          peindre();
        },
      },
    }),
  );

  // Draws everything that varies from evenements, filtre and isLoaded. It runs at opening, after a
  // filter is pressed and once the reading is done, so whoever changes one of these must call it
  // again.
  const peindre = () => {
    pressOne(filters, (_, at) => FILTRES[at] === filtre);
    // The week is laid out first and filtered afterwards, so a day whose events are all filtered
    // out keeps its place.
    const shown = semaine(evenements, { maintenant }).map(({ jour, evenements: all }) => ({
      jour,
      evenements: all.filter(({ type }) => filtre === 'tous' || type === filtre),
    }));
    redraw(
      days,
      shown.map((day, at) => journee(ui.app, day, at === 0, evenement => void ouvrir(evenement))),
    );
    // Follows the filter: with one card today and the filter on deadlines, each day is empty and
    // the note appears.
    empty.hidden = !isLoaded || shown.some(({ evenements: all }) => all.length > 0);

    // Taken from the unfiltered list, as is the count of due cards below.
    const prochain = prochainEvenement(evenements, maintenant);
    next.ariaBusy = String(!isLoaded);
    next.textContent = prochain
      ? t('calendrier.prochain', {
          titre: shortened(prochain.titre),
          quand: `${dayLabel(prochain.quand)} · ${fmtTime(prochain.quand)}`,
        })
      : t('calendrier.aucunProchain');
    // A card due exactly at the opening moment counts; one due later the same day does not yet.
    const n = evenements.filter(({ type, quand }) => type === 'fiche' && quand <= maintenant).length;
    due.hidden = n === 0;
    due.textContent = t('calendrier.fichesDues', { n });
  };

  // A card closes the week before its own window opens. Any other event opens its conversation
  // first and closes the week afterwards, also when the opening failed.
  const ouvrir = async ({ type, chatId, messageId }: Evenement) => {
    if (type === 'fiche') {
      close(); // one window at a time
      return openLoaded(import('./fiches.ts'), ({ ouvrirFiches }) => ouvrirFiches(ui));
    }
    if (chatId) await ui.openChat(chatId, messageId || null).catch(() => {}); // deleted meanwhile
    close();
  };

  // The handlers above use close before this line has run. That works because they are called on a
  // press, when it has its value.
  const { close, body, modal } = openModal({
    title: t('calendrier.title'),
    headless: true,
    wide: true,
    className: 'modal--agenda',
    // The reading cannot be stopped, so closing leaves a mark that its continuation checks.
    onClose: () => {
      isClosed = true;
    },
    body: el(
      'div',
      { className: 'agenda' },
      el(
        'header',
        {},
        el('h2', { text: t('calendrier.title') }),
        el('p', { className: 'soft', text: t('calendrier.semaine', { date: fullDate(startOfDay(maintenant)) }) }),
        due,
        button('close', t('modal.close'), () => close()),
        next,
      ),
      el('div', { className: 'agenda__filters', role: 'group' }, filters),
      empty,
      days,
    ),
  });
  // Shows the seven days at once, still empty and marked as busy, while the reading goes on.
  peindre();
  // The events are set once and not followed afterwards, which keeps the lines in place.
  void rassembler(ui.app, maintenant).then(found => {
    if (isClosed) return;
    evenements = found;
    isLoaded = true;
    peindre();
  });
  return { close, body, modal };
}

/** What all conversations and the cards have ahead. What cannot be read is missing. */
async function rassembler(app: App, maintenant: number): Promise<Evenement[]> {
  // Conversations and cards are read side by side, as neither needs the other.
  const [agenda, fiches] = await Promise.all([agendas(app, maintenant), lireFiches()]);
  // The list of conversations is taken after the wait, so one removed from it meanwhile adds no
  // events. One without an agenda passes undefined on.
  const announced = [...app.chats.keys()].map(chatId => evenementsDuFil(chatId, agenda.get(chatId), maintenant));
  return [...announced.flat(), ...evenementsFiches(fiches, maintenant)];
}

/**
 * A day without events still gets its section, with a dash. The names of the days count from
 * Monday as 0, whereas getDay counts from Sunday: Sunday gives (0 + 6) % 7 = 6 and Monday (1 + 6)
 * % 7 = 0.
 */
function journee(app: App, { jour, evenements }: Journee, isToday: boolean, open: (evenement: Evenement) => void): HTMLElement {
  return el(
    'section',
    { className: `agenda__day${isToday ? ' is-today' : ''}` },
    el(
      'h3',
      {},
      t(`calendrier.jour.${(new Date(jour).getDay() + 6) % 7}`),
      el('small', { text: shortDate(jour) }),
      isToday && el('span', { className: 'chip is-success', text: t('calendrier.aujourdhui') }),
    ),
    evenements.length
      ? evenements.map((evenement, at) => ligne(app, evenement, at, open))
      : el('p', { className: 'soft', text: '—' }),
  );
}

function ligne(app: App, evenement: Evenement, at: number, open: (evenement: Evenement) => void): HTMLElement {
  const { type, quand, titre, chatId, messageId, debut, fin, lieu } = evenement;
  // Empty for a card, which has no conversation, and for a blank name. The filter below drops it
  // then, together with its separator.
  const chat = chatId && app.chats.get(chatId)?.name.trim();
  // The key ends with the place in the day, because two classes of one timetable can share type,
  // message and time. The time shown is the span when both ends are known, otherwise the clock
  // time of quand.
  return el(
    'button',
    {
      type: 'button',
      className: 'agenda__event',
      dataset: { type, key: [type, chatId, messageId, quand, at].join(' ') },
      on: { click: () => open(evenement) },
    },
    el('span', { className: 'agenda__time', text: debut && fin ? `${debut}–${fin}` : fmtTime(quand) }),
    el('strong', { dir: 'auto', title: titre, text: titre }),
    el(
      'small',
      {},
      typeName(type),
      [chat, lieu].filter(Boolean).map(text => [' · ', el('bdi', { text })]),
    ),
  );
}
