/*
 * Finds out what the browser and its network can do for a call and shows it in a dialog, with a
 * second dialog for the application's log. A measurement goes from the gathered candidates to a
 * summary of counts, and from there to one verdict and a text report. The call dialog keeps the
 * latest measurement in a closure, which the copy button reads, so a new run replaces it as a
 * whole. The functions between gathering and display hold no state and can be tested alone.
 */
import { clearLog, logReport } from '../../core/native/log.ts';
import { t } from '../../i18n/index.ts';
import { clear, copyText, el, icon, openModal, setChildren, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/**
 * The empty level marks a neutral fact: statusRow then adds no is- class.
 */
export type Level = 'ok' | 'warn' | 'bad' | '';

/** One fact of a diagnosis, and how good it is. */
export const statusRow = (label: string, value: string, level: Level = ''): HTMLElement =>
  el(
    'div',
    { className: 'kv' },
    el('span', { text: label }),
    el('strong', { className: `diag-value${level && ` is-${level}`}`, text: value }),
  );

export const yesNo = (value: unknown): string => (value ? 'oui' : 'non');

// ---- What this browser and its network can do for a call

/** How the operator of a server sets up its relay; the README explains it. */
const RELAY_SETTING = 'KELVA_ICE';
/**
 * In milliseconds: the longest wait for candidates. When it runs out, what was found so far is the
 * result, not an error.
 */
const GATHER_TIMEOUT = 7000;

/**
 * The booleans say that an API exists, not that the user has granted it; only notifications
 * carries a permission state.
 */
interface EnvironmentReport {
  secure: boolean;
  origin: string;
  webrtc: boolean;
  media: boolean;
  display: boolean;
  wakeLock: boolean;
  notifications: string;
  setSinkId: boolean;
  barcodeDetector: boolean;
  userAgent: string;
}

/**
 * Type is "unknown" and protocol or address is empty when the browser does not tell them; the
 * report prints a question mark for an empty protocol or address and for a null port.
 */
interface CandidateRecord {
  type: string;
  protocol: string;
  address: string;
  port: number | null;
}

/**
 * The order here is the order of the rows in the list of routes.
 */
const TYPES = ['host', 'srflx', 'prflx', 'relay'] as const;
type CandidateSummary = Record<(typeof TYPES)[number] | 'udp' | 'tcp' | 'total', number>;

interface MeasurementReport {
  env: EnvironmentReport;
  candidates: CandidateRecord[];
  summary: CandidateSummary;
  servers: RTCIceServer[];
}

/**
 * Unlike Level this has no empty value, since each verdict needs an icon and a colour.
 */
interface CallVerdict {
  level: 'ok' | 'warn' | 'bad';
  title: string;
  advice: string;
}

/**
 * Only looks at what is there and asks for no permission. Browsers leave navigator.mediaDevices
 * undefined on an insecure page, hence the optional chaining.
 */
export function environmentReport(): EnvironmentReport {
  return {
    secure: window.isSecureContext,
    origin: location.origin || 'inconnue',
    webrtc: 'RTCPeerConnection' in window,
    media: !!navigator.mediaDevices?.getUserMedia,
    display: !!navigator.mediaDevices?.getDisplayMedia,
    wakeLock: 'wakeLock' in navigator,
    notifications: 'Notification' in window ? Notification.permission : 'absente',
    setSinkId: 'setSinkId' in HTMLMediaElement.prototype,
    barcodeDetector: 'BarcodeDetector' in window,
    userAgent: navigator.userAgent || 'inconnu',
  };
}

/** The ways into the network that a connection really finds; it is closed in every case. */
export async function gatherCandidates(
  iceServers: RTCIceServer[] = [],
  timeout = GATHER_TIMEOUT,
): Promise<{ candidates: CandidateRecord[]; error?: string }> {
  if (!('RTCPeerConnection' in window)) return { candidates: [], error: 'WebRTC indisponible' };
  // Declared outside the try so that candidates found before a failure are still returned with the
  // error.
  const candidates: CandidateRecord[] = [];
  let pc: RTCPeerConnection | null = null;
  try {
    pc = new RTCPeerConnection({ iceServers });
    // A constant keeps the non-null type inside the callbacks below, which the reassignable pc
    // would lose.
    const connection = pc;
    // An offer without media or a data channel has nothing to gather candidates for. The channel
    // gives it a reason without asking for the microphone.
    connection.createDataChannel('diag');
    // The listeners are attached before setLocalDescription starts the gathering, so no early
    // candidate is missed. The timer, the complete state or the null candidate ends the wait,
    // whichever comes first; resolving again has no effect.
    const gathered = new Promise<void>(resolve => {
      setTimeout(resolve, timeout);
      connection.addEventListener('icegatheringstatechange', () => connection.iceGatheringState === 'complete' && resolve());
      connection.addEventListener('icecandidate', ({ candidate }) => {
        if (!candidate) return resolve();
        const { type, protocol, address, port } = candidate;
        // An empty candidate string only marks the end of a round and is no route.
        if (candidate.candidate) {
          candidates.push({ type: type || 'unknown', protocol: protocol || '', address: address || '', port });
        }
      });
    });
    await connection.setLocalDescription(await connection.createOffer());
    await gathered;
    return { candidates };
  } catch (error) {
    return { candidates, error: (error as Error).message };
  } finally {
    // Runs after the return statements of the try and the catch as well; pc is still null when the
    // constructor threw.
    pc?.close();
  }
}

/**
 * A candidate counts twice, by type and by protocol: a host and a srflx over udp give host 1,
 * srflx 1, udp 2 and total 2.
 */
export function summarizeCandidates(candidates: CandidateRecord[]): CandidateSummary {
  const summary: CandidateSummary = { host: 0, srflx: 0, prflx: 0, relay: 0, udp: 0, tcp: 0, total: candidates.length };
  for (const { type, protocol } of candidates) {
    // Types without a counter, such as "unknown", are skipped here, so the types can add up to
    // less than total. The test against "total" keeps a candidate's text from raising that count.
    for (const key of [type, protocol]) if (key !== 'total' && Object.hasOwn(summary, key)) summary[key as 'udp'] += 1;
  }
  return summary;
}

/**
 * The first condition that holds decides, so the order is the precedence: a page that is not
 * secure is reported even if a relay was found. The later checks may rely on the earlier ones
 * having failed.
 */
export function verdict({ env, summary }: MeasurementReport): CallVerdict {
  if (!env.secure) {
    return {
      level: 'bad',
      title: 'Page non sécurisée',
      advice:
        'Le micro et la caméra exigent https (ou localhost). Ouvrez Kelvo via l’adresse https du serveur : c’est la première cause d’appel impossible.',
    };
  }
  if (!env.webrtc) {
    return {
      level: 'bad',
      title: 'WebRTC indisponible',
      advice: 'Ce navigateur ne gère pas les appels directs. Essayez Chrome, Edge, Safari ou Firefox à jour.',
    };
  }
  if (!summary.total) {
    return {
      level: 'bad',
      title: 'Aucune route réseau trouvée',
      advice: `Aucun candidat ICE n’a été collecté : un pare-feu ou un réseau d’entreprise bloque très probablement UDP. Ajoutez un relais TURN (Réglages → Appels, ou « ${RELAY_SETTING} ») ou passez par le même réseau Wi-Fi.`,
    };
  }
  // One relay candidate is enough, whatever else was found.
  if (summary.relay) {
    return {
      level: 'ok',
      title: 'Relais TURN disponible',
      advice:
        'Les appels aboutiront même derrière un NAT restrictif, via le relais TURN. La qualité sera un peu moindre qu’en direct.',
    };
  }
  // A prflx candidate does not change this: host 1 and prflx 1 still means local network only.
  if (summary.host && !summary.srflx) {
    return {
      level: 'warn',
      title: 'Réseau local uniquement',
      advice:
        'Aucune adresse publique découverte : les appels fonctionneront sur le même Wi-Fi (ou via Tailscale) mais pas entre deux réseaux différents. Vérifiez qu’un serveur STUN est joignable, et ajoutez un relais TURN.',
    };
  }
  // What is left has candidates but no relay: srflx with or without host, or neither host nor
  // srflx, as with a lone prflx.
  return {
    level: 'warn',
    title: 'Appel direct possible — mais sans filet',
    advice: `Des chemins directs ont été trouvés de votre côté. Si le correspondant est derrière un réseau restrictif (partage mobile, NAT symétrique), l’appel n’aboutira pas : aucun relais TURN n’est configuré. « ${RELAY_SETTING} » l’active en quelques minutes.`,
  };
}

/**
 * The standard allows one string or an array for urls; both become an array.
 */
const urlsOf = ({ urls }: RTCIceServer): string[] => [urls].flat();
/**
 * Matches turn: and turns: in any case. The default covers a server with an empty list, whose
 * first address is undefined.
 */
const isTurn = (url = '') => /^turns?:/i.test(url);

export function reportText({ env, candidates, summary, servers }: MeasurementReport): string {
  // Fifteen columns hold the longest label, "Contexte https" with 14 characters, so the colons
  // line up.
  const line = (label: string, value: string) => `${label.padEnd(15)}: ${value}`;
  // Counts servers, not addresses: one server with a stun and a turn address is one relay.
  const relays = servers.filter(server => urlsOf(server).some(isTurn)).length;
  const { total, host, srflx, prflx, relay, udp, tcp } = summary;
  return [
    `Kelva — diagnostic réseau (${new Date().toLocaleString()})`,
    line('Adresse', env.origin),
    line('Contexte https', yesNo(env.secure)),
    line('WebRTC', `${yesNo(env.webrtc)} · micro : ${yesNo(env.media)} · partage d’écran : ${yesNo(env.display)}`),
    line('Notifications', env.notifications),
    line('Serveurs ICE', servers.map(server => urlsOf(server).join(', ')).join(' | ') || 'aucun'),
    line('Relais TURN', relays ? `configuré (${relays})` : 'AUCUN — les réseaux restrictifs ne pourront pas s’appeler'),
    line('Candidats', `${total} (host ${host}, srflx ${srflx}, prflx ${prflx}, relay ${relay}; udp ${udp}, tcp ${tcp})`),
    '',
    ...candidates.map(
      ({ type, protocol, address, port }) => `  ${type.padEnd(6)} ${protocol || '?'} ${address || '?'}:${port ?? '?'}`,
    ),
    '',
    line('Navigateur', env.userAgent),
  ].join('\n');
}

const hint = (text: string) => el('p', { className: 'soft', text });
/**
 * A row may be false, which lets a caller write a hint behind a condition.
 */
const block = (title: string, ...rows: (HTMLElement | false)[]) =>
  el('section', { className: 'diag-block' }, el('h3', { text: title }), rows);

/**
 * What a call cannot do without is marked bad when absent; the rest stays neutral. Refused
 * notifications are neutral too, as only "granted" gets a level.
 */
function environmentBlock(env: EnvironmentReport): HTMLElement {
  const must = (label: string, value: boolean) => statusRow(label, yesNo(value), value ? 'ok' : 'bad');
  const may = (label: string, value: boolean) => statusRow(label, yesNo(value));
  return block(
    'Navigateur',
    must('Contexte sécurisé (https)', env.secure),
    must('WebRTC', env.webrtc),
    must('Micro / caméra', env.media),
    may('Partage d’écran', env.display),
    may('Maintien de l’écran allumé', env.wakeLock),
    statusRow('Notifications', env.notifications, env.notifications === 'granted' ? 'ok' : ''),
    may('Choix du haut-parleur', env.setSinkId),
    may('Lecture de QR code', env.barcodeDetector),
  );
}

function serversBlock(servers: RTCIceServer[]): HTMLElement {
  const hasRelay = servers.some(server => urlsOf(server).some(isTurn));
  const rows = servers.map(server => {
    const urls = urlsOf(server);
    // Only the presence of a user name is shown, neither the name nor the credential.
    return statusRow(urls.join(', '), server.username ? 'authentifié' : 'sans identifiants', isTurn(urls[0]) ? 'ok' : '');
  });
  return block(
    'Serveurs ICE',
    ...(rows.length ? rows : [hint('Aucun serveur STUN/TURN configuré : seuls les chemins directs sont tentés.')]),
    statusRow('Relais d’appel (TURN)', hasRelay ? 'configuré' : 'absent', hasRelay ? 'ok' : 'warn'),
    !hasRelay &&
      hint(
        `Sans relais, un appel entre deux réseaux restrictifs (partage de connexion mobile, NAT symétrique) ne peut pas aboutir. « ${RELAY_SETTING} » l’active en quelques minutes.`,
      ),
  );
}

/**
 * Maps a refusal code to its count. A code without a wording of its own is shown as it came.
 */
function refusalsBlock(refusals: ReadonlyMap<string, number>): HTMLElement {
  const label = (code: string) => (code === 'rate_limited' ? 'trop de signaux (limitation de débit)' : code);
  const rows = [...refusals].map(([code, count]) => statusRow(label(code), String(count), 'warn'));
  return block(
    'Refus du serveur depuis l’ouverture',
    ...(rows.length ? rows : [hint('Aucun : le serveur a accepté tous les signaux.')]),
    refusals.has('rate_limited') &&
      hint(
        'La limitation protège le serveur : les signaux excédentaires sont ignorés, ce qui peut empêcher un appel de groupe de s’établir. Réessayez dans une minute.',
      ),
  );
}

function fillRoutes(routes: HTMLElement, candidates: CandidateRecord[], error?: string): void {
  // Goes through the types and not the candidates, which groups the addresses and fixes their
  // order. A type that was not found gives false in place of a row.
  const rows = TYPES.map(type => {
    const found = candidates.filter(candidate => candidate.type === type);
    const places = found.map(({ address, port }) => `${address}:${port}`).join('  ');
    return (
      found.length > 0 &&
      el(
        'div',
        { className: 'diag-route' },
        el('span', { className: `diag-tag is-${type}`, text: type }),
        el('span', { text: places }),
      )
    );
  });
  // The heading counts all candidates, also those whose type has no row. An error can stand beside
  // routes that were found before it.
  setChildren(routes, el('h3', { text: `Routes détectées (${candidates.length})` }), error && hint(`Erreur : ${error}`), rows);
}

/** Opens the dialog that finds out why calls do not connect, and measures at once. */
export function openCallDiagnostics(ui: Ui): void {
  // Read once at opening, like the servers; a repeated measurement only renews the candidates.
  const env = environmentReport();
  const servers = ui.app.serverConfig?.iceServers ?? [];
  // An empty measurement to begin with, so that the copy button has a valid report before the
  // first run ends.
  let report: MeasurementReport = { env, candidates: [], summary: summarizeCandidates([]), servers };
  // Assistive technology announces changes inside a status element, so the verdict is heard when
  // it replaces the waiting text.
  const box = el('div', { role: 'status' });
  const routes = el('section', { className: 'diag-block' });

  // Refills box and routes in place, so it can run again while the dialog stays open. The old
  // routes go before the wait, which can last until the gathering times out.
  const run = async () => {
    box.className = 'diag-verdict is-pending';
    setChildren(box, icon('refresh'), el('span', { text: 'Mesure en cours…' }));
    clear(routes);
    const { candidates, error } = await gatherCandidates(servers);
    // Replaced only once the gathering is over: a copy made during a new run still gets the
    // previous measurement.
    report = { env, candidates, summary: summarizeCandidates(candidates), servers };
    fillRoutes(routes, candidates, error);
    const { level, title, advice } = verdict(report);
    box.className = `diag-verdict is-${level}`;
    const sign = { bad: 'close', warn: 'bell', ok: 'check' }[level];
    setChildren(box, icon(sign), el('div', null, el('strong', { text: title }), el('p', { text: advice })));
  };

  // Reads report at the click and so copies the latest finished measurement.
  const copy = async () => {
    if (await copyText(reportText(report))) toast('Rapport copié', 'success');
    else toast('Copie impossible', 'error');
  };
  openModal({
    title: 'Diagnostic des appels',
    wide: true,
    body: el(
      'div',
      { className: 'diag' },
      box,
      environmentBlock(env),
      serversBlock(servers),
      refusalsBlock(ui.app.net?.refus ?? new Map()),
      routes,
      el('button', { type: 'button', className: 'btn btn--block', text: 'Copier le rapport', on: { click: copy } }),
    ),
    actions: [
      { label: 'Relancer la mesure', keepOpen: true, onClick: () => void run() },
      { label: t('modal.close'), className: 'btn--primary' },
    ],
  });
  // Not awaited: the dialog can be used while the measurement goes on.
  void run();
}

/** Opens what the application did lately; it leaves the device only by the user's own copy. */
export function openLogViewer(ui?: Ui): void {
  // A function, so that drawing and copying both read the log as it is at that moment. Without a
  // ui or its configuration the server version is null.
  const report = () =>
    logReport({ build: globalThis.kelvo?.build ?? null, serverVersion: ui?.app.serverConfig?.version ?? null });
  const view = el('pre', { className: 'log-view', tabIndex: 0 });
  const draw = () => {
    view.textContent = report();
    // The height is right only after the text is set; this scrolls to the end of the log.
    view.scrollTop = view.scrollHeight;
  };
  openModal({
    title: 'Journal de diagnostic',
    wide: true,
    body: el(
      'div',
      null,
      hint(
        'Ce journal reste sur cet appareil et n’est jamais envoyé. Copiez-le pour le transmettre : il contient de quoi comprendre un appel muet.',
      ),
      view,
    ),
    actions: [
      {
        label: 'Copier le rapport',
        className: 'btn--primary',
        keepOpen: true,
        // Takes a fresh report and not the text on screen, so entries added since the last drawing
        // are included.
        onClick: async () => {
          if (await copyText(report())) toast('Rapport copié dans le presse-papiers', 'success');
          else toast('Copie impossible', 'error');
        },
      },
      {
        label: 'Vider',
        keepOpen: true,
        // The view holds a copy of the text, so it has to be drawn again after the log is cleared.
        onClick: () => {
          clearLog();
          draw();
          toast('Journal vidé', 'success');
        },
      },
      { label: t('modal.close') },
    ],
  });
  // Comes after openModal because an element outside the document has no scroll height, and the
  // view would stay at its top.
  draw();
}
