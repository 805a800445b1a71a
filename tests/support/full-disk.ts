import Libsql from 'libsql';

/** Loaded into a test's server: on the word of the test its database may not grow, which is a full disk to it. */
const files = new Set<Libsql.Database>();
const { exec } = Libsql.prototype;
Libsql.prototype.exec = function (this: Libsql.Database, statement: string) {
  files.add(this);
  return exec.call(this, statement);
};
process.on('message', (isFull: boolean) => {
  for (const file of files) if (file.open) exec.call(file, `PRAGMA max_page_count = ${isFull ? 1 : 1_000_000_000}`);
});
process.channel?.unref();
