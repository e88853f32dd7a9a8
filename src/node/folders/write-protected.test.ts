/*
 * Checks copying, deleting and exchanging against real permissions, which need an ordinary user.
 * When started by root, the first test lowers its own effective user for a while. The second one
 * needs root, because it leaves files with different owners and runs the exchange in a separate
 * process as the ordinary user.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, chownSync, existsSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, it, onTestFinished } from 'vitest';
import { copyTree } from './copy';
import { removeFolder } from './journal';
import { putFiles } from './testing/files';

/** An ordinary user, because permissions do not apply to root. */
const SOMEBODY = 65_534;

it.runIf(process.platform !== 'win32')(
  'a write-protected folder can be copied to a writable one and deleted',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'vezorivarive-protected-'));
    const isRoot = process.getuid?.() === 0;
    onTestFinished(() => {
      // Only the effective user was lowered, so the process can become root again for the cleanup.
      if (isRoot) process.seteuid?.(0);
      rmSync(home, { recursive: true, force: true });
    });
    const disc = join(home, 'disc');
    putFiles(disc, { 'region/r.0.0.mca': '', 'level.dat': '' });
    // The listing leaves out `home` itself. It stays writable, so that the copy can be created in
    // it and `disc` removed from it.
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
    // These are the rights of the source plus writing for the owner: 555 becomes 755, and 444
    // becomes 644.
    expect(rights).toEqual(['755', '755', '644', '644']);
    await removeFolder(disc);
    expect(existsSync(disc)).toBe(false);
  },
);

it.runIf(process.getuid?.() === 0)(
  "a folder that contains another user's folder is not exchanged, and no temporary files remain",
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'vezorivarive-foreign-'));
    onTestFinished(() => rmSync(home, { recursive: true, force: true }));
    putFiles(home, { 'servers/a/world/level.dat': 'old', 'servers/a/world/region/r.0.0.mca': 'old' });
    // The region folder and the files are left out and still belong to root.
    for (const name of ['', 'servers', 'servers/a', 'servers/a/world']) {
      chownSync(join(home, name), SOMEBODY, SOMEBODY);
    }
    const program = join(home, 'exchange.mjs');
    // Prints only a failure. If the exchange succeeded, the output would be empty and JSON.parse
    // below would throw.
    const contents = `
      import { exchangeFolders } from './exchange';
      const folder = process.argv[2];
      await exchangeFolders([{ folder, fill: async () => {} }]).catch(({ failure }) =>
        process.stdout.write(JSON.stringify(failure)),
      );`;
    // Code from stdin has no folder of its own, so `resolveDir` tells esbuild where to find
    // ./exchange.
    const stdin = { contents, resolveDir: import.meta.dirname };
    await build({ stdin, bundle: true, platform: 'node', format: 'esm', outfile: program });
    const folder = join(home, 'servers', 'a');
    const said = execFileSync(process.execPath, [program, folder], { uid: SOMEBODY, gid: SOMEBODY });
    expect(JSON.parse(String(said))).toEqual({
      code: 'folderOfOtherUser',
      values: { folder: join(folder, 'world', 'region') },
    });
    // No temporary folder may remain beside `a`, and the world must still have both entries.
    expect([readdirSync(join(home, 'servers')), readdirSync(join(folder, 'world'))]).toEqual([
      ['a'],
      ['level.dat', 'region'],
    ]);
  },
);
