// Opens microphone and camera for the present call and no other.
import type { CallManager } from './call.ts';

/** What was captured came too late: the call that it was for is over, or gave way to another one. Nobody hears of it. */
export class CallOver extends Error {}

export function stopTracks(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** Answers later whether the call, or the placing of one, is still the same, and this side has not hung up. */
export function sameCall(calls: CallManager): () => boolean {
  const { callId, _placing } = calls;
  return () => calls.callId === callId && calls._placing === _placing && (!callId || calls._leftCall !== callId);
}

/**
 * Opens a device for the present call. The person may be asked, and take longer than the call lasts: what opens then is closed at once,
 * and this fails with `CallOver`.
 */
export async function capture(calls: CallManager, constraints: MediaStreamConstraints): Promise<MediaStream> {
  const isCurrent = sameCall(calls);
  try {
    const stream = await navigator.mediaDevices.getUserMedia(constraints);
    if (isCurrent()) return stream;
    stopTracks(stream);
  } catch (error) {
    if (isCurrent()) throw error;
  }
  throw new CallOver();
}
