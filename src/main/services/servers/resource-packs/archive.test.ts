/*
 * Packs small archives, damages some of them afterwards, and checks the verdict of
 * `validatePackFile`. `check` does this in one go: it zips the given files, applies an optional
 * change to the bytes, writes the result and validates it. The two tables at the end test the
 * rules for paths and names directly, without a file. A new temporary folder for each test keeps
 * the archives apart.
 */
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { zipOf } from '../../../../../sandbox/zip';
import { validatePackFile } from './archive';
import { extractPackName, hasInvalidEntryPath } from './archive-rules';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'pack-archives-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Covers nested text, a formatting code and a number: `§6Lanterns`, a space and 2 become `Lanterns
 * 2`.
 */
const MCMETA = JSON.stringify({
  pack: { pack_format: 15, description: { text: '§6Lanterns', extra: [' ', 2] } },
});
/**
 * The type is recognized by the first bytes alone, so the rest need not be a real picture.
 */
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a picture')]);

async function check(files: Readonly<Record<string, string | Uint8Array>>, change = (zip: Buffer) => zip) {
  // The upper-case extension also checks that the case of `.zip` does not matter.
  const path = join(folder, 'Pack.ZIP');
  writeFileSync(path, change(await zipOf(files)));
  return validatePackFile(path);
}

it('reads the name and the picture of a pack', async () => {
  // Capitals and spaces, as in `READ ME`, are allowed outside `assets/`.
  const files = {
    'pack.mcmeta': MCMETA,
    'pack.png': PNG,
    'assets/minecraft/lang/en_us.json': '{}',
    'READ ME': '',
  };
  expect(await check(files)).toEqual({
    valid: true,
    fileName: 'Pack.ZIP',
    size: expect.any(Number),
    packName: 'Lanterns 2',
    iconDataUri: `data:image/png;base64,${PNG.toString('base64')}`,
  });
});

// The padding makes the first picture 512 KiB plus one byte, just over the limit. An unusable
// picture must not make the pack invalid.
it.each([
  ['too large', Buffer.concat([PNG, Buffer.alloc(512 * 1024 - PNG.length + 1)])],
  ['not a picture', 'text'],
  ['empty', ''],
])('leaves out a picture that is %s', async (_, picture) => {
  const answer = await check({ 'pack.mcmeta': MCMETA, 'pack.png': picture });
  expect(answer.valid).toBe(true);
  expect(answer).not.toHaveProperty('iconDataUri');
});

const mcmeta = (pack: unknown) => ({ 'pack.mcmeta': JSON.stringify({ pack }) });
/** Paths that the zip library refuses to write. */
const renamed = (from: string, to: string) => (zip: Buffer) =>
  Buffer.from(zip.toString('latin1').replaceAll(from, to), 'latin1');
/**
 * Without a comment, the end record is the last 22 bytes of a zip. Offset 10 in it holds the
 * number of entries and offset 16 the start of the directory. All bits set in either one refers to
 * Zip64.
 */
const withCount = (at: number, bytes: string) => (zip: Buffer) => {
  zip.write(bytes, zip.length - 22 + at, 'hex');
  return zip;
};

// The first column is the end of the failure code. The 66,000 zero bytes push the end record out
// of the searched window. A renamed path keeps its length, since otherwise the offsets in the zip
// would be wrong. The last case overwrites bytes from 41 on, after the 30-byte header and the 11
// characters of `pack.mcmeta`, so the listing still works and only reading the content fails.
it.each<[string, Parameters<typeof check>[0], ((zip: Buffer) => Buffer)?]>([
  ['WithoutHeader', {}, () => Buffer.from('text in disguise')],
  ['WithoutEnd', { 'pack.mcmeta': MCMETA }, (zip) => Buffer.concat([zip, Buffer.alloc(66_000)])],
  ['Zip64', { 'pack.mcmeta': MCMETA }, withCount(10, 'ffff')],
  ['Zip64', { 'pack.mcmeta': MCMETA }, withCount(16, 'ffffffff')],
  ['WithoutFiles', {}],
  ['EntryInvalid', { 'pack.mcmeta': MCMETA, 'xx/evil': '' }, renamed('xx/', '../')],
  ['EntryInvalid', { 'pack.mcmeta': MCMETA, 'xx/evil': '' }, renamed('xx/', 'xx\\')],
  ['McmetaElsewhere', { 'Pack/pack.mcmeta': MCMETA }],
  ['McmetaMissing', { 'level.dat': '' }],
  ['McmetaTooLarge', { 'pack.mcmeta': ' '.repeat(1024 * 1024 + 1) }],
  ['McmetaNotJson', { 'pack.mcmeta': `\uFEFF${MCMETA}` }],
  ['McmetaWithoutFormat', mcmeta({ pack_format: '15' })],
  ['McmetaWithoutFormat', { 'pack.mcmeta': 'null' }],
  ['Unreadable', { 'pack.mcmeta': MCMETA }, (zip) => zip.fill(0xff, 41, 60)],
])('refuses an archive: %s', async (code, files, change) => {
  const answer = await check(files, change);
  expect(answer).toMatchObject({ valid: false, fileName: 'Pack.ZIP', size: expect.any(Number) });
  expect(answer.failure?.code).toBe(`resourcePack${code}`);
});

it('does not open files that cannot be a pack', async () => {
  // An empty name is passed on as it is. Joined, it would become the path of the folder.
  const refused = async (name: string) => (await validatePackFile(name && join(folder, name))).error;
  expect(await refused('')).toBe('No file was selected.');
  expect(await refused('pack.rar')).toBe('Only .zip files can be uploaded.');
  expect(await refused('gone.zip')).toBe('The selected file could not be read.');
  mkdirSync(join(folder, 'folder.zip'));
  expect(await refused('folder.zip')).toBe('The selected path is not a file.');
  writeFileSync(join(folder, 'large.zip'), '');
  expect(await refused('large.zip')).toBe('The file is empty.');
  // Extends the empty file to one byte over the limit without writing any content. The size is
  // checked before the file is opened, so the missing zip structure does not matter.
  truncateSync(join(folder, 'large.zip'), 250 * 1024 * 1024 + 1);
  expect(await refused('large.zip')).toBe('Resource packs must be 250 MiB or smaller.');
});

it.each([
  ['assets/minecraft/textures/block/sea lantern-1.png', false],
  ['Credits.TXT', false],
  ['assets', false],
  ['assets/Minecraft/x.png', true],
  ['assets/x/é.png', true],
  ['a/./b', true],
  ['/etc/passwd', true],
  ['__MACOSX/a', true],
  ['a/._b', true],
])('the path "%s" in an archive is invalid: %s', (name, isInvalid) => {
  expect(hasInvalidEntryPath(name)).toBe(isInvalid);
});

// Descriptions without visible text fall back to the file name, and `.zip` stays whole because
// nothing would be left of it. The dragon takes two UTF-16 units, so the limit of 120 must count
// code points and not cut one in half.
it.each([
  [undefined, 'My pack.ZIP', 'My pack'],
  [['§r', { text: ' ' }], '.zip', '.zip'],
  [`  two\n lines `, 'x.zip', 'two lines'],
  ['🐉'.repeat(121), 'x.zip', '🐉'.repeat(120)],
])('a pack with the description %j and the file name %s is named %s', (description, fileName, name) => {
  expect(extractPackName(description, fileName)).toBe(name);
});
