import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startLines, storedText, userEntriesFolder } from '#node/desktop-entry';
import { runProgram } from '#node/processes';
import { replaceFile } from '#node/safe-file';
import { application } from '../../../application';

const ENTRY = 'vezorivarive-links.desktop';
const TIMEOUT_MS = 10_000;

const entryFor = (scheme: string, program: string): string =>
  [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${storedText(application.name)}`,
    ...startLines(program, '%u'),
    'NoDisplay=true',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n');

async function xdgMime(...args: string[]): Promise<string> {
  const { code, stdout, stderr } = await runProgram('xdg-mime', args, { timeoutMs: TIMEOUT_MS });
  if (code !== 0) throw new Error(`xdg-mime failed: ${stderr.trim() || `exit code ${code}`}`);
  return stdout.trim();
}

/** Makes the program the handler for links of the scheme. Does nothing if it already is. */
export async function registerUrlScheme(scheme: string, program: string): Promise<void> {
  const folder = userEntriesFolder();
  const path = join(folder, ENTRY);
  const entry = entryFor(scheme, program);
  const type = `x-scheme-handler/${scheme}`;
  const isRegistered = (await readFile(path, 'utf8').catch(() => undefined)) === entry;
  if (isRegistered && (await xdgMime('query', 'default', type)) === ENTRY) return;
  // The entry is written last, because once it exists, the query above succeeds even if the default was not stored.
  await xdgMime('default', ENTRY, type);
  if (isRegistered) return;
  await replaceFile(path, entry);
  // Some desktops need the list that this program updates.
  await runProgram('update-desktop-database', [folder], { timeoutMs: TIMEOUT_MS }).catch(() => {});
}
