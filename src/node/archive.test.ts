/*
 * Tests unpacking with archives built in memory, so that they can hold names that a library
 * refuses to write. The ZIP and tar.gz builders take the same list of sources, and one group of
 * tests runs against both formats. Further tests cover what concerns one format or platform, such
 * as short names on Windows, damaged content, name encodings and the rules for paths. Each test
 * gets a new folder with the archive beside the target, so a file that escapes the target would
 * show up there.
 */
import { spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { lstat, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { Header } from 'tar';
import { beforeEach, describe, expect, it } from 'vitest';
import { ZipFile } from 'yazl';
import { zipOf } from '../../sandbox/zip';
import { entryPath, extractTarGz, extractZip } from './archive';
import { moveInto } from './folders/move-into';
import { ZipReader } from './zip-reader';

/**
 * A name that ends with a slash is a folder, whatever the other fields say. Otherwise a link takes
 * precedence over content.
 */
interface Source {
  readonly name: string;
  readonly content?: string;
  readonly mode?: number;
  /** The target of a link. */
  readonly link?: string;
}

/**
 * Packs under placeholder names and then swaps in the real ones. For example, "../evil" at index 0
 * is packed as "0______", 7 characters like the name, so lengths and offsets in the archive stay
 * correct.
 */
async function zip(sources: readonly Source[]): Promise<Buffer> {
  const file = new ZipFile();
  // The ZIP library refuses unsafe names, so placeholders of the same length are replaced afterwards.
  const standIn = (index: number, length: number) => String(index).padEnd(length, '_');
  for (const [index, { name, content = '', mode = 0o644, link }] of sources.entries()) {
    if (name.endsWith('/')) file.addEmptyDirectory(`${standIn(index, name.length - 1)}/`);
    else {
      // The upper bits of the mode mark a symbolic link (0o120000) or a regular file (0o100000).
      // Content of up to 100 characters is stored as it is, so the tests meet both stored and
      // compressed entries.
      const options = { mode: link ? 0o120777 : 0o100000 | mode, compress: content.length > 100 };
      file.addBuffer(Buffer.from(link ?? content), standIn(index, name.length), options);
    }
  }
  file.end();
  // Latin-1 maps each byte to one character and back, so replacing text leaves the other bytes
  // unchanged.
  let bytes = (await buffer(file.outputStream)).toString('latin1');
  for (const [index, { name }] of sources.entries()) {
    const length = name.length - (name.endsWith('/') ? 1 : 0);
    // A name stands in the header before the content and again in the directory at the end, so one
    // replacement would not be enough.
    bytes = bytes.replaceAll(standIn(index, length), name.slice(0, length));
  }
  return Buffer.from(bytes, 'latin1');
}

const tarHeader = (path: string, type: 'File' | 'Directory' | 'SymbolicLink', rest: object) => {
  const block = Buffer.alloc(512);
  new Header({ path, type, mtime: new Date(), ...rest }).encode(block);
  return block;
};

async function tarGz(sources: readonly Source[]): Promise<Buffer> {
  const blocks = sources.flatMap(({ name, content = '', mode = 0o644, link }) => {
    if (name.endsWith('/')) return [tarHeader(name, 'Directory', { mode: 0o755, size: 0 })];
    if (link) return [tarHeader(name, 'SymbolicLink', { linkpath: link, size: 0 })];
    // Content is filled up to whole blocks of 512 bytes: 4 bytes get 508 more, and 1024 get none
    // because of the outer remainder.
    const padding = Buffer.alloc((512 - (content.length % 512)) % 512);
    return [tarHeader(name, 'File', { mode, size: content.length }), Buffer.from(content), padding];
  });
  // Two empty blocks mark the end of a tar archive.
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]));
}

/** A text that hardly compresses. */
const noise = (length: number) => randomBytes(length / 2).toString('hex');

let folder = '';
let target = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'vezorivarive-archive-'));
  target = join(folder, 'target');
  return () => rm(folder, { recursive: true });
});

