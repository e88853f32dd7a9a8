/*
 * Checks which source wins for each setting: the arguments, then the environment, then the
 * default.
 */
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { readConfiguration } from './configuration';

const DEFAULTS = {
  serverDir: '',
  authToken: '',
  port: 0,
  host: '127.0.0.1',
  dataDir: join(homedir(), '.mc_server'),
  javaPath: 'java',
};

// The first of two equal arguments wins, and one without a value falls through to the variable.
// The two spaces after `--dir` yield an empty value, which still counts as given and so beats
// `/server`.
test.each([
  ['', {}, {}],
  ['--dir server --port 25', {}, { serverDir: join(process.cwd(), 'server'), port: 25 }],
  ['--port 1 --port 2', { MC_SERVER_PORT: '3' }, { port: 1 }],
  ['--port', { MC_SERVER_PORT: '3' }, { port: 3 }],
  ['--port=4', {}, {}],
  ['--port x', {}, { port: Number.NaN }],
  ['--dir  --token t', { MC_SERVER_DIR: '/server' }, { authToken: 't' }],
  [
    '',
    {
      MC_SERVER_DIR: '/server',
      MC_SERVER_TOKEN: 'secret',
      MC_SERVER_HOST: '::1',
      MC_SERVER_DATA_DIR: '/data',
      MC_SERVER_JAVA_PATH: '/java',
    },
    { serverDir: resolve('/server'), authToken: 'secret', host: '::1', dataDir: '/data', javaPath: '/java' },
  ],
])('%j with %j', (line, env, expected) => {
  // Splitting an empty text would give one empty argument instead of none.
  const argv = line === '' ? [] : line.split(' ');
  expect(readConfiguration(argv, env)).toEqual({ ...DEFAULTS, ...expected });
});
