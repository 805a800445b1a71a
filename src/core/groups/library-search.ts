/** Finding documents in a group's library, and what they take: loaded when somebody opens one. */
import { LIB_QUOTA_COMPTE } from '../transport/protocol.ts';
import type { LibraryEntry, LibraryManifest } from './types.ts';

/** A text as it is compared: without accents, capitals and outer blanks. */
export const normaliserTexte = (value: unknown): string =>
  String(value ?? '')
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .trim();

const byName = new Intl.Collator('fr');
const ORDERS: Record<string, (a: LibraryEntry, b: LibraryEntry) => number> = {
  recent: (a, b) => (b.ts || 0) - (a.ts || 0),
  ancien: (a, b) => (a.ts || 0) - (b.ts || 0),
  taille: (a, b) => (b.size || 0) - (a.size || 0),
  nom: (a, b) => byName.compare(a.name, b.name),
};

export function rechercher(
  doc: LibraryManifest,
  { texte = '', matiere = '', type = '', tri = 'recent' }: { texte?: string; matiere?: string; type?: string; tri?: string } = {},
): LibraryEntry[] {
  const [query, wanted, kind] = [normaliserTexte(texte), normaliserTexte(matiere), type.trim()];
  const matches = (entry: LibraryEntry) => {
    if (!entry || (kind && entry.type !== kind)) return false;
    const subject = normaliserTexte(entry.subject);
    if (wanted && subject !== wanted) return false;
    const tags = Array.isArray(entry.tags) ? entry.tags : [];
    return !query || [entry.name, subject, ...tags].some(text => normaliserTexte(text).includes(query));
  };
  return (doc.entries ?? []).filter(matches).sort(Object.hasOwn(ORDERS, tri) ? ORDERS[tri] : ORDERS.recent);
}

/** How much the documents of all members take, beside what the server grants an account. */
export function quotaLocal(
  doc: LibraryManifest,
  quota = LIB_QUOTA_COMPTE,
): { entrees: number; octets: number; quota: number; pourcentage: number } {
  const entries = Array.isArray(doc.entries) ? doc.entries : [];
  const octets = entries.reduce((total, { size }) => total + (Number.isFinite(size) ? size : 0), 0);
  const granted = quota > 0 ? quota : LIB_QUOTA_COMPTE;
  return { entrees: entries.length, octets, quota: granted, pourcentage: Math.min(100, Math.round((octets / granted) * 100)) };
}
