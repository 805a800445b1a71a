import { t } from '../../i18n/index.ts';
import { SOON, toast } from '../kit/dom.ts';

/** The refusals that have a sentence of their own. */
const REFUSALS = new Set([
  'droit_insuffisant',
  'createur_attendu',
  'cle_membre_inconnue',
  'dernier_admin',
  'proprietaire_immuable',
  'proprietaire_ne_peut_quitter',
  'groupe_non_migre',
  'groupe_non_confirme',
  'membre_inconnu',
  'role_inconnu',
]);

const LONG = 6000;

/** Why a group was not changed. */
export function messageErreur(err: unknown): string {
  const { code = '', message, names } = (err ?? {}) as { code?: string; message?: string; names?: string[] };
  const text = REFUSALS.has(code) ? t(`group.err.${code}`) : message || t('group.err.inconnue');
  return names?.length ? `${text} ${t('group.err.missing', { names: names.join(', ') })}` : text;
}

/** Changes a group and says what came of it; true when it is done. */
export async function changeGroup(run: () => Promise<unknown>, done?: string): Promise<boolean> {
  try {
    await run();
  } catch (error) {
    toast(messageErreur(error), 'error', LONG);
    return false;
  }
  if (done) toast(done, 'success');
  return true;
}

/** Says that a change goes on when it takes longer: for those whose control is not in sight any more. */
export async function tellWaiting<R>(run: () => Promise<R>): Promise<R> {
  const timer = setTimeout(() => toast(t('group.changing')), SOON);
  return run().finally(() => clearTimeout(timer));
}

/** An answer to a request that no longer exists has changed nothing. */
export async function settled(answer: Promise<boolean>): Promise<void> {
  if (!(await answer)) throw new Error(t('group.err.inconnue'));
}
