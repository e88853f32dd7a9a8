// Runs one built test file without the tests named in LEFT_OUT, and writes the failures beside the file. Vitest itself
// cannot start under Wine.
import { writeFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { pathToFileURL } from 'node:url';
import { inspect } from 'node:util';

/**
 * Runs the file with Vitest's runner inside this process, with configuration and worker state made
 * by hand. That state must be set before `vitest` is imported, hence the dynamic imports. Failures
 * are written as a list of texts to the file's name plus ".json", and an empty list means success.
 * The exit code is 0 in both cases, so a caller has to read the list.
 */
const [file] = process.argv.slice(2);
const leftOut = new Set(JSON.parse(process.env.LEFT_OUT));
const config = {
  root: process.cwd(),
  testTimeout: 120_000,
  hookTimeout: 120_000,
  allowOnly: true,
  sequence: { hooks: 'stack', setupFiles: 'parallel' },
  expect: {},
  experimental: { importDurations: {} },
  snapshotOptions: {},
  retry: 0,
  maxConcurrency: 1,
  setupFiles: [],
  tags: [],
  testNamePattern: process.env.TEST_NAME && new RegExp(process.env.TEST_NAME),
};
globalThis.__vitest_worker__ = {
  config,
  ctx: {},
  metaEnv: process.env,
  environment: { name: 'node' },
  onCleanup() {},
  evaluatedModules: { getModuleById() {}, idToModuleMap: new Map() },
  resolvingModules: new Set(),
};
const { TestRunner, vi } = await import('vitest');
const { startTests } = await import('@vitest/runner');

/** Vitest cannot load built modules anew, so each call gives them new addresses. */
let resets = 0;
vi.resetModules = () => {
  resets += 1;
  return vi;
};
registerHooks({
  // After the second reset, a.js resolves to a.js?2, which Node loads as a new module. Before the
  // first reset, addresses stay as they are.
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    const isBuilt = found.url.includes('/dist/windows-tests/');
    return isBuilt && resets > 0 ? { ...found, url: `${found.url}?${resets}` } : found;
  },
});

/**
 * Gives "outer > inner > test", the form in which LEFT_OUT must name a test.
 */
const nameOf = ({ name, suite }) => (suite ? `${nameOf(suite)} > ${name}` : name);

class Runner extends TestRunner {
  importFile = () => import(pathToFileURL(file).href);
  onBeforeRunSuite() {}
  onAfterRunSuite() {}
  onBeforeRunTask(test) {
    // `delete` is true only for a listed name, so the names that remain at the end belong to no
    // test and are reported.
    if (leftOut.delete(nameOf(test))) test.mode = 'skip';
  }
  onBeforeTryTask() {}
  onAfterTryTask() {}
  /**
   * Works with and without attributes: when only two arguments are given, the second is the
   * function to run.
   */
  trace = (_name, attributes, run = attributes) => run({ setAttribute() {} });
}

const failures = [];
const collect = (task) => {
  const name = nameOf(task);
  for (const error of task.result?.errors ?? []) {
    failures.push(`${name}\n  ${error.stack ?? inspect(error)}\n${error.diff ?? ''}\n`);
  }
  for (const each of task.tasks ?? []) collect(each);
};
for (const each of await startTests([file], new Runner(config))) collect(each);
for (const name of leftOut) failures.push(`There is no test "${name}" to leave out.\n`);
writeFileSync(`${file}.json`, JSON.stringify(failures));
// Ends the process even if a test has left timers or connections open.
process.exit(0);
