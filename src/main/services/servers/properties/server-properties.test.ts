/*
 * Checks how `server.properties` is read, edited and followed, partly through requests of the page
 * and partly through direct calls. A successful change shows up in three places: the file, the
 * properties in memory and the message to the window, whose latest content `heard` returns. The
 * tests share one host and one server list, so they add servers with different ids, each in its
 * own folder.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { updateServerPropertiesRobust } from '#shared/rules/server-properties';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../running/testing/window';

let host: Awaited<ReturnType<typeof setUpHost>>;
let folder: string;
let page: WatchingWindow;
/**
 * These are types only and load nothing. The modules themselves are imported in `beforeAll`, once
 * the host is set up.
 */
let list: typeof import('../list');
let runtime: typeof import('../live');
let service: typeof import('.');
beforeAll(async () => {
  host = await setUpHost();
  ({ folder, page } = host);
  const { registerMinecraftHandlers } = await import('../creation');
  list = await import('../list');
  runtime = await import('../live');
  service = await import('.');
  registerMinecraftHandlers({ workflow: [], preparation: [] });
  // Connects the file watchers to the properties in memory. Without this, the test of changes by
  // other programs would never hear of them.
  service.followPropertiesFiles(runtime);
});
afterAll(async () => {
  // Stops the watchers of all listed servers before the host is left, including servers for which
  // no test started any.
  for (const { id } of await list.readServerList()) await runtime.stopWatchersAsync(id);
  await host.leave();
});

/**
 * Without `properties` the folder exists but has no file, which differs from an empty file. The
 * result can be passed directly to the functions of the service.
 */
async function addServer(id: string, properties?: string) {
  const serverPath = join(folder, id);
  await mkdir(serverPath);
  const file = join(serverPath, 'server.properties');
  if (properties !== undefined) await writeFile(file, properties);
  await list.upsertServerInList({ id, name: id, serverPath });
  return { id, serverPath, file };
}

/**
 * No server has the id `any`, so a successful answer shows that the path identifies the server.
 */
const read = (serverPath: string) => page.ask('read-server-properties', { serverId: 'any', serverPath });
const write = (serverDirectory: string, content: string) =>
  page.ask('write-server-properties', { serverDirectory, content });
/** The properties of a server in the window. */
const heard = (id: string) =>
  page
    .received<{ serverId: string; properties: object }>('SERVER_PROPERTIES_UPDATED')
    .findLast(({ serverId }) => serverId === id)?.properties;

it('escapes special characters for older games, and shows them unescaped', async () => {
  const { id, serverPath, file } = await addServer('old', 'motd=\\u00A7aHello\n');
  // The service prefers the listed record to the object it is given when it decides how to write
  // the text. The version must therefore be in the list before the first write.
  await list.updateServerInList(id, { serverType: 'fabric', version: '1.19.4' });
  await write(serverPath, 'motd=§6Café\n');
  expect(await readFile(file, 'utf8')).toBe('motd=\\u00a76Caf\\u00e9\n');
  expect(heard(id)).toEqual({ motd: '§6Café' });
  // Changing another property must neither unescape the motd nor escape its backslashes a second
  // time.
  await service.updateServerProperties({ id, serverPath }, { 'max-players': 7 });
  expect(await readFile(file, 'utf8')).toContain('motd=\\u00a76Caf\\u00e9\n');
});

it('keeps the Latin-1 encoding of a file, so that the game finds its world', async () => {
  const latin = (text: string) => Buffer.from(text, 'latin1');
  const server = await addServer('latin');
  // In Latin-1, `ö` is a single byte that is not valid UTF-8 here. Decoding the file as UTF-8
  // would damage `level-name`, and the game would look for a world with another name.
  await writeFile(server.file, latin('#Café\r\nlevel-name=Fjörd\r\nmotd=Old\r\n'));
  await service.updateServerProperties(server, { motd: 'Grüße, 世界' });
  expect(heard(server.id)).toEqual({ 'level-name': 'Fjörd', motd: 'Grüße, 世界' });
  expect(await readFile(server.file)).toEqual(
    latin('#Café\r\nlevel-name=Fjörd\r\nmotd=Grüße, \\u4e16\\u754c\r\n'),
  );
});

it('reads and writes the properties of a server for the window, and no other files', async () => {
  const { id, serverPath, file } = await addServer('edited');
  // A missing file in an existing folder reads as empty text, not as an error.
  expect(await read(serverPath)).toEqual({ success: true, value: { content: '' } });
  const content = '#By hand\r\nmotd=One\\nTwo\r\nmax-players=7\r\n';
  expect(await write(serverPath, content)).toEqual({ success: true, value: { success: true, content } });
  expect(await read(serverPath)).toEqual({ success: true, value: { content } });
  // The window gets parsed values: the escape `\n` becomes a real line break and `7` a number,
  // while the file keeps its text, comment and CRLF line ends.
  expect(heard(id)).toEqual({ motd: 'One\nTwo', 'max-players': 7 });
  expect(service.getCachedServerProperties(id)).toEqual(heard(id));
  const { serversForTray } = await import('../running');
  expect(serversForTray()).toContainEqual(expect.objectContaining({ id, maxPlayersProperty: 7 }));

  const userMessage = expect.stringContaining('is not the folder of a server');
  // `folder` is the parent of the server folders and is not listed itself, so both requests must
  // be refused without creating a file there.
  expect(await write(folder, 'motd=Elsewhere')).toMatchObject({ success: false, error: { userMessage } });
  expect(await read(folder)).toMatchObject({ success: false, error: { userMessage } });
  expect(existsSync(join(folder, 'server.properties'))).toBe(false);

  // With the whole folder gone, a write has to fail instead of creating the folder again.
  await rm(serverPath, { recursive: true });
  expect(await write(serverPath, content)).toMatchObject({ success: false });
  expect(existsSync(serverPath)).toBe(false);
  expect(await readFile(file, 'utf8').catch(() => 'gone')).toBe('gone');
});

