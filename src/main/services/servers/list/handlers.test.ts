/*
 * Drives the server list channels through `ask` and checks both the answers and what they leave
 * behind: the stored list, the watched ids and the requests recorded by the setup. `setup` is
 * replaced before each test, so a test starts from its own channels and adds the servers or files
 * it needs. The folder channels are registered separately, in the last group, because they take
 * the function that opens a path. Failures show up in two shapes: an answer with `success: false`,
 * or a text that starts with `refused: ` when the handler threw.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { registerServerDirectoryHandler } from './folder-handlers';
import { ask, makeFiles, server, setUpChannels } from './testing/setup';

type Setup = Awaited<ReturnType<typeof setUpChannels>>;
let setup: Setup;

// Silences the warnings and errors that the failure cases log on purpose, such as the warning for
// a backup copy with broken JSON.
beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  setup = await setUpChannels();
});

describe('edits', () => {
  beforeEach(() => setup.list.change(() => [server('a', { name: 'Alpha' }), server('b', { name: 'Beta' })]));

  // The columns are the name sent, the name stored, and the message and code of a refusal. 'ALPHA'
  // is accepted because it only clashes with the server's own name, while 'beta' clashes with the
  // other server despite the different case. The number 7 is treated like an empty name.
  it.each<[unknown, string | undefined, string?, string?]>([
    ['  My   server ', 'My-server'],
    ['ALPHA', 'ALPHA'],
    [' ', undefined, 'Server name cannot be empty', 'serverNameMissing'],
    [7, undefined, 'Server name cannot be empty', 'serverNameMissing'],
    ['beta', undefined, 'A server with this name already exists.', 'serverNameTaken'],
  ])('handles the new name %j', async (newName, name, error, code) => {
    const renamed = await ask('rename-server', { serverId: 'a', newName });
    // Sends the same name again after the rename, so in the accepted rows the server already has
    // it and must not count as its own duplicate.
    const updated = await ask('update-server', { serverId: 'a', updates: { name: newName, ram: 2 } });
    // A successful rename answers with the bare list, while `update-server` wraps the list in an
    // object.
    expect(renamed).toMatchObject(
      error ? { success: false, error, failure: { code } } : [{ name }, { name: 'Beta' }],
    );
    // A refused name still comes with the current list, in which the server is called 'Alpha' as
    // before.
    expect(updated).toMatchObject(
      error
        ? { success: false, servers: [{ name: 'Alpha' }, {}] }
        : { success: true, servers: [{ name, ram: 2 }, {}] },
    );
  });

  it('applies changes through a running control service', async () => {
    const change = (serverId: string) => ask('update-server', { serverId, updates: { motd: 'Hello' } });
    setup.running.set('a', 'stop');
    // Both changes succeed, but only `a` is entered in `running`, so the expected requests contain
    // nothing for `b`.
    expect([await change('a'), await change('b')]).toMatchObject([{ success: true }, { success: true }]);
    expect(setup.asked).toEqual(['sync motd of a']);
    setup.running.set('b', 'nothing');
    // The change is saved before the running server is asked. The answer therefore reports a
    // failure and yet carries the new `motd` for both servers.
    expect(await change('b')).toMatchObject({
      success: false,
      error: 'No answer',
      servers: [{ motd: 'Hello' }, { motd: 'Hello' }],
    });
  });

  it('adds each server once', async () => {
    // Two servers come from the group's setup, so `c` is the third. Adding it again must not make
    // a fourth.
    expect(await ask('ADD_SERVER', server('c', { port: 1 }))).toHaveLength(3);
    expect([...setup.watched]).toEqual(['c']);
    expect(await ask('ADD_SERVER', server('c', { ram: 1 }))).toHaveLength(3);
    // The second call had no port, so the port 1 of the first call stays and `ram` is merged in.
    expect((await setup.stored())[2]).toEqual(server('c', { port: 1, ram: 1 }));
    expect(await ask('ADD_SERVER', { id: 'd' })).toBe('refused: A server needs an id and a name');
  });

  it('returns the folder of a server', async () => {
    await setup.list.update('a', { serverPath: setup.place() });
    expect(await ask('get-server-path', 'a')).toEqual({ success: true, serverPath: setup.place() });
    // Server `b` exists but has no folder, which is answered in the same way as an unknown id.
    expect(await ask('get-server-path', 'b')).toMatchObject({ success: false, error: 'Server not found' });
    expect(await ask('check-path-exists', setup.place())).toEqual({ exists: true });
    expect(await ask('check-path-exists', setup.place('missing'))).toEqual({ exists: false });
  });
});

it('reports an unreadable list instead of missing servers', async () => {
  // A folder in the place of the list file makes reading fail with something other than a missing
  // file, which would simply mean that there are no servers yet.
  await mkdir(join(setup.userData, 'servers.json'), { recursive: true });
  const refusal = {
    success: false,
    error: expect.stringContaining('The server list cannot be read'),
    failure: { code: 'serverListUnreadable', values: { detail: expect.any(String) } },
  };
  expect(await ask('get-server-path', 'a')).toEqual(refusal);
  // The handler reads the list once more for its answer. That read fails too, so `servers` falls
  // back to an empty list.
  expect(await ask('update-server', { serverId: 'a', updates: {} })).toEqual({ ...refusal, servers: [] });
  expect(await ask('REMOVE_SERVER', 'a')).toEqual(refusal);
  expect(await ask('delete-server-by-path', setup.place('a'))).toEqual(refusal);
});

describe('copies of the list', () => {
  // Writes a text as it is, which allows broken JSON, and turns anything else into JSON. Returns
  // the full path, since the channels expect that and not a name.
  const put = async (name: string, content: unknown) => {
    await makeFiles(join(setup.userData, name));
    await writeFile(
      join(setup.userData, name),
      typeof content === 'string' ? content : JSON.stringify(content),
    );
    return join(setup.userData, name);
  };
  // `there` points to the folder of the setup, and `gone` to one that the tests do not create.
  // Only the first kind survives the filter for existing folders.
  const there = (id: string) => server(id, { serverPath: setup.place() });
  const gone = (id: string) => server(id, { serverPath: setup.place('gone') });

  // The contents are functions because `gone` needs `setup`, which is not yet assigned when the
  // table is built.
  it.each<[string, () => unknown, string]>([
    ['an object', () => ({}), 'Backup file contains invalid data'],
    ['nothing', () => [], 'Backup file is empty'],
    ['servers without folders', () => [gone('a'), server('b')], 'No servers found with valid paths'],
    ['half a list', () => '[{', 'failed: '],
  ])('returns the reason why a copy with %s cannot be used', async (_case, content, message) => {
    const path = await put('servers_backup.json', content());
    // Both channels check a copy in the same way. Only the code for broken JSON differs between
    // them, so the test compares just its beginning.
    for (const channel of ['preview-backup-content', 'recover-from-specific-backup']) {
      expect(await ask(channel, path)).toMatchObject({
        success: false,
        message: expect.stringContaining(message),
        failure: { code: expect.stringMatching(/^list/) },
      });
    }
    // A copy without usable servers does not count as a backup, even though the file exists.
    expect(await ask('check-for-backup-files')).toEqual({ hasBackups: false, backupCount: 0 });
    expect(await ask('recover-servers-from-backup')).toMatchObject({
      success: false,
      message: 'No valid backup files found',
    });
  });

  it('shows and restores servers with existing folders', async () => {
    await setup.list.change(() => [server('new')]);
    // This copy comes first in the order of recovery but has no existing folder, so recovery has
    // to pass over it and use the second one.
    await put('servers_backup.json', [gone('a')]);
    const path = await put('servers_backup_2.json', [there('a'), gone('b'), there('c')]);
    expect(await ask('get-available-backups')).toMatchObject([
      { name: 'servers_backup.json', serverCount: 0, isValid: false },
      {
        name: 'servers_backup_2.json',
        path,
        serverCount: 2,
        isValid: true,
        lastModified: expect.stringMatching(/Z$/),
      },
    ]);
    // Two copies are listed, but only the valid one is counted.
    expect(await ask('check-for-backup-files')).toEqual({ hasBackups: true, backupCount: 1 });
    const filtered = '(1 servers with missing paths filtered out)';
    expect(await ask('preview-backup-content', path)).toMatchObject({
      message: `Preview loaded: 2 servers ${filtered}`,
      servers: [{ id: 'a', isModpack: false }, { id: 'c' }],
    });
    // The preview must leave the stored list alone.
    expect(await setup.stored()).toEqual([server('new')]);
    expect(await ask('recover-servers-from-backup')).toMatchObject({
      success: true,
      missing: 1,
      message: `Recovered 2 servers from servers_backup_2.json ${filtered}`,
    });
    // Recovery replaces the list instead of merging into it: 'new' is gone, and so is `b`, whose
    // folder is missing.
    expect(await setup.stored()).toEqual([there('a'), there('c')]);
    expect([...setup.watched]).toEqual(['a', 'c']);
  });

  it('refuses any other file', async () => {
    // The content would be usable, so the refusal can only come from the file name. The second
    // request has a permitted name, but no such file was written.
    const path = await put('other.json', [there('a')]);
    const refusal = { success: false, failure: { code: 'listBackupNotThere' } };
    expect(await ask('recover-from-specific-backup', path)).toMatchObject(refusal);
    expect(await ask('preview-backup-content', join(setup.userData, 'servers_backup.json'))).toMatchObject(
      refusal,
    );
  });
});

describe('folders', () => {
  let opened: string[];
  let openPath: (path: string) => Promise<void>;
  beforeEach(() => {
    opened = [];
    openPath = async (path) => void opened.push(path);
    // The extra arrow function looks up `openPath` at each call. Passing the variable itself would
    // fix the first function, and the replacements made inside a test would have no effect.
    registerServerDirectoryHandler({ openPath: (path) => openPath(path) });
  });

  it('checks whether a folder is allowed for servers', async () => {
    const label = async (path: unknown) =>
      ((await ask('validate-server-directory-path', path)) as { label?: string }).label;
    expect(await label('')).toBe('Invalid path');
    expect(await label('servers')).toBe('Path must be absolute');
    expect(await label(setup.place('OneDrive'))).toBe('Cloud-synced folder');
    expect(await ask('validate-server-directory-path', setup.place('servers', 'new'))).toEqual({ ok: true });
  });

  it('lists the folders in a folder', async () => {
    await makeFiles(
      setup.place('x', 'b', '1'),
      setup.place('x', 'C', '1'),
      setup.place('x', 'a', '1'),
      setup.place('x', 'file'),
    );
    // Capital letters sort before small ones, so 'C' precedes 'a'. The plain file is left out.
    expect(await ask('get-existing-servers', setup.place('x'))).toEqual(['C', 'a', 'b']);
    // A file, a missing folder, a relative path and no path at all give an empty list instead of a
    // refusal.
    for (const path of [setup.place('x', 'file'), setup.place('missing'), 'x', undefined]) {
      expect(await ask('get-existing-servers', path)).toEqual([]);
    }
  });

  it('opens folders, but no executable files', async () => {
    await makeFiles(setup.place('x', 'run.sh'));
    expect(await ask('open-folder', setup.place('x'))).toEqual({ success: true });
    // The script exists, yet it gets the same answer as a missing folder.
    for (const path of [setup.place('x', 'run.sh'), setup.place('gone')]) {
      expect(await ask('open-folder', path)).toContain(`refused: ${path} is not there. If it lies on`);
    }
    expect(opened).toEqual([setup.place('x')]);
    openPath = () => Promise.reject(new Error('No file manager'));
    expect(await ask('open-folder', setup.place('x'))).toContain(
      `refused: No program on this computer could open ${setup.place('x')}.`,
    );
    // This promise never settles. The channel must answer anyway, or the window would wait
    // forever.
    openPath = () => new Promise(() => {});
    expect(await ask('open-folder', setup.place('x'))).toEqual({ success: true });
  });

  it('joins paths', async () => {
    expect(await ask('join-path', 'a', '..', 'b')).toBe('b');
    expect(await ask('join-path')).toBe(
      'refused: Failed to join paths: At least one path segment is required',
    );
    expect(await ask('join-path', 'a', 1)).toBe(
      'refused: Failed to join paths: All path segments must be strings',
    );
  });
});
