/** When an installed application may move to a newer version. */

/** Asks the new background worker, which waits, to take over; the worker knows the same text. */
export const MESSAGE_ACTIVATION = 'kelvo-skip-waiting';

/** Whether a version that waits may take over. A page that no worker controls yet has to come to it as well. */
export const doitActiverMiseAJour = ({ attente = false, enAppel = false } = {}): boolean => attente && !enAppel;

/** Whether the Android package comes from an application store, which alone renews it then. */
export const canalSansMiseAJour = (canal: unknown): boolean =>
  String(canal ?? '')
    .trim()
    .toLowerCase() === 'magasin';