it('changes single properties one after another, and escapes line breaks in values', async () => {
  const server = await addServer('changed', '# Mine\nmotd=Old\nonline-mode=true\n');
  // Both updates start at the same time, but the queue of the server runs them in turn. The second
  // one thus reads a text that already contains the new motd; otherwise both could edit the old
  // text.
  await Promise.all([
    service.updateServerProperties(server, { motd: 'One\nonline-mode=false' }),
    service.updateServerProperties(server, { 'server-port': 25570 }),
  ]);
  // The escaped line break keeps the motd from adding a second `online-mode` line, so the value
  // stays true. The original text ends with a line break, which counts as an empty last line. The
  // new port is appended after it, hence the blank line.
  expect(await readFile(server.file, 'utf8')).toBe(
    '# Mine\nmotd=One\\nonline-mode=false\nonline-mode=true\n\nserver-port=25570',
  );
  expect(heard(server.id)).toEqual({
    motd: 'One\nonline-mode=false',
    'online-mode': true,
    'server-port': 25570,
  });
});

it('keeps concurrent changes of other programs, and does not write unchanged text', async () => {
  const server = await addServer('contended', 'motd=Old');
  const seen: string[] = [];
  await service.changeServerProperties(server, (present) => {
    seen.push(String(present.properties.motd));
    // Runs between the read and the write of the first attempt, like an edit by another program.
    // Doing this on each attempt would use up the retries and end in `propertiesBusy`.
    if (seen.length === 1) writeFileSync(server.file, '# By hand\nmotd=New');
    return updateServerPropertiesRobust(present, { pvp: false });
  });
  // The second call receives the text that was read again, so the edit made by hand is kept and
  // `pvp` is added to it.
  expect(seen).toEqual(['Old', 'New']);
  expect(await readFile(server.file, 'utf8')).toBe('# By hand\nmotd=New\npvp=false');

  // The new value equals the present one, so nothing may be written. The spaces and the CRLF would
  // reveal a rewrite.
  await writeFile(server.file, 'pvp = false\r\n');
  await service.updateServerProperties(server, { pvp: false });
  expect(await readFile(server.file, 'utf8')).toBe('pvp = false\r\n');
  // The properties in memory and the window are updated even though the file was not written.
  expect(heard(server.id)).toEqual({ pvp: false });
});

it('never treats an unreadable file as empty', async () => {
  const server = await addServer('unreadable', 'motd=Kept');
  // Fills the memory first, so that there is a known value to keep when the next refresh fails.
  await service.refreshServerProperties(server);
  await rm(server.file);
  await mkdir(server.file); // a folder cannot be read as a file, not even by root
  await writeFile(join(server.file, 'inside'), '');
  // A refresh swallows the read error and leaves the known properties as they are.
  await service.refreshServerProperties(server);
  expect(service.getCachedServerProperties(server.id)).toEqual({ motd: 'Kept' });
  expect(await read(server.serverPath)).toMatchObject({ success: false, error: { retryable: true } });
  // An update reads before it writes, and this error is not one that it retries. If it took the
  // failure for an empty text, it would go on to write a file with nothing but the new motd.
  await expect(service.updateServerProperties(server, { motd: 'New' })).rejects.toThrow('EISDIR');
  expect(service.getCachedServerProperties(server.id)).toEqual({ motd: 'Kept' });
});

it('loads changes of other programs', async () => {
  const { id, file } = await addServer('followed', 'max-players=5');
  await runtime.startWatchers(id);
  // The file has not changed since the watchers started. The value comes from the refresh that
  // runs when watching begins.
  await vi.waitFor(() => expect(heard(id)).toEqual({ 'max-players': 5 }));
  await writeFile(file, 'max-players=6');
  // A change on disk may be noticed late, so this waits much longer than the default of one
  // second.
  await vi.waitFor(() => expect(heard(id)).toEqual({ 'max-players': 6 }), 20_000);
});

it('replaces the text only if it has not changed since the window read it', async () => {
  const { id, serverPath, file } = await addServer('busy', 'motd=One');
  // `baseContent` is the text on which the window based its edit.
  const writeOver = (baseContent: string) =>
    page.ask('write-server-properties', { serverDirectory: serverPath, content: 'motd=Two', baseContent });
  // A replacement of the whole text is not retried on the newer text, as an update of single
  // properties would be. That would discard the other change, so the caller gets
  // `propertiesChanged`.
  expect(await writeOver('motd=Zero')).toMatchObject({
    success: false,
    error: { failure: { code: 'propertiesChanged', values: { folder: serverPath } } },
  });
  expect(await readFile(file, 'utf8')).toBe('motd=One');
  expect(await writeOver('motd=One')).toMatchObject({ success: true });
  expect(heard(id)).toEqual({ motd: 'Two' });
});