describe.each([
  { kind: 'zip', pack: zip, extract: extractZip },
  { kind: 'tar.gz', pack: tarGz, extract: extractTarGz },
])('extracting $kind', ({ pack, extract }) => {
  const unpack = async (sources: readonly Source[], options?: Parameters<typeof extract>[2]) => {
    const archive = join(folder, 'archive');
    await writeFile(archive, await pack(sources));
    await extract(archive, target, options);
  };
  const found = async () =>
    (await readdir(target, { recursive: true })).map((path) => path.replaceAll('\\', '/'));

  it('creates files, folders and execute permissions, also for scripts without them, and replaces existing files', async () => {
    const long = 'all work and no play '.repeat(20_000);
    await mkdir(target);
    // Longer than the new content "java", so a file that was overwritten without being cut would
    // show a rest.
    await writeFile(join(target, 'run.sh'), 'something older and longer');
    const placed: string[] = [];
    await unpack(
      [
        { name: './run.sh', content: 'java', mode: 0o755 },
        { name: 'a/' },
        { name: 'a/b/long.txt', content: long },
        { name: 'a/b/empty.txt' },
        { name: 'a/go.sh', content: 'java' },
        { name: 'a/tool', content: '#!/bin/sh' },
        { name: 'left/out.txt', content: 'x' },
      ],
      { filter: ({ path }) => !path.startsWith('left'), onEntry: ({ path }) => void placed.push(path) },
    );
    // The folder "a/b" has no entry of its own. It is created for its files but not reported, and
    // the filter keeps out "left" along with its file.
    const files = ['a/b/empty.txt', 'a/b/long.txt', 'a/go.sh', 'a/tool', 'run.sh'];
    expect((await found()).sort()).toEqual(['a', 'a/b', ...files]);
    expect(placed.sort()).toEqual(['a', ...files]);
    expect(await readFile(join(target, 'run.sh'), 'utf8')).toBe('java');
    expect(await readFile(join(target, 'a/b/long.txt'), 'utf8')).toBe(long);
    if (process.platform !== 'win32') {
      // "a/go.sh" and "a/tool" have mode 0o644 in the archive and still become executable, the one
      // through its name and the other through its first line.
      const rights = files.map(async (path) => (await stat(join(target, path))).mode & 0o111);
      expect(await Promise.all(rights)).toEqual([0, 0, 0o111, 0o111, 0o111]);
    }
  });

  it.each(['../evil', 'a/../../evil', '/evil', 'C:/evil', 'C:evil', '..\\evil', '\\evil', 'a\\..\\..\\evil'])(
    'refuses the name %s',
    async (name) => {
      await expect(unpack([{ name, content: 'x' }])).rejects.toThrow(/unsafe name|path/);
      expect((await readdir(folder)).sort()).toEqual(['archive', 'target']);
      expect(await found()).toEqual([]);
    },
  );

  it('skips links, so that no file is written through them', async () => {
    await unpack([
      { name: 'out', link: '..' },
      { name: 'out/evil', content: 'x' },
    ]);
    // The link is left out, and "out" becomes a real folder made for the second entry.
    expect((await found()).sort()).toEqual(['out', 'out/evil']);
    expect((await readdir(folder)).sort()).toEqual(['archive', 'target']);
  });

  it('does not write through existing links', async () => {
    const outside = join(folder, 'outside');
    await mkdir(outside);
    await mkdir(target);
    await writeFile(join(outside, 'mine'), 'mine');
    await symlink(outside, join(target, 'world'), 'junction');
    // A link on the way to a file makes the extraction fail, while a link at the place of the file
    // itself is replaced below.
    await expect(unpack([{ name: 'world/evil', content: 'x' }])).rejects.toThrow(
      'nothing is unpacked through it',
    );
    await symlink(join(outside, 'mine'), join(target, 'file'));
    await unpack([{ name: 'file', content: 'x' }]);
    expect(await readFile(join(target, 'file'), 'utf8')).toBe('x');
    expect((await lstat(join(target, 'file'))).isSymbolicLink()).toBe(false);
    expect(await readdir(outside)).toEqual(['mine']);
    expect(await readFile(join(outside, 'mine'), 'utf8')).toBe('mine');
  });

  it('stops at the limit and at a cancellation', async () => {
    const sources = [1, 2, 3].map((n) => ({ name: `file${n}`, content: 'x'.repeat(1000) }));
    await expect(unpack(sources, { maxBytes: 2500 })).rejects.toThrow('more than the 2500 bytes allowed');
    const controller = new AbortController();
    const many = Array.from({ length: 40 }, (_, n) => ({ name: `many${n}`, content: noise(200_000) }));
    // The first placed entry cancels the rest. Files already under way may still appear, so the
    // check allows fewer than 20 of the 40.
    const options = { signal: controller.signal, onEntry: () => controller.abort() };
    await expect(unpack(many, options)).rejects.toMatchObject({ name: 'AbortError' });
    expect((await found()).length).toBeLessThan(20);
  });

  it('fails for a truncated archive, and leaves no partial file', async () => {
    // Random content keeps the archive large, so a cut at half its length falls into the content
    // of the file.
    const whole = await pack([{ name: 'noise', content: noise(50_000) }]);
    const archive = join(folder, 'archive');
    await writeFile(archive, whole.subarray(0, whole.length / 2));
    await expect(extract(archive, target)).rejects.toThrow();
    expect(await found()).toEqual([]);
  });
});

