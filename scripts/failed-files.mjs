// Reporter for vitest: writes down which test files have to run once more, for `npm test` in CI. An error that no test caught
// belongs to the file that ran then; null when one belongs to none.
import { writeFileSync } from 'node:fs';

export default class {
  onTestRunEnd(modules, errors) {
    const paths = errors.map(error => error.VITEST_TEST_PATH);
    const files = new Set([...modules.filter(module => !module.ok()).map(module => module.moduleId), ...paths]);
    writeFileSync(process.env.KELVA_FAILED_FILES, JSON.stringify(paths.every(Boolean) ? [...files] : null));
  }
}
