/** The end of a WebRTC connection. */

/** So long a connection that is being set up may wait for the next change of its state. */
const CHANGE_AWAITED = 2000;

/**
 * Closes a connection that nobody uses any more. Chromium never frees one that is closed between a change of its state and the event that
 * tells of it, and a page may have 500. While such changes are due the connection only falls silent, and is closed by the next event:
 * at that moment no other one waits.
 */
export function closeConnection(pc: RTCPeerConnection): void {
  const { connectionState, localDescription } = pc;
  if (connectionState === 'closed') return;
  if (connectionState === 'connected' ? isSettled(pc) : !localDescription) {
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

/** Whether a connection that stands has told all: its path breaks, or is sought anew, before the connection itself says so. */
function isSettled(pc: RTCPeerConnection): boolean {
  const { iceGatheringState, iceConnectionState } = pc;
  const { transport } = [pc.sctp, ...pc.getSenders()].find(one => one?.transport) ?? {};
  const hasPath = iceConnectionState === 'connected' || iceConnectionState === 'completed';
  return hasPath && iceGatheringState === 'complete' && transport?.iceTransport?.gatheringState !== 'gathering';
}
