import type { ChatId, UserId } from '../transport/protocol.ts';

/** The `call` field of a call-log message, written when a call ends. */
export interface CallLogDetail {
  outcome: 'ended' | 'busy' | 'missed';
  role: 'caller' | 'callee' | null;
  video: boolean;
  group: boolean;
  participants: number | null;
  duration: number;
}

/** What one participant's device sends another's. `callId` names the call on both sides. */
export type CallPayload = { callId: string } & (
  | {
      action: 'invite';
      chatId: ChatId;
      groupId: string | null;
      /** Everyone in the call, the caller included. */
      members: UserId[];
      video: boolean;
      name: string;
      /** The caller can send its offer before anyone answers. */
      preOffre: boolean;
    }
  | { action: 'accept' }
  | { action: 'reject' | 'busy' | 'leave' | 'need-offer' | 'pre-offer-ready' }
  | { action: 'offer'; sdp: string; video: boolean; preOffre?: true }
  /** `offerId` names the connection that made the offer: all devices of a person hear the answer to one of them. */
  | { action: 'answer'; sdp: string; offerId?: string }
  | { action: 'ice'; candidate?: RTCIceCandidateInit; candidates?: RTCIceCandidateInit[] }
  /** `at` is the time on the clock of the page that speaks: on a bad line one word overtakes another. Earlier versions lack it. */
  | { action: 'media'; muted: boolean; cameraOff: boolean; screen: boolean; speaking: false; at?: number }
  | { action: 'perdu'; pour: string }
);

/** What a device tells the account's other devices of a call. */
export interface OwnDeviceNotice {
  action: 'taken' | 'declined' | 'ended';
  callId: string;
  video: boolean;
  chatId: ChatId | null;
}

/** `appareil` is the device that speaks: a person has several. Earlier versions name it only when they answer. */
export type CallSignal = (CallPayload | OwnDeviceNotice) & { from: UserId; appareil?: string; sentAt?: number };
/** The signals of one action. */
export type Signal<Action extends CallSignal['action']> = Extract<CallSignal, { action: Action }>;
