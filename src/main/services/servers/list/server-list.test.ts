/*
 * Runs the server list against real files in a new folder for each test, and compares what it
 * returns, what its listeners hear and what is on disk. The tests write a list file and its two
 * copies in some state, create a `ServerList`, and then read or change it. A second instance on
 * the same folder stands for the next run of the application, since it knows only what was saved.
 * Together they pin down when a list is recovered from a copy, when it counts as incomplete, and
 * that no change loses entries.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { START_SCRIPT_MARK } from '#shared/rules/launch-files';
import type { StoredServer } from '#shared/types/server-record';
import { ServerList } from './server-list';
import { makeFiles, makeServersFolder, server } from './testing/setup';

const A = server('a');
const B = server('b');
/**
 * The table of cases below uses these short keys, and each key is translated to its file name when
 * the case is written.
 */
const TEXTS = { list: 'servers.json', newer: 'servers_backup.json', older: 'servers_backup_2.json' };

let folder: string;
beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // The data folder lies one level below the new folder, so that server folders can be created
  // beside it and `readdir` shows only the files of the list.
  folder = join(await makeServersFolder(), 'user-data');
  await mkdir(folder);
});

/**
 * Text is written as it is, which allows cut off or blank files; other values are written as JSON.
 */
const put = (file: string, content: unknown) =>
  writeFile(join(folder, file), typeof content === 'string' ? content : JSON.stringify(content));
const get = async (file: string): Promise<unknown> => JSON.parse(await readFile(join(folder, file), 'utf8'));
const ids = (servers: readonly StoredServer[]) => servers.map(({ id }) => id).join();
const add = (list: ServerList, id: string) => list.upsert(server(id));
const damagedNames = async () => (await readdir(folder)).filter((name) => name.includes('.damaged-'));

/** Records all later changes of the list. */
function heardFrom(list: ServerList): string[] {
  const heard: string[] = [];
  list.onChange((servers) => heard.push(ids(servers)));
  return heard;
}

describe('reads a list file that is', () => {
  // Reading an intact list is no change, so nobody is notified. A recovery notifies once and also
  // rewrites the list file. A lost list reads as empty too, and only `isComplete` tells it from a
  // list that has no servers.
  const whole = { read: 'a', heard: [] };
  const recovered = { read: 'a,b', heard: ['a,b'], stored: [A, B] };
  const lost = { read: '', heard: [], isComplete: false };
  // A missing file without copies is a first start and counts as complete, while a blank one may
  // have held servers and does not. An intact list wins over a copy with more servers, and an
  // empty newer copy is passed over for the older one.
  it.each<[string, Partial<typeof TEXTS>, object]>([
    ['missing', {}, { read: '', heard: [], stored: [] }],
    ['whole', { list: JSON.stringify([A]), newer: JSON.stringify([A, B]) }, whole],
    ['whole, with a mark at its beginning', { list: `\uFEFF${JSON.stringify([A])}` }, whole],
    ['whole, with entries that are no servers', { list: JSON.stringify([A, { id: 'x' }, null]) }, whole],
    ['missing beside a copy', { newer: JSON.stringify([A, B]) }, recovered],
    ['emptied beside a copy', { list: '[]', newer: JSON.stringify([A, B]) }, recovered],
    ['blank beside a copy', { list: ' \n', newer: JSON.stringify([A, B]) }, recovered],
    [
      'cut off beside a copy',
      { list: '[{"id":"a","na', newer: '[]', older: JSON.stringify([A, B]) },
      recovered,
    ],
    ['no list, beside damaged copies', { list: '{"a":1}', newer: '\0\0\0', older: '[7]' }, lost],
    ['blank, without copies', { list: ' ' }, lost],
  ])('%s', async (_case, texts, expected) => {
    for (const [file, text] of Object.entries(texts)) await put(TEXTS[file as keyof typeof TEXTS], text);
    const list = new ServerList(folder);
    // The listener must be added before the first read, because a recovery is reported during that
    // read.
    const heard = heardFrom(list);
    const found = { read: ids(await list.read()), heard, isComplete: list.isComplete };
    const stored = 'stored' in expected ? { stored: await get('servers.json') } : {};
    expect({ ...found, ...stored }).toEqual({ isComplete: true, ...expected });
    // Without a change, the damaged files stay as they were.
    if (expected === lost) expect(await readFile(join(folder, 'servers.json'), 'utf8')).toBe(texts.list);
  });
});

it('keeps unreadable entries through all changes', async () => {
  const foreign = [{ id: 'x', name: 7, serverPath: '/servers/x' }, null];
  await put('servers.json', [foreign[0], A, foreign[1]]);
  const list = new ServerList(folder);
  await add(list, 'b');
  // The callback receives only readable servers: destructuring the null entry would throw here.
  await list.change((servers) => servers.filter(({ id }) => id === 'b'));
  // The unreadable entries keep their order but move behind the servers: x, A, null becomes B, x,
  // null.
  expect(await get('servers.json')).toEqual([B, ...foreign]);
  await list.change(() => []);
  const again = new ServerList(folder);
  expect([ids(await again.read()), again.isComplete]).toEqual(['', true]);
  await add(again, 'c');
  expect(await get('servers.json')).toEqual([server('c'), ...foreign]);
});

it('saves a damaged list under another name before replacing it', async () => {
  await put('servers.json', '[{"id":"a","name"');
  const list = new ServerList(folder);
  // No server `a` could be read, so this update changes nothing, and the damaged file is neither
  // replaced nor copied.
  await list.update('a', { pid: 1 });
  expect(await readdir(folder)).toEqual(['servers.json']);
  await add(list, 'b');
  await add(list, 'c');
  const names = await damagedNames();
  // Two changes were saved, but only the first one replaced the damaged file, so there is one
  // copy.
  expect(names).toHaveLength(1);
  expect(await readFile(join(folder, names[0] ?? ''), 'utf8')).toBe('[{"id":"a","name"');
  expect(ids(await new ServerList(folder).read())).toBe('b,c');
  // The damaged list may contain more servers, so their data must not be deleted during this run.
  expect(list.isComplete).toBe(false);
});

