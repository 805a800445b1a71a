/** What the application did lately, for a report that the user copies and passes on. It stays in memory and is never sent. */
export interface LogEntry {
  n: number;
  at: number;
  area: string;
  message: string;
  data?: unknown;
}

const MAX_ENTRIES = 600;
const STYLES = new Map([
  ['call', 'color:#07c160;font-weight:600'],
  ['media', 'color:#1e90ff;font-weight:600'],
  ['net', 'color:#f0a020;font-weight:600'],
  ['sdp', 'color:#8e44ad;font-weight:600'],
  ['error', 'color:#e64340;font-weight:700'],
]);

let entries: LogEntry[] = [];
let count = 0;

const stamp = (at: number) => new Date(at).toISOString().slice(11, 23);

export function logLine(area: string, message: string, data?: unknown): LogEntry {
  count += 1;
  const entry: LogEntry = { n: count, at: Date.now(), area, message, data };
  entries.push(entry);
  if (entries.length > MAX_ENTRIES) entries.shift();
  const line = [`%c[kelvo:${area}] ${stamp(entry.at)} ${message}`, STYLES.get(area) ?? 'color:#8a8a8a'];
  // The object itself, so that the console can unfold it.
  console[area === 'error' ? 'error' : 'log'](...line, ...(data === undefined ? [] : [data]));
  return entry;
}

export const logCall = (message: string, data?: unknown): LogEntry => logLine('call', message, data);
export const logMedia = (message: string, data?: unknown): LogEntry => logLine('media', message, data);
export const logNet = (message: string, data?: unknown): LogEntry => logLine('net', message, data);
export const logSdp = (message: string, data?: unknown): LogEntry => logLine('sdp', message, data);
export const logError = (message: string, data?: unknown): LogEntry => logLine('error', message, data);

/** The entries so far, oldest first. */
export const logEntries = (): LogEntry[] => [...entries];

export function clearLog(): void {
  entries = [];
}

/** Which way each medium of a session description flows, such as "audio=recvonly": the first clue when one side hears nothing. */
export function sdpDirections(sdp = ''): string[] {
  const media: { kind: string; port: string; direction: string }[] = [];
  for (const line of sdp.split('\n').map(text => text.trim())) {
    if (line.startsWith('m=')) {
      const [kind = '', port = ''] = line.slice(2).split(' ');
      media.push({ kind, port, direction: 'sendrecv' });
    }
    const [, direction] = /^a=(sendrecv|sendonly|recvonly|inactive)$/.exec(line) ?? [];
    const current = media.at(-1);
    if (direction && current) current.direction = direction;
  }
  return media.map(({ kind, port, direction }) => `${kind}=${port === '0' ? 'rejeté' : direction}`);
}

function detail(data: unknown): string {
  if (data === undefined) return '';
  if (typeof data === 'string') return ` ${data}`;
  try {
    return ` ${JSON.stringify(data) ?? String(data)}`;
  } catch {
    return ` ${String(data)}`; // a cycle or a big integer has no JSON form
  }
}

export function logReport({ build, serverVersion }: { build?: string | null; serverVersion?: string | null } = {}): string {
  return [
    `Kelva — journal de diagnostic (${new Date().toLocaleString()})`,
    `Version cliente : ${build || '?'} · serveur : ${serverVersion || '?'}`,
    `Contexte sécurisé : ${globalThis.isSecureContext ? 'oui' : 'NON'} · ${globalThis.location?.origin || '?'}`,
    `Navigateur : ${globalThis.navigator?.userAgent || '?'}`,
    '',
    ...entries.map(({ at, area, message, data }) => `${stamp(at)} [${area}] ${message}${detail(data)}`),
  ].join('\n');
}

export interface LogTools {
  entries: typeof logEntries;
  report: typeof logReport;
  clear: typeof clearLog;
  lines(): string[];
}

/** Puts the log within reach of a console, on the application's debugging object. */
export function installLog(target: { build?: string | null; log?: LogTools }): void {
  target.log = {
    entries: logEntries,
    report: logReport,
    clear: clearLog,
    lines: () => entries.map(({ area, message }) => `${area}: ${message}`),
  };
  logCall('journal de diagnostic initialisé', { build: target.build ?? null });
}
