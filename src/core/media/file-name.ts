/** The name of a file, which is its sender's word, as it can be shown and kept. */
import { beginningOf } from '../transport/reading.ts';

/** The longest name that a file has on any system. */
const NAME_MAX = 255;
/** They are not seen, and those of direction turn a name round: a program would end in ".jpg". */
const UNSEEN = /[\p{Cc}\p{Zl}\p{Zp}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/gu;

/** A name as it reads, so that nobody takes one kind of file for another. */
export const withoutUnseen = (name: string): string => name.replace(UNSEEN, '');

/** A file's name as it can be shown and kept, its ending included. */
export function fileNameOf(value: unknown): string {
  const name = typeof value === 'string' ? withoutUnseen(value.slice(0, 64 * NAME_MAX)).trim() : '';
  if (name.length <= NAME_MAX) return name || 'fichier';
  const ending = /\.[^.\s]{1,16}$/.exec(name)?.[0] ?? '';
  return beginningOf(name, NAME_MAX - ending.length) + ending;
}