it.runIf(process.platform === 'win32')('writes nothing under the short name of another file', async () => {
  const world = join(target, 'My great world');
  await mkdir(world, { recursive: true });
  await writeFile(join(world, 'level.dat'), 'mine');
  const { stdout } = spawnSync('cmd', ['/d', '/c', 'dir', '/x'], { cwd: target, encoding: 'latin1' });
  // If the volume keeps no short names, this gives "none" and the next check fails instead of
  // passing for nothing.
  const shortName = /(\S+~\S+) +My great world/.exec(stdout)?.[1] ?? 'none';
  expect(await readFile(join(target, shortName, 'level.dat'), 'utf8')).toBe('mine');

  const [archive, pack] = [join(folder, 'pack.zip'), join(folder, 'pack')];
  // The short name is tried as a file and as a folder. Unpacking into a new folder works, since
  // there it stands for nothing, and so the later move has to refuse it as well.
  for (const path of [shortName, `${shortName}/level.dat`]) {
    await writeFile(archive, await zipOf({ [path]: 'theirs' }));
    await expect(extractZip(archive, target)).rejects.toThrow('is the short name of another file');
    await extractZip(archive, pack);
    await expect(moveInto(pack, target)).rejects.toThrow('is the short name of another file');
    await rm(pack, { recursive: true });
  }
  // A tilde alone is no reason to refuse a name. It must lead to an existing file with another
  // name.
  await writeFile(archive, await zipOf({ 'backup~1.txt': 'theirs' }));
  await extractZip(archive, pack);
  await moveInto(pack, target);
  await extractZip(archive, target);
  expect((await readdir(target)).sort()).toEqual(['My great world', 'backup~1.txt']);
  expect(await readFile(join(world, 'level.dat'), 'utf8')).toBe('mine');
});

it('unpacks many small files like a few, and detects a damaged one', async () => {
  const archive = join(folder, 'many.zip');
  const name = (number: number) => `data/${number % 9}/${number}`;
  // Sizes run from nothing for number 0 to 10,788 characters for 899, so an empty file is among
  // them.
  const content = (number: number) => `content ${number} `.repeat(number);
  const numbers = Array.from({ length: 900 }, (_, number) => number);
  const files = Object.fromEntries(numbers.map((number) => [name(number), content(number)]));
  const packed = await zipOf({ ...files, tool: '#!/bin/sh' });
  await writeFile(archive, packed);
  await mkdir(join(target, 'data', '3'), { recursive: true });
  // 894 % 9 is 3, so this file lies in the folder created above and is replaced by the archive.
  await writeFile(join(target, name(894)), 'something older and longer');
  const placed: string[] = [];
  await extractZip(archive, target, {
    onEntry: ({ path }) => void placed.push(path),
    // The second time is that of the last change in seconds, so the 2 comes back as 2000 ms below.
    // The tool gets no attributes, and its execute permission stems from its content.
    attributes: (path) => (path === 'tool' ? {} : { mode: 0o640, times: [1, 2] }),
  });
  expect(placed.sort()).toEqual([...numbers.map(name), 'tool'].sort());
  expect(process.platform === 'win32' || (await stat(join(target, 'tool'))).mode & 0o111).toBeTruthy();
  for (const number of numbers) {
    expect(await readFile(join(target, name(number)), 'utf8')).toBe(content(number));
    const { mode, mtimeMs } = await stat(join(target, name(number)));
    expect([process.platform === 'win32' || mode & 0o777, mtimeMs]).toEqual([
      process.platform === 'win32' || 0o640,
      2000,
    ]);
  }
  // Ten bytes shortly after the first place of the name are overwritten, which leaves the names
  // and the directory at the end intact.
  const at = packed.indexOf(name(800)) + name(800).length + 20;
  packed.fill(7, at, at + 10);
  await writeFile(archive, packed);
  await expect(extractZip(archive, join(folder, 'damaged'))).rejects.toThrow();
});

it('refuses an archive that is far larger when unpacked', async () => {
  const archive = join(folder, 'bomb.tar.gz');
  // The header promises 2 GiB but no content follows, so the refusal comes from the announced size
  // alone.
  await writeFile(archive, gzipSync(tarHeader('zeros', 'File', { mode: 0o644, size: 2 ** 31 })));
  await expect(extractTarGz(archive, target)).rejects.toThrow('bytes allowed');
});

