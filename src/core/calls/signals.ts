import { isText } from '../transport/reading.ts';
import type { CallSignal } from './types.ts';

/** Older signals concern nobody any more; as long is remembered what became of a call elsewhere. */
export const INVITATION_MAX_AGE_MS = 120_000;
/** How long a call rings, on both sides. */
export const RING_SECONDS = 45;
/** Whether the caller offers, and the called device works out its answer, while it still rings. */
export const PRE_OFFRE_ACTIVE = true;
/** Candidates that wait for a participant's link, and that one signal may bring. */
export const CANDIDATES_MAX = 200;

const ID_MAX = 128;
const NAME_MAX = 200;
/** Enough for a call with every codec and dozens of changes to its media. */
const SDP_MAX = 150_000;
const CANDIDATE_MAX = 1000;
const MEMBERS_MAX = 1000;

type Fields = Record<string, unknown>;

const isId = (value: unknown): value is string => isText(value, ID_MAX) && value !== '';
const idOr = <Other>(value: unknown, other: Other) => (isId(value) ? value : other);

function readCandidate(value: unknown): RTCIceCandidateInit | null {
  const { candidate, sdpMid, sdpMLineIndex, usernameFragment } = (value ?? {}) as Fields;
  if (!isText(candidate, CANDIDATE_MAX)) return null;
  return {
    candidate,
    sdpMid: isText(sdpMid, ID_MAX) ? sdpMid : null,
    sdpMLineIndex: Number.isInteger(sdpMLineIndex) ? (sdpMLineIndex as number) : null,
    usernameFragment: isText(usernameFragment, ID_MAX) ? usernameFragment : null,
  };
}

function readCandidates({ candidate, candidates }: Fields): RTCIceCandidateInit[] {
  const given = Array.isArray(candidates) ? candidates.slice(-CANDIDATES_MAX) : [candidate];
  return given.map(readCandidate).filter(one => one !== null);
}

/** The fields of each action, from what a peer sent; null when the signal can't be used. */
const READERS: { [Action in CallSignal['action']]: (detail: Fields) => object | null } = {
  invite: ({ chatId, groupId, members, video, name, preOffre }) => ({
    chatId: idOr(chatId, ''),
    groupId: idOr(groupId, null),
    members: Array.isArray(members) ? members.slice(0, MEMBERS_MAX).filter(isId) : [],
    video: video === true,
    name: isText(name, NAME_MAX) ? name : '',
    preOffre: preOffre === true,
  }),
  accept: () => ({}),
  reject: () => ({}),
  busy: () => ({}),
  leave: () => ({}),
  'need-offer': () => ({}),
  'pre-offer-ready': () => ({}),
  offer: ({ sdp, video, preOffre }) =>
    isText(sdp, SDP_MAX) && sdp ? { sdp, video: video === true, ...(preOffre === true && { preOffre }) } : null,
  answer: ({ sdp, offerId }) => (isText(sdp, SDP_MAX) && sdp ? { sdp, ...(isId(offerId) && { offerId }) } : null),
  ice: detail => {
    const candidates = readCandidates(detail);
    return candidates.length ? { candidates } : null;
  },
  media: ({ muted, cameraOff, screen, at }) => ({
    muted: muted === true,
    cameraOff: cameraOff === true,
    screen: screen === true,
    speaking: false,
    ...(Number.isFinite(at) && { at }),
  }),
  perdu: ({ pour }) => (isId(pour) ? { pour } : null),
  taken: readNotice,
  declined: readNotice,
  ended: readNotice,
};

function readNotice({ video, chatId }: Fields): object {
  return { video: video === true, chatId: idOr(chatId, null) };
}

/**
 * The one guard for what a peer sends: a signal with its own fields only, each as long and as many as an honest device sends, and
 * candidates always as a list. Null for anything else.
 */
export function readSignal(detail: unknown): CallSignal | null {
  const given = (detail ?? {}) as Fields;
  const { action, callId, from, appareil, sentAt } = given;
  if (!isId(callId) || !isId(from) || typeof action !== 'string' || !Object.hasOwn(READERS, action)) return null;
  const fields = READERS[action as CallSignal['action']](given);
  if (!fields) return null;
  const device = isId(appareil) && { appareil };
  return { action, callId, from, ...device, ...fields, ...(Number.isFinite(sentAt) && { sentAt }) } as CallSignal;
}
