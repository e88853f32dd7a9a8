// Runs one built test file and writes its failures beside it, because Vitest itself cannot start under Wine.
import { writeFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { inspect } from 'node:util';

const [file] = process.argv.slice(2);
const config = {
  root: process.cwd(),
  testTimeout: 60_000,
  hookTimeout: 60_000,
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
const { TestRunner } = await import('vitest');
const { startTests } = await import('@vitest/runner');

class Runner extends TestRunner {
  importFile = () => import(pathToFileURL(file).href);
  onBeforeRunSuite() {}
  onAfterRunSuite() {}
  onBeforeTryTask() {}
  onAfterTryTask() {}
  trace = (_name, attributes, run = attributes) => run({ setAttribute() {} });
}

const failures = [];
const collect = (task, above) => {
  const name = above ? `${above} > ${task.name}` : task.name;
  for (const error of task.result?.errors ?? []) {
    failures.push({ name, text: `${name}\n  ${error.stack ?? inspect(error)}\n${error.diff ?? ''}\n` });
  }
  for (const each of task.tasks ?? []) collect(each, task.filepath ? '' : name);
};
for (const each of await startTests([file], new Runner(config))) collect(each, '');
writeFileSync(file.replace(/\.js$/, '.json'), JSON.stringify(failures));
process.exit(0);
