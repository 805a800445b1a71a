// The call screen: its frame, its words and its buttons.
import { logError } from '../../core/native/log.ts';
import { surCapsule } from '../../core/native/native-calls.ts';
import { t } from '../../i18n/index.ts';
import { avatar, clear, coverPage, el, icon, openActionSheet, type SheetItem, setChildren, toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { listDevices, speakerSelectionSupported } from './devices.ts';
import type { CallButtonOptions, CallNodes, DeviceKind } from './types.ts';

/** How long bars stay that hide by themselves. */
const BARS_SHOWN = 4000;
/**
 * Shared by isNarrow and watchWidth, so both change over at the same width; 820 pixels still
 * counts as narrow.
 */
const NARROW = '(max-width: 820px)';

export const isNarrow = (): boolean => matchMedia(NARROW).matches;

/** It rings here, and nobody has answered yet. */
const isRinging = ({ state, _accepting }: CallManager) => state === 'ringing' && !_accepting;

/** It is in front of everything else: neither over nor folded away to write. */
export const isInFront = ({ active, reduit }: CallManager): boolean => active && !reduit;

/** Of two: as long as sound comes, the time beside the name says enough. */
const isPair = ({ peers }: CallManager) => peers.size === 1;

/**
 * Brings the whole screen in line with the state and may be called after any change. The frame is
 * built once and then updated in place, while the ring and the buttons compare what they show with
 * what they should show, so that repeated calls do not disturb them.
 */
export function _render(calls: CallManager): void {
  const { root, state } = calls;
  if (state !== 'ringing' && state !== 'inviting') calls._stopRingtone();
  calls._majNotificationAppel();
  // Done once for each frame, at the first drawing of a connected call. Hiding the bars at every
  // redraw would take them away again from someone who has just brought them up.
  if (state === 'connected' && !calls._commandesAmorcees) {
    calls._commandesAmorcees = true;
    if (calls._commandesEscamotables) root.classList.add('controls-hidden');
  }
  root.classList.toggle('hidden', !calls.active);
  document.body.classList.toggle('in-call', calls.active);
  // The page behind must become usable again when the call is over, so _followCover runs before
  // this early return too.
  if (!calls.active) {
    clear(root);
    calls._followCover();
    return;
  }

  if (!calls._scaffold) calls._buildScaffold();
  const nodes = calls.nodes!;
  nodes.titleName.textContent = titleOf(calls) || 'Appel';
  nodes.status.textContent = calls._statusText();
  // With one peer the running time is enough; with two or more the line stays, because it also
  // tells the number of participants.
  nodes.status.classList.toggle('hidden', state === 'connected' && isPair(calls));
  nodes.duration.classList.toggle('hidden', state !== 'connected');
  if (state !== 'connected') nodes.duration.textContent = '';

  const hasMicrophone = !!calls.localStream?.getAudioTracks().length;
  nodes.micLevel.classList.toggle('hidden', !hasMicrophone || state === 'ringing');
  nodes.micLevel.classList.toggle('is-off', calls.muted);
  // A muted microphone is silent on purpose and a missing one has nothing to deliver, so only one
  // that is open and unmuted leads to the warning.
  const isUnheard = calls.micSilent && hasMicrophone && !calls.muted;
  // Changed only when the warning comes or goes: it has the role status, and screen readers may
  // announce its content anew whenever it is replaced.
  if (isUnheard !== !nodes.warning.classList.contains('hidden')) {
    nodes.warning.classList.toggle('hidden', !isUnheard);
    setChildren(nodes.warning, isUnheard && [icon('mic-off'), 'Micro muet — vérifiez les réglages']);
  }
  calls._renderActions();
  calls._renderTiles();
  calls._renderRing();
  calls._followCover();
}

/**
 * _releaseFocus is both the way back and the memory of the present condition: a function while the
 * call covers the page, null otherwise. Comparing it first keeps repeated renders from covering
 * the page twice or releasing it twice.
 */
export function _followCover(calls: CallManager): void {
  const covers = isInFront(calls);
  if (covers === (calls._releaseFocus !== null)) return;
  calls._releaseFocus?.();
  calls._releaseFocus = covers ? coverPage(calls.root) : null;
  calls.ui._syncActiveChat(); // what a friend writes behind the call screen is not read yet
}

/** Whoever wants to write and has no conversation before him comes to that of the call. */
function foldToWrite(calls: CallManager): void {
  calls._basculerReduction();
  // A conversation that is already open stays, even if it is not the one of the call.
  if (calls.chatId && !calls.app.activeChatId) void calls.ui.openChat(calls.chatId);
}

/** The group, else the person at the other end. */
function titleOf({ app, chatId, peerId, peers }: CallManager): string | null | undefined {
  const chat = app.chats.get(chatId!);
  if (chat?.type === 'group') return chat.name;
  // The person called comes first, then the first connected peer, then the partner of the chat.
  // Without a name in contacts or chat, the bare id is shown.
  const id = peerId ?? peers.keys().next().value ?? chat?.peerId;
  return app.contacts.get(id!)?.name || chat?.name || id;
}

/**
 * Builds the frame of a call, keeps the nodes that later renders write into, and puts the view
 * state back to its beginning. Parts that depend on the course of the call start hidden, and the
 * render functions bring them out.
 */
export function _buildScaffold(calls: CallManager): void {
  const { root } = calls;
  const titleName = el('span', { className: 'call-title__name', text: 'Appel' });
  const duration = el('span', { className: 'call-duration hidden', role: 'timer' });
  const title = el('div', { className: 'call-title' }, titleName, duration);
  const status = el('div', { className: 'call-status', role: 'status' });
  const quality = el('button', {
    type: 'button',
    className: 'call-quality hidden',
    title: t('call.quality'),
    'aria-label': t('call.quality'),
    'aria-haspopup': 'dialog',
    on: { click: () => calls._openQualityDetails() },
  });
  const micLevelBar = el('span', { className: 'call-mic__bar' });
  const micLevel = el(
    'div',
    { className: 'call-mic hidden', title: 'Niveau du micro' },
    icon('mic'),
    el('span', { className: 'call-mic__scale' }, micLevelBar),
  );
  const warning = el('div', {
    className: 'call-warning hidden',
    role: 'status',
    title:
      'Votre micro ne capte aucun son. Vérifiez qu’il n’est pas coupé par le système (Paramètres → Confidentialité → Microphone) ou utilisé par une autre application.',
  });
  const unlock = el(
    'button',
    { type: 'button', className: 'call-unlock hidden', on: { click: () => calls._unlockAudio() } },
    icon('speaker'),
    'Appuyez ici pour activer le son',
  );
  const ring = el('div', { className: 'call-ring hidden' });
  const grid = el('div', { className: 'call-grid' });
  const audioNote = el('div', { className: 'call-note hidden' }, icon('lock'), t('chat.secure'));
  const actions = el('div', { className: 'call-actions', role: 'toolbar', 'aria-label': t('call.options') });
  const write = el(
    'button',
    {
      type: 'button',
      className: 'call-ecrire',
      title: t('call.writeDuringCall'),
      on: { click: () => foldToWrite(calls) },
    },
    icon('chat'),
    t('call.write'),
  );
  const head = el('div', { className: 'call-head' }, title, status, quality, micLevel, warning);
  // This order is also the one in which the keyboard and screen readers go through the parts.
  setChildren(root, head, unlock, ring, grid, audioNote, actions, write);
  const nodes: CallNodes = {
    grid,
    title,
    titleName,
    duration,
    status,
    quality,
    micLevel,
    micLevelBar,
    warning,
    unlock,
    actions,
    ring,
    audioNote,
    micButton: null,
  };
  calls.nodes = nodes;
  calls._scaffold = true;
  calls._grilleComplete = false;
  watchWidth(calls);

  // Without this reset, a screen folded away or bars hidden during the last call would carry over
  // into the next one.
  calls._commandesAmorcees = false;
  calls.reduit = false;
  calls._etatNotification = null;
  calls._videoEchangee = false;
  calls._pipCoin = { haut: false, gauche: false };
  root.classList.remove('call-root--reduit', 'controls-hidden');
  calls._wireCallGestures();
  void followCapsule(calls);
}

/** Bars that a wide window has hidden come back in a narrow one, which has no way to show them. */
function watchWidth(calls: CallManager): void {
  // The listener is added once and outlives the call, so later frames use it again and it has to
  // check for itself whether a call is on the screen.
  if (calls._mqlEtroit) return;
  calls._mqlEtroit = matchMedia(NARROW);
  calls._mqlEtroit.addEventListener('change', ({ matches }) => {
    if (!calls.active || !calls.nodes) return;
    if (matches) calls.root.classList.remove('controls-hidden');
    calls._renderActions();
    calls._renderTiles();
  });
}

/**
 * Subscribes to the capsule for the current call. The shell may answer only after that call has
 * ended or another has begun; such a late subscription is removed at once, since nobody would hold
 * it to remove it later.
 */
async function followCapsule(calls: CallManager): Promise<void> {
  if (calls._abonnementCapsule) return;
  const { callId } = calls;
  const subscription = await surCapsule(actif => calls._basculerCapsule(actif)).catch(() => null); // the call goes on without it
  if (calls.callId === callId && calls.active) calls._abonnementCapsule = subscription;
  else subscription?.remove();
}

/**
 * The count includes the person at this device: no peers give no suffix, two peers give “ · 3
 * participants”. A call that has been accepted but is still in the state ringing already reads as
 * connecting.
 */
export function _statusText({ state, peers, video, _accepting }: CallManager): string {
  const count = peers.size + 1;
  const suffix = count === 1 ? '' : ` · ${count} participants`;
  if (state === 'ringing' && !_accepting) return t(video ? 'call.incomingVideo' : 'call.incoming') + suffix;
  if (state === 'ringing' || state === 'connecting') return t('call.connecting') + suffix;
  if (state === 'inviting') return t('call.calling') + suffix;
  return state === 'connected' ? t('call.connected') + suffix : '';
}

/**
 * Shows whom one is calling or who is calling, and nothing in other states. Accepting empties the
 * ring even while the state is still ringing, because isRinging also looks at _accepting.
 */
export function _renderRing(calls: CallManager): void {
  const { app, root, state, video } = calls;
  const isIncoming = isRinging(calls);
  const isOutgoing = state === 'inviting';
  const { ring } = calls.nodes!;
  ring.classList.toggle('hidden', !isIncoming && !isOutgoing);
  root.classList.toggle('is-ringing', isIncoming);
  root.classList.toggle('is-inviting', isOutgoing);
  root.classList.toggle('is-inviting-audio', isOutgoing && !video);
  root.classList.toggle('is-inviting-video', isOutgoing && video);
  if (isOutgoing) {
    const target = calls._cibleSortante();
    drawRing(ring, target, [
      t(video ? 'call.callingOutgoingVideo' : 'call.callingOutgoing'),
      el('span', { className: 'call-dots', 'aria-hidden': 'true' }, el('i'), el('i'), el('i')),
    ]);
  } else if (isIncoming) {
    // A caller who is not among the contacts is shown by his id.
    const caller = app.contacts.get(calls.invitedBy!) ?? { id: calls.invitedBy!, name: calls.invitedBy! };
    drawRing(ring, caller, [t(video ? 'call.incomingVideo' : 'call.incomingAudio')], () =>
      el(
        'button',
        { type: 'button', className: 'call-ring__reply', on: { click: () => calls._openQuickReplies() } },
        icon('chat'),
        t('call.quickReply'),
      ),
    );
  } else clear(ring);
}

interface Party {
  id: string;
  name?: string;
  avatar?: string | null;
}

/** Drawn anew only when it says something else: a redraw would begin its pulse again and take the focus from the button. */
function drawRing(ring: HTMLElement, party: Party, state: (string | Node)[], reply?: () => HTMLElement): void {
  const name = party.name || party.id;
  // Covers what can differ between two drawings: the person and the first line of the state. The
  // dots and the reply button are left out, as they go with that line.
  const key = [party.id, name, party.avatar, state[0]].join('\n');
  // A ring that has been emptied can still carry its old key, so the key alone does not prove that
  // anything is drawn.
  if (ring.dataset.shown === key && ring.firstChild) return;
  ring.dataset.shown = key;
  setChildren(
    ring,
    avatar(party, 'avatar--call'),
    el('div', { className: 'call-ring__name', text: name, dir: 'auto' }),
    el('div', { className: 'call-ring__state' }, state),
    reply?.(),
  );
}

/**
 * Gives an id and a name in every case, so that the ring can be drawn. A group stands for itself;
 * otherwise it is the partner of the chat, or the first member who is not oneself. If nobody is
 * found, 'appel' and 'Appel' fill the places.
 */
export function _cibleSortante({ app, chatId, members }: CallManager): { id: string; name: string; avatar: string | null } {
  const chat = app.chats.get(chatId!);
  if (chat?.type === 'group') return { id: chat.groupId || chat.id, name: chat.name, avatar: chat.avatar ?? null };
  const peerId = chat?.peerId ?? members.find(id => id !== app.me?.id);
  const contact = app.contacts.get(peerId!);
  return {
    id: contact?.id ?? peerId ?? 'appel',
    name: contact?.name || chat?.name || peerId || 'Appel',
    avatar: contact?.avatar ?? chat?.avatar ?? null,
  };
}

export function _openQuickReplies(calls: CallManager): void {
  // The button may be pressed just as the call is answered or ends. The choice itself is checked
  // again in _repondreParMessage, since the sheet can stay open longer than the ringing lasts.
  if (!isRinging(calls)) return;
  const reply = (text: string): SheetItem => ({
    icon: 'send',
    label: text,
    hint: t('call.quickReplyHint'),
    onSelect: () => calls._repondreParMessage(text),
  });
  openActionSheet({
    title: t('call.quickReply'),
    inFront: true,
    items: [t('call.quickReply1'), t('call.quickReply2'), t('call.quickReply3')].map(reply),
  });
}

/**
 * Sends the text first and declines afterwards. A message that cannot be sent brings a warning but
 * does not keep the call ringing, and without a chat the call is declined with nothing sent.
 */
export async function _repondreParMessage(calls: CallManager, text: string): Promise<void> {
  const { app, callId, chatId } = calls;
  if (!isRinging(calls)) return;
  try {
    if (chatId) await app.sendText(chatId, text);
  } catch (error) {
    logError('réponse rapide : envoi impossible', (error as Error).message);
    toast(t('call.quickReplyFailed'), 'warning');
  }
  // Sending takes time: a call answered meanwhile, or another one that has begun to ring, must not
  // be declined by this reply.
  if (calls.callId === callId && isRinging(calls)) await calls.reject();
}

/**
 * Makes the buttons anew each time but puts them on the screen only when their markup differs, so
 * that a button someone is about to press or has focused is not replaced without need.
 */
export function _renderActions(calls: CallManager): void {
  const { actions, unlock } = calls.nodes ?? {};
  if (!actions || !unlock) return;
  unlock.classList.toggle('hidden', !calls.audioBlocked);
  const buttons = isRinging(calls) ? ringButtons(calls) : callButtons(calls);
  // Click handlers do not show in the markup. Keeping the old buttons is still right, because
  // their handlers read the state from calls at the moment of the click.
  const key = buttons.map(one => one.outerHTML).join('');
  if (actions.dataset.shown === key && actions.firstChild) return;
  actions.dataset.shown = key;
  // Replacing the buttons loses the focus. The index only tells whether it was in this bar, -1
  // meaning elsewhere; the label then finds the same button again even if its place has changed.
  // If no new button has that label, none is focused.
  const focused = [...actions.children].indexOf(document.activeElement!);
  const name = document.activeElement?.ariaLabel;
  setChildren(actions, buttons);
  if (focused >= 0) buttons.find(one => one.ariaLabel === name)?.focus();
  // Null while it rings, as neither of the two buttons shown then is the microphone.
  calls.nodes!.micButton = buttons.find(one => one.classList.contains('call-btn--mic')) ?? null;
}

/** A large button with its name below. */
function named(button: HTMLButtonElement, look: string): HTMLButtonElement {
  button.classList.add('call-btn--named', look);
  button.append(el('span', { className: 'call-btn__label', text: button.title }));
  return button;
}

function ringButtons(calls: CallManager): HTMLButtonElement[] {
  const decline = calls._callButton({ icon: 'hangup', title: t('call.reject'), onClick: () => calls.reject() });
  const answer = calls._callButton({
    icon: calls.video ? 'video' : 'phone',
    title: t('call.accept'),
    onClick: () => calls.accept(),
  });
  return [named(decline, 'is-red'), named(answer, 'is-green')];
}

function callButtons(calls: CallManager): HTMLButtonElement[] {
  const { muted, video, screenSharing, speakerOn } = calls;
  // Without video the camera button looks switched off, whatever cameraOff says.
  const hasNoCamera = calls.cameraOff || !video;
  const mic = calls._callButton({
    icon: muted ? 'mic-off' : 'mic',
    title: t('call.mute'),
    off: muted,
    onClick: () => calls.toggleMute(),
  });
  // _renderActions finds the button by this class to keep it in nodes.micButton.
  mic.classList.add('call-btn--mic');
  const camera = calls._callButton({
    icon: hasNoCamera ? 'video-off' : 'video',
    title: t('call.camera'),
    off: hasNoCamera,
    onClick: () => calls.toggleCamera(),
  });
  const share = calls._callButton({
    icon: 'screen',
    title: t('call.shareScreen'),
    active: screenSharing,
    onClick: () => calls.toggleScreenShare(),
  });
  const speaker = calls._callButton({
    icon: 'speaker',
    title: t('call.speakers'),
    active: speakerOn,
    onClick: () => calls._toggleSpeaker(),
  });
  const write = calls._callButton({
    icon: 'chat',
    title: t('call.writeDuringCall'),
    onClick: () => foldToWrite(calls),
  });
  const options = calls._callButton({
    icon: 'settings',
    title: t('call.options'),
    onClick: () => calls._openCallOptions(),
  });
  const more = calls._callButton({ icon: 'more', title: t('call.plus'), onClick: () => calls._openCallPlus() });
  const isInviting = calls.state === 'inviting';
  const hangup = calls._callButton({
    icon: 'hangup',
    title: t(isInviting ? 'call.cancel' : 'call.hangup'),
    onClick: () => calls.hangup(),
  });
  hangup.classList.add('is-red');
  // Before anyone has answered, the button also carries its word, since it then cancels the
  // attempt rather than leaving a conversation.
  if (isInviting) {
    hangup.classList.add('call-btn--pill');
    hangup.append(t('call.cancel'));
  }
  // A narrow screen has room for five. Sharing and options move into the sheet behind “more”, and
  // writing remains possible through the separate button that _buildScaffold puts below the bar.
  return calls._ecranEtroit ? [mic, camera, speaker, more, hangup] : [mic, camera, share, speaker, write, options, hangup];
}

/**
 * With active left at null the button is a plain one without a pressed state. True or false makes
 * it a switch, and false must still be passed on as 'false' so that it is announced as not
 * pressed.
 */
export function _callButton(_calls: CallManager, options: CallButtonOptions): HTMLButtonElement {
  const { icon: name, title, onClick, off = false, active = null } = options;
  return el(
    'button',
    {
      type: 'button',
      className: ['call-btn', off && 'is-off', active && 'is-active'].filter(Boolean).join(' '),
      title,
      'aria-label': title,
      'aria-pressed': active === null ? null : String(active),
      on: { click: onClick },
    },
    icon(name),
  );
}

/**
 * Shows which devices are in use and leads to their menus. If they cannot be listed, the sheet
 * opens all the same with the general name for the default device.
 */
export async function _openCallOptions(calls: CallManager): Promise<void> {
  const { callId } = calls;
  const lists = await listDevices().catch(() => null);
  // While the devices were being listed the call may have ended, changed or been folded away, and
  // the sheet would then open over something else.
  if (calls.callId !== callId || !isInFront(calls)) return;
  const inUse = (devices: { deviceId: string; label: string }[] = [], chosen: string) => {
    // With nothing chosen, the entry called 'default' gives the name, else the first in the list.
    // A chosen device that has been unplugged is not found, and browsers leave labels empty until
    // access is granted; both end in the general name.
    const byDefault = devices.find(({ deviceId }) => deviceId === 'default') ?? devices[0];
    const device = chosen ? devices.find(({ deviceId }) => deviceId === chosen) : byDefault;
    return device?.label || t('call.deviceDefault');
  };
  const row = (kind: DeviceKind, iconName: string, label: string, hint: string): SheetItem => ({
    icon: iconName,
    label,
    hint,
    onSelect: () => calls._openDeviceMenu(kind),
  });
  const microphone = calls.muted ? t('call.micMuted') : inUse(lists?.audioInputs, calls.micDeviceId);
  const camera = calls.cameraOff ? t('call.camOff') : inUse(lists?.videoInputs, calls.cameraDeviceId);
  // Where the browser cannot choose an output, the third entry is false instead of a row.
  openActionSheet({
    title: t('call.options'),
    inFront: true,
    items: [
      row('audioinput', 'mic', t('call.microphone'), microphone),
      row('videoinput', 'video', t('call.camera'), camera),
      speakerSelectionSupported() &&
        row('audiooutput', 'speaker', t('call.speakers'), inUse(lists?.audioOutputs, calls.outputDeviceId)),
    ],
  });
}

/**
 * The way to sharing and options on a narrow screen, where callButtons leaves both out of the bar.
 */
export function _openCallPlus(calls: CallManager): void {
  openActionSheet({
    title: t('call.plus'),
    inFront: true,
    items: [
      {
        icon: 'screen',
        label: t('call.shareScreen'),
        hint: t(calls.screenSharing ? 'call.shareScreenActive' : 'call.shareScreenHint'),
        onSelect: () => calls.toggleScreenShare(),
      },
      { icon: 'settings', label: t('call.devices'), hint: t('call.devicesHint'), onSelect: () => calls._openCallOptions() },
    ],
  });
}

/**
 * True hides the bars, false shows them, and null turns round whatever is the case. Showing them
 * starts the 4 seconds anew, and hiding them cancels the wait.
 */
export function _toggleCallControls(calls: CallManager, forcer: boolean | null): void {
  const { classList } = calls.root;
  if (!calls._commandesEscamotables) {
    // Where the bars may not be hidden, they come back whatever was asked for; otherwise a class
    // set earlier could keep them away.
    classList.remove('controls-hidden');
    return;
  }
  const isHidden = forcer ?? !classList.contains('controls-hidden');
  classList.toggle('controls-hidden', isHidden);
  // An older timer would hide bars that have only just been brought up again.
  clearTimeout(calls._controlsTimer!);
  if (isHidden) return;
  calls._controlsTimer = setTimeout(() => {
    // Whoever is at the bars with the keyboard would lose them from under his hands
    if (calls.nodes?.actions.contains(document.activeElement) && document.activeElement?.matches(':focus-visible')) {
      // Goes back through _toggleCallControls with false, which begins another 4 seconds; this
      // repeats for as long as the keyboard focus stays in the bar. In the states ringing and
      // inviting, the bars simply remain.
      calls._montrerCommandes();
    } else if (calls.state === 'connected' || calls.state === 'connecting') classList.add('controls-hidden');
  }, BARS_SHOWN);
}

/**
 * Safe to call repeatedly while someone is active: each call only puts off the hiding, and bars
 * that cannot be hidden are left alone.
 */
export function _montrerCommandes(calls: CallManager): void {
  if (calls._commandesEscamotables) calls._toggleCallControls(false);
}
