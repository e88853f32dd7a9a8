import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { startProgram } from '#node/processes';

/** xdg-open may run as long as the program that it started, so after this time it counts as successful. */
const FAILS_WITHIN_MS = 3000;

/** The exit codes of xdg-open. */
const REASONS: Readonly<Record<number, string>> = {
  2: 'it does not exist',
  3: 'there is no program for it',
  4: 'the program for it failed',
};

/** Throws only the reason: the address may sign its reader in and must not be logged. */
async function open(target: string): Promise<void> {
  const child = startProgram('xdg-open', [target], { stdio: 'ignore' });
  child.unref();
  const code = await new Promise<number | null>((done, fail) => {
    const timer = setTimeout(() => done(0), FAILS_WITHIN_MS);
    child.once('exit', done);
    child.once('error', fail);
    child.once('close', () => clearTimeout(timer));
  }).catch((error) => (codeOf(error) === 'ENOENT' ? 3 : null));
  if (code !== 0) throw new Error(REASONS[code ?? 4] ?? 'xdg-open failed');
}

export async function openLink(url: string): Promise<void> {
  if (!/^https?:\/\//i.test(url)) throw new Error('Only web addresses are opened in the browser');
  await open(url);
}

export async function openPath(path: string): Promise<void> {
  await access(path);
  await open(resolve(path)).catch((cause) => {
    throw new Error(`${path} could not be opened: ${messageOf(cause)}`, { cause });
  });
}
