// The English half of every table, as a file of its own. Both languages of a text stand in one table; the query makes of it a
// second module, from which the build keeps `en` alone.
const tables = import.meta.glob<Record<string, string>>(
  ['./*.ts', '!./index.ts', '!./first.ts', '!./english.ts', '!./*.test.ts'],
  {
    query: '?en',
    import: 'en',
    eager: true,
  },
);

export const ENGLISH: [key: string, text: string][] = Object.values(tables).flatMap(table => Object.entries(table));
