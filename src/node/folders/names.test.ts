/*
 * Builds a folder whose names contain bytes that are invalid as UTF-8 and takes it through
 * copying, moving, exchanging and deleting. The steps depend on their order: the folder that was
 * moved is the one exchanged afterwards, and it is deleted at the end together with the copy.
 * Names are compared as bytes, since decoding would make different broken names look alike.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { copyTree } from './copy';
import { exchangeFolders } from './exchange';
import { FolderJournal, removeFolder } from './journal';
import { moveFolder } from './move';
import { putFiles } from './testing/files';

/** The names in a folder, byte for byte. */
const namesIn = (folder: string) =>
  readdirSync(folder, { encoding: 'buffer', recursive: false })
    .map((name) => name.toString('latin1'))
    .sort();

it.runIf(process.platform === 'linux')(
  'copies, moves, exchanges and deletes a folder with names that are not valid Unicode',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'vezorivarive-names-'));
    onTestFinished(() => rmSync(home, { recursive: true, force: true }));
    const server = join(home, 'server');
    // Latin-1 turns each character up to \xff into one byte, so \xdf becomes the lone byte df. A
    // string path would be written as UTF-8, with the valid pair c3 9f.
    const old = (name: string) => Buffer.from(join(server, name), 'latin1');
    putFiles(server, { 'world/level.dat': 'old' });
    mkdirSync(old('Stra\xdfe'));
    writeFileSync(old('Stra\xdfe/H\xe4user.schematic'), 'houses');
    writeFileSync(old('H\xe4user.schematic'), 'houses');
    symlinkSync(Buffer.from('Stra\xdfe', 'latin1'), old('W\xe4g'));
    symlinkSync('../server/world', old('Welt \u00fc'));
    const names = ['H\xe4user.schematic', 'Stra\xdfe', 'W\xe4g', 'Welt \xfc', 'world'];
    // sort() also reorders `names` itself, which the later comparisons rely on: "Welt \xfc" moves
    // before "W\xe4g", because e is byte 65 and less than e4.
    expect(namesIn(server)).toEqual(names.sort());

    const copy = join(home, 'copy');
    await copyTree(server, copy, { outerLinks: 'follow' });
    expect(namesIn(copy)).toEqual(names);
    const moved = join(home, 'elsewhere', 'server');
    await moveFolder(new FolderJournal(join(home, 'journal.json')), server, moved, async () => {});
    expect(namesIn(moved)).toEqual(names);

    const fill = async (folder: string) => putFiles(folder, { 'world/level.dat': 'restored' });
    // Everything outside world/ is kept, so only level.dat should get new content.
    await exchangeFolders([{ folder: moved, fill }], { isKept: (path) => !path.startsWith('world/') });
    expect(namesIn(moved)).toEqual(names);
    expect(readdirSync(join(home, 'elsewhere'))).toEqual(['server']);
    for (const folder of [copy, moved]) await removeFolder(folder);
    expect([existsSync(copy), existsSync(moved)]).toEqual([false, false]);
  },
);
