/** The `call` field of a call-log message, written when a call ends. */
export interface CallLogDetail {
  outcome: 'ended' | 'busy' | 'missed';
  role: 'caller' | 'callee' | null;
  video: boolean;
  group: boolean;
  participants: number | null;
  duration: number;
}
