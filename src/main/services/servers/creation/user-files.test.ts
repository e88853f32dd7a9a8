/*
 * Runs `checkUserFiles` on small files in a temporary folder to see which jars it accepts and
 * which failure it gives for the others.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { zipOf } from '../../../../../sandbox/zip';
import type { Creation } from './creation-steps';
import { checkUserFiles } from './user-files';

test('reports an invalid jar of the user before creating anything', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'own-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const check = (name: string, content?: string | Buffer) => {
    const filePath = join(folder, name);
    if (content !== undefined) writeFileSync(filePath, content);
    // The cast is enough because `checkUserFiles` reads nothing but `config`.
    return checkUserFiles({ config: { customJarFiles: [{ name, filePath }] } } as unknown as Creation);
  };
  await check('mine.jar', await zipOf({ 'plugin.yml': 'name: Mine' }));
  // Java can still read this jar.
  const odd = await zipOf({ 'a/plugin.yml': 'name: Odd' });
  // Both names have eight characters, so the sizes and offsets in the archive stay right. Latin-1
  // turns each byte into one character and back without loss.
  await check('odd.jar', Buffer.from(odd.toString('latin1').replaceAll('a/plugin', '//plugin'), 'latin1'));
  for (const content of ['', 'text']) {
    await expect(check('none.jar', content)).rejects.toMatchObject({ failure: { code: 'jarNotReadable' } });
  }
  await expect(check('mine.zip', 'text')).rejects.toMatchObject({ failure: { code: 'notAJar' } });
  // Without content, `check` writes no file.
  await expect(check('gone.jar')).rejects.toMatchObject({ failure: { code: 'ownJarNotThere' } });
});
