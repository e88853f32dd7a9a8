/*
 * Checks with real files in a temporary folder that checkOwnFiles accepts readable jars and
 * rejects other files with the matching failure code.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { zipOf } from '../../../../../sandbox/zip';
import type { Creation } from './creation-steps';
import { checkOwnFiles } from './own-files';

test('a file of the user that is no jar is told before anything is made', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'own-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Without content nothing is written, so the path does not exist; an empty string still makes an
  // empty file.
  const check = (name: string, content?: string | Buffer) => {
    const filePath = join(folder, name);
    if (content !== undefined) writeFileSync(filePath, content);
    return checkOwnFiles({ config: { customJarFiles: [{ name, filePath }] } } as unknown as Creation);
  };
  await check('mine.jar', await zipOf({ 'plugin.yml': 'name: Mine' }));
  // Java reads it all the same.
  const odd = await zipOf({ 'a/plugin.yml': 'name: Odd' });
  // Both names have eight characters, so the offsets inside the archive stay valid, and latin1
  // maps each byte to one character and back.
  await check('odd.jar', Buffer.from(odd.toString('latin1').replaceAll('a/plugin', '//plugin'), 'latin1'));
  for (const content of ['', 'text']) {
    await expect(check('none.jar', content)).rejects.toMatchObject({ failure: { code: 'jarNotReadable' } });
  }
  await expect(check('gone.jar')).rejects.toMatchObject({ failure: { code: 'ownJarNotThere' } });
});