it('changes nothing while the list cannot be read, and retries automatically', async () => {
  // Only the timers of the retry are faked; the file operations still run in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const path = join(folder, 'servers.json');
  // A folder in place of the file makes reading fail with EISDIR, which differs from a missing or
  // damaged file: the copy with B must not be used.
  await mkdir(path);
  await put('servers_backup.json', [B]);
  const list = new ServerList(folder);
  const heard = heardFrom(list);
  await expect(list.read()).rejects.toThrow('The server list cannot be read: EISDIR');
  await expect(add(list, 'c')).rejects.toThrow('The server list cannot be read');
  expect(list.isComplete).toBe(false);
  expect(await get('servers_backup.json')).toEqual([B]);

  await rm(path, { recursive: true });
  await put('servers.json', [A]);
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  // The retry was started by the fake clock, but its read is real, so the result has to be polled
  // for.
  await vi.waitFor(() => expect(heard).toEqual(['a']), 20_000);
});

it('keeps the last two lists as backup copies', async () => {
  const list = new ServerList(folder);
  await add(list, 'a');
  await add(list, 'b');
  expect(await readFile(join(folder, 'servers.json'), 'utf8')).toBe(JSON.stringify([A, B], null, 2));
  expect(await get('servers_backup.json')).toEqual([A, B]);
  expect(await get('servers_backup_2.json')).toEqual([A]);
  await new ServerList(folder).read();
  // The read by the new instance has moved the copies on: the older one now holds what the newer
  // one held.
  expect(await get('servers_backup_2.json')).toEqual([A, B]);
});

it('does not restore removed servers from the backup copies', async () => {
  const list = new ServerList(folder);
  const heard = heardFrom(list);
  await add(list, 'a');
  await list.change(() => []);
  expect(heard).toEqual(['a', '']);
  // The copy still contains A, yet the list stays empty, because it was emptied through `change`.
  expect(await new ServerList(folder).read()).toEqual([]);
  expect(await get('servers_backup.json')).toEqual([A]);
  // An empty list without the marker file is restored from the backup copies.
  await add(list, 'b');
  await put('servers.json', '[]');
  expect(ids(await new ServerList(folder).read())).toBe('b');
});

it('applies all concurrent changes, also after a failed one', async () => {
  await put('servers.json', [A, B]);
  const list = new ServerList(folder);
  // Not awaited here, so that the following changes are already queued when this one fails.
  const failing = list.change(() => {
    throw new Error('no');
  });
  // The two updates of `b` must run in order, each on the result of the one before: 5 + 1 = 6,
  // then 6 + 1 = 7. The unknown id `x` adds no server, and the upsert of `a` keeps the `ram` of 1
  // set before it.
  const changes = Promise.all([
    list.update('a', { ram: 1 }),
    list.update('b', ({ ram = 5 }) => ({ ram: ram + 1 })),
    list.update('b', ({ ram = 0 }) => ({ ram: ram + 1 })),
    list.update('x', { ram: 9 }),
    list.upsert(server('a', { port: 2 })),
    add(list, 'c'),
  ]);
  await expect(failing).rejects.toThrow('no');
  await changes;
  expect(await get('servers.json')).toEqual([{ ...A, ram: 1, port: 2 }, { ...B, ram: 7 }, server('c')]);
});

it('adds derived fields to each server without saving them', async () => {
  const folders = ['a', 'b', 'c', 'd', 'e'].map((name) => join(folder, '..', name));
  const [withScript = '', withFolders = '', missing, withJar = '', withOurs = ''] = folders;
  // In the second folder, `run.sh` is itself a folder with a script inside, which must not count
  // as a start script. The third folder is never created, and the fourth has a `server.jar` beside
  // its scripts.
  await makeFiles(
    join(withScript, 'start.bat'),
    join(withFolders, 'run.sh', 'start.sh'),
    ...['server.jar', 'start.sh', 'backup.sh'].map((name) => join(withJar, name)),
    join(withOurs, 'run.sh'),
  );
  // Replaces the content with a script that carries the mark, so it must not count as a custom
  // one.
  await writeFile(join(withOurs, 'run.sh'), `#!/usr/bin/env sh\n# ${START_SCRIPT_MARK}\njava -jar x.jar\n`);
  const list = new ServerList(folder);
  const pack = { type: 'ModPack', source: '', id: '', name: '', fileName: '' };
  await list.change(() => [
    server('a', { serverPath: withScript, required_mods: [pack] }),
    server('b', { serverPath: withFolders, vezorivariveContentEnabled: true }),
    server('c', { serverPath: missing }),
    server('d', { serverPath: withJar }),
    server('e', { serverPath: withOurs }),
  ]);
  expect(await list.read()).toMatchObject([
    { isModpack: true, hasCustomStartScript: true, vezorivariveContentEnabled: false },
    { isModpack: false, hasCustomStartScript: false, vezorivariveContentEnabled: true },
    { isModpack: false, hasCustomStartScript: false, vezorivariveContentEnabled: false },
    { hasCustomStartScript: false },
    { hasCustomStartScript: false },
  ]);
  // Searches the raw text, because reading through the list would add the derived fields again.
  expect(await readFile(join(folder, 'servers.json'), 'utf8')).not.toMatch(/isModpack|hasCustomStartScript/);
});
