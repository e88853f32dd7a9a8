import { chmodSync, chownSync, existsSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { copyTree } from './copy';
import { removeFolder } from './journal';
import { putFiles } from './testing/files';

/** Whom the rights of files bind, which is not so for the system's own user. */
const SOMEBODY = 65_534;

it.runIf(process.platform !== 'win32')(
  'a write-protected folder can be copied into one to write in, and deleted',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'vezorivarive-protected-'));
    const isRoot = process.getuid?.() === 0;
    onTestFinished(() => {
      if (isRoot) process.seteuid?.(0);
      rmSync(home, { recursive: true, force: true });
    });
    const disc = join(home, 'disc');
    putFiles(disc, { 'region/r.0.0.mca': '', 'level.dat': '' });
    for (const name of readdirSync(home, { recursive: true, encoding: 'utf8' }).reverse()) {
      const path = join(home, name);
      if (isRoot) chownSync(path, SOMEBODY, SOMEBODY);
      chmodSync(path, statSync(path).isDirectory() ? 0o555 : 0o444);
    }
    if (isRoot) {
      chownSync(home, SOMEBODY, SOMEBODY);
      process.seteuid?.(SOMEBODY);
    }

    const copy = join(home, 'copy');
    await copyTree(disc, copy, { isWritable: true });
    const rights = ['', 'region', 'region/r.0.0.mca', 'level.dat'].map((name) =>
      (statSync(join(copy, name)).mode & 0o777).toString(8),
    );
    expect(rights).toEqual(['755', '755', '644', '644']);
    await removeFolder(disc);
    expect(existsSync(disc)).toBe(false);
  },
);
