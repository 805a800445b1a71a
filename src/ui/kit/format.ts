import { locale, t } from '../../i18n/first.ts';

export const JOUR = 86_400_000;

function formateursDe(langue: string) {
  return {
    time: new Intl.DateTimeFormat(langue, { hour: '2-digit', minute: '2-digit' }),
    date: new Intl.DateTimeFormat(langue, { day: '2-digit', month: '2-digit', year: 'numeric' }),
    weekday: new Intl.DateTimeFormat(langue, { weekday: 'long', day: 'numeric', month: 'long' }),
    weekdayCourt: new Intl.DateTimeFormat(langue, { weekday: 'short' }),
    jourMois: new Intl.DateTimeFormat(langue, { day: '2-digit', month: '2-digit' }),
    relatif: new Intl.RelativeTimeFormat(langue, { numeric: 'auto' }),
  };
}

type Formatters = ReturnType<typeof formateursDe>;

// Building a formatter costs far more than using it, and a redraw uses hundreds
const FORMATEURS = new Map<string, Formatters>();

function formatters(): Formatters {
  const langue = locale();
  let set = FORMATEURS.get(langue);
  if (!set) {
    set = formateursDe(langue);
    FORMATEURS.set(langue, set);
  }
  return set;
}

/** A time outside the calendar gives the empty text rather than an exception in the middle of a redraw. */
function write(slot: Exclude<keyof Formatters, 'relatif'>, ts: number): string {
  const date = new Date(ts);
  return Number.isNaN(date.getTime()) ? '' : formatters()[slot].format(date);
}

export function fmtTime(ts: number): string {
  return write('time', ts);
}

export function startOfDay(ts: number): number {
  return new Date(ts).setHours(0, 0, 0, 0);
}

/** Calendar days from a time to today, also over the days of 23 and 25 hours. */
function daysAgo(ts: number): number {
  return Math.round((startOfDay(Date.now()) - startOfDay(ts)) / JOUR);
}

/** The heading of a day in a conversation. */
export function dayLabel(ts: number): string {
  const days = daysAgo(ts);
  if (days === 0) return t('chat.today');
  if (days === 1) return t('chat.yesterday');
  return write(days < 7 ? 'weekday' : 'date', ts);
}

/** How long ago, counted in blocks of 24 hours. */
export function fmtRelative(ts?: number | null): string {
  if (!ts) return '';
  const age = Date.now() - ts;
  const { relatif } = formatters();
  if (age < 60_000) return relatif.format(0, 'second');
  if (age < 3_600_000) return relatif.format(-Math.floor(age / 60_000), 'minute');
  if (age < JOUR) return relatif.format(-Math.floor(age / 3_600_000), 'hour');
  if (age < 7 * JOUR) return relatif.format(-Math.floor(age / JOUR), 'day');
  return write('date', ts);
}

/** The short time of a list row. */
export function fmtListTime(ts?: number | null): string {
  if (!ts) return '';
  const days = daysAgo(ts);
  if (days === 0) return fmtTime(ts);
  return write(days < 7 ? 'weekdayCourt' : 'jourMois', ts);
}

/** A size in the units of 1024 bytes, the same in both languages. */
export function fmtBytes(n: unknown): string {
  if (typeof n !== 'number' || !Number.isFinite(n)) return '';
  if (n < 1024) return `${n} o`;
  if (n < 1024 ** 2) return `${(n / 1024).toFixed(n < 10_240 ? 1 : 0)} Ko`;
  if (n < 1024 ** 3) return `${(n / 1024 ** 2).toFixed(1)} Mo`;
  return `${(n / 1024 ** 3).toFixed(2)} Go`;
}

/** Minutes and seconds. A recording whose length is still unknown reports an infinite one: it counts as 0. */
export function fmtDuration(seconds?: number | null): string {
  const s = Number.isFinite(seconds) ? Math.max(0, Math.round(seconds!)) : 0;
  return `${Math.floor(s / 60)}:${String(s % 60).padStart(2, '0')}`;
}
