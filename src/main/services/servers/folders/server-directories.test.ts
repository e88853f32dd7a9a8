/*
 * Checks the verdicts on server folders against a simulated machine, whose temporary, home and
 * installation folders are set before the first verdict. On Linux it then rewrites user-dirs.dirs
 * between verdicts, so each verdict must follow the file's current content and not an earlier
 * reading.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { stubHome, stubTemporaryFolder } from '#node/testing/machine';
import { application } from '../../../application';
import { evaluateForbiddenServerDirectory } from '.';

const settings = mkdtempSync(join(tmpdir(), 'user-dirs-'));
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(settings, { recursive: true, force: true });
});

it('reports why a folder is not allowed for servers', () => {
  const label = (...path: readonly string[]) => {
    const verdict = evaluateForbiddenServerDirectory(join(...path));
    // An allowed folder gives false instead of a label, so one helper serves both kinds of
    // expectation.
    return verdict.forbidden && verdict.label;
  };
  // The real folders may contain each other, or have a path with spaces.
  stubTemporaryFolder('/temporary');
  stubHome('/home/mara');
  application.resourcesDir = '/opt/VezorIvarive/resources';
  expect(label('/temporary', 'servers')).toBe('Temp folder');
  expect(label('/opt/VezorIvarive/servers')).toBe('Application installation folder');
  expect(label(homedir(), 'Documents')).toBe('Documents folder');
  expect(label(homedir(), 'VezorIvarive')).toBe(false);
  if (process.platform !== 'linux') return;

  // From here on, the documents folder comes from the desktop's settings file, which is read from
  // XDG_CONFIG_HOME.
  vi.stubEnv('XDG_CONFIG_HOME', settings);
  const documentsAre = (folder: string) =>
    writeFileSync(
      join(settings, 'user-dirs.dirs'),
      `# written by the desktop\nXDG_DOCUMENTS_DIR="${folder}"\n`,
    );
  documentsAre('$HOME/Dokumente');
  expect(label(homedir(), 'Dokumente', 'servers')).toBe('Documents folder');
  // Once the settings name another folder, the usual English name is no longer special.
  expect(label(homedir(), 'Documents')).toBe(false);
  // An entry that names the home folder itself must not forbid everything below it.
  documentsAre('$HOME/');
  expect(label(homedir(), 'servers')).toBe(false);
});