it('reads single files of a ZIP archive and detects damage', async () => {
  const archive = join(folder, 'pack.zip');
  const packed = await zip([
    { name: 'a/' },
    { name: 'a/index.json', content: '{"name":"pack"}' },
    { name: 'link', link: 'a' },
  ]);
  const open = async (bytes: Buffer) => {
    await writeFile(archive, bytes);
    const reader = await ZipReader.open(archive);
    const entry = reader.entries.find(({ path }) => path === 'a/index.json');
    if (!entry) throw new Error('no entry');
    return { reader, entry };
  };
  const good = await open(packed);
  expect(good.reader.entries.map(({ path, isFolder, size }) => [path, isFolder, size])).toEqual([
    ['a', true, 0],
    ['a/index.json', false, 15],
  ]);
  expect(String(await good.reader.read(good.entry))).toBe('{"name":"pack"}');
  await expect(good.reader.read(good.entry, 10)).rejects.toThrow('larger than 10 bytes');
  good.reader.close();

  // Changing one letter keeps the length but not the checksum. The text can be found in the bytes
  // because content this short is stored uncompressed.
  const damaged = await open(Buffer.from(packed.toString('latin1').replace('"pack"', '"pick"'), 'latin1'));
  await expect(damaged.reader.read(damaged.entry)).rejects.toThrow('a/index.json is damaged');
  damaged.reader.close();
});

// The numbers name the system that wrote the archive, 3 for Unix and 0 for MS-DOS and Windows.
// Byte 0x81 is "ü" in the old code page 437. The bytes 0xC3 0xA1 would be "á" in UTF-8, but from
// Windows they are read as "├í".
it.each([
  ['macOS, in UTF-8 without its flag', 3, 'Ku\u0308che', 'utf8', 'Ku\u0308che'],
  ['Linux, in an old encoding', 3, 'K\x81che', 'latin1', 'Küche'],
  ['Windows, in its own encoding', 0, 'K\x81che', 'latin1', 'Küche'],
  ['Windows, with bytes that could be UTF-8', 0, '\xc3\xa1', 'latin1', '├í'],
] as const)('reads the names in an archive from %s', async (_origin, system, written, encoding, name) => {
  const bytes = Buffer.from(written, encoding);
  const packed = await zipOf({ [''.padEnd(bytes.length, '_')]: 'x' });
  // This signature starts the record of the file in the directory at the end. Byte 5 holds the
  // system, bytes 8 and 9 the flags, and the name begins at byte 46. The header before the content
  // keeps its underscores, so the result shows that the directory counts.
  const record = packed.indexOf('PK\x01\x02');
  packed.writeUInt8(system, record + 5);
  packed.writeUInt16LE(0, record + 8);
  bytes.copy(packed, record + 46);
  await writeFile(join(folder, 'pack.zip'), packed);
  await extractZip(join(folder, 'pack.zip'), target);
  expect(await readdir(target)).toEqual([name]);
});

// An undefined path means that the name is refused. Windows refuses more: device names such as
// "con" even with an ending, a final dot or space in a part, and characters such as "?". A single
// letter before a colon looks like a drive and is refused on both, while "ab:c" is refused on
// Windows alone.
it.each([
  ['a/b.txt', 'a/b.txt', 'a/b.txt'],
  ['./a//b/', 'a/b', 'a/b'],
  ['a\\b', 'a/b', 'a/b'],
  ['./', '', ''],
  ['.config/..a', '.config/..a', '.config/..a'],
  ['a:b', undefined, undefined],
  ['ab:c', 'ab:c', undefined],
  ['a/con', 'a/con', undefined],
  ['Aux.json', 'Aux.json', undefined],
  ['com1 .txt', 'com1 .txt', undefined],
  ['console/common.txt', 'console/common.txt', 'console/common.txt'],
  ['a./b', 'a./b', undefined],
  ['a/b ', 'a/b ', undefined],
  ['...', '...', undefined],
  ['what?', 'what?', undefined],
  ['a\0b', undefined, undefined],
])('accepts the name %j as %j, and as %j on Windows', (name, elsewhere, onWindows) => {
  const read = (platform: NodeJS.Platform) => {
    try {
      return entryPath(name, platform);
    } catch {
      return undefined;
    }
  };
  expect([read('linux'), read('win32')]).toEqual([elsewhere, onWindows]);
});
