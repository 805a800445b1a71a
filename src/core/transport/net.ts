import type { Envelope, UserId } from './protocol.ts';
import type { LinkSignal } from './rtc.ts';

export interface IceServerEntry {
  urls: string | string[];
  username?: string;
  credential?: string;
}
export interface TermsAcceptance {
  version: string;
  acceptedAt: number;
}
export interface ServerConfig {
  iceServers?: IceServerEntry[];
  turn?: boolean;
  push?: boolean;
  version?: string;
  publicUrl?: string;
  android?: { disponible: boolean; taille: number; version: string };
  legal?: { termsVersion: string; [k: string]: unknown };
  terms?: TermsAcceptance | null;
  registration?: string;
  [k: string]: unknown;
}
export interface ServerProfile {
  id: UserId;
  name?: string;
  avatar?: string | null;
  bio?: string | null;
  handle?: string | null;
  createdAt?: number;
}
/** This device as the server's device list shows it. */
export interface DeviceIdentity {
  id: string;
  nom: string;
  plateforme: 'android' | 'ios' | 'web';
}
export interface ApiError extends Error {
  offline?: true;
  cause?: unknown;
  status?: number;
  data?: any;
  definitive?: true;
}
export type LinkStatus = 'idle' | 'connecting' | 'online' | 'offline';
export type RelayResult = string; // "delivered"|"mailbox"|"sent"|"failed"|"quota_…[:s]"|other server code[":s"]
export interface MailboxAnswer {
  envelopes: Envelope[];
  seq: number;
  count: number;
  pending: number;
}
export interface DataUsage {
  sent: number;
  received: number;
  total: number;
  since: number;
}
export interface PresenceFrame {
  id: UserId;
  online: boolean;
  lastSeen?: number | null;
  initial?: true;
}
export interface ErrorFrame {
  t: 'error';
  code?: string;
  envId?: string;
  retryAfter?: number;
  reason?: string;
  since?: number;
  until?: number;
}
export interface NetEvents {
  status: { status: LinkStatus };
  ready: ServerConfig;
  presence: PresenceFrame;
  signal: { from: UserId; data: LinkSignal };
  'signal-undeliverable': object;
  'call-declined': { callId: string; from: UserId };
  'pair-join': object;
  envelope: { env: Envelope; seq: number | null };
  profile: ServerProfile;
  limited: ErrorFrame;
  suspended: ErrorFrame;
  'auth-required': undefined;
  error: ErrorFrame;
}
