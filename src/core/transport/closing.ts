/** The end of a WebRTC connection. */

/** So long a connection that is being set up may wait for the next change of its state. */
const CHANGE_AWAITED = 2000;

/**
 * Closes a connection that nobody uses any more. Chromium never frees one that is closed between a change of its state and the event that
 * tells of it, and a page may have 500. While such changes are due the connection only falls silent, and is closed by the next event:
 * at that moment no other one waits.
 */
export function closeConnection(pc: RTCPeerConnection): void {
  const { connectionState, iceGatheringState, localDescription } = pc;
  if (connectionState === 'closed') return;
  if (connectionState === 'connected' ? iceGatheringState === 'complete' : !localDescription) {
    pc.close();
    return;
  }
  pc.onicecandidate = pc.onicecandidateerror = pc.oniceconnectionstatechange = null;
  pc.onnegotiationneeded = pc.ontrack = pc.ondatachannel = null;
  for (const sender of pc.getSenders()) pc.removeTrack(sender);
  const close = () => {
    clearTimeout(limit);
    pc.close();
  };
  const limit = setTimeout(close, CHANGE_AWAITED);
  pc.onicegatheringstatechange = pc.onconnectionstatechange = close;
}
