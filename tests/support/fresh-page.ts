import { beforeAll } from 'vitest';

// A page of the test runner serves several test files: each begins with an empty device.
beforeAll(async () => {
  localStorage.clear();
  for (const { name } of await indexedDB.databases()) {
    if (!name) continue;
    await new Promise(resolve => {
      const request = indexedDB.deleteDatabase(name);
      request.onsuccess = request.onerror = request.onblocked = resolve;
    });
  }
});
