/*
 * Checks the pure conversions between stored rows, server records and changes from the window,
 * without touching a disk. Each table row pairs an input with the full record or address expected
 * from it, so a new rule for old data usually needs just one more row. Reading, accepting changes
 * and resolving the public address are tested separately, the last with a small lookup in place of
 * the real tunnels.
 */
import { expect, it } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { changeFromWindow, serverFromRow } from './rows';
import { resolveServerUrl } from './server-url';

/**
 * Supplies the id and name without which `serverFromRow` returns undefined, so each case lists
 * just the fields it is about.
 */
const read = (fields: object) => serverFromRow({ id: 'a', name: 'A', ...fields });
/**
 * `mcVersion` is copied from the version of the server, so this constant fits only cases whose
 * version is 1.12.2.
 */
const legacyModpack = {
  type: 'modpack',
  source: 'legacy',
  id: 'legacy-modpack',
  name: 'Modpack',
  projectId: '',
  mcVersion: '1.12.2',
  fileName: 'Modpack',
};

// In the tunnel case, adding `a` as the main Java tunnel first sets `mainJava` of `b` to false.
// Adding `c` then changes no other link, because none was the main Bedrock tunnel. In the case of
// wrong types, "4096" becomes 4096, but "many" becomes NaN and is dropped.
it.each<[string, object, object]>([
  [
    'a modpack was a type of its own',
    { serverType: ' ModPack', loaderType: 'Forge', version: '1.12.2' },
    { serverType: 'forge', version: '1.12.2', required_mods: [legacyModpack] },
  ],
  [
    'a modpack was only marked',
    {
      serverType: 'quilt',
      isModpack: true,
      version: '1.12.2',
      required_mods: [{ type: 'mod', id: 'sodium' }],
    },
    { serverType: 'quilt', version: '1.12.2', required_mods: [{ type: 'mod', id: 'sodium' }, legacyModpack] },
  ],
  [
    'a modpack that is listed stays alone',
    { isModpack: true, required_mods: [{ type: 'ModPack', id: 'x' }] },
    { required_mods: [{ type: 'ModPack', id: 'x' }] },
  ],
  [
    'tunnels had fields of their own',
    { javaPlayitTunnelId: 'a', bedrockPlayitTunnelId: 'c', tunnels: [{ tunnelId: 'b', mainJava: true }] },
    {
      tunnels: [
        { tunnelId: 'b', mainJava: false },
        { tunnelId: 'a', mainJava: true, mainBedrock: false },
        { tunnelId: 'c', mainJava: false, mainBedrock: true },
      ],
    },
  ],
  [
    'a tunnel that is linked already is not linked twice',
    { javaPlayitTunnelId: 'b', tunnels: [{ tunnelId: 'b' }] },
    { tunnels: [{ tunnelId: 'b' }] },
  ],
  [
    'obsolete fields are removed, those of a later version stay',
    { isModrinth: true, modpackSlug: 'x', hasCustomStartScript: true, shader: { on: null } },
    { shader: { on: null } },
  ],
  [
    'wrong types count as absent',
    {
      serverPath: 5,
      ram: '4096',
      port: 'many',
      jvmArgs: '-Xmx1G',
      tunnels: [null, 'b', { tunnelId: 7 }, { tunnelId: 'c' }],
      required_mods: { type: 'mod' },
      vezorivariveContentEnabled: 'true',
      nextAutoBackup: null,
      resourcePack: [],
    },
    { ram: 4096, tunnels: [{ tunnelId: 'c' }], nextAutoBackup: null },
  ],
])('reads the records of other versions: %s', (_case, stored, server) => {
  // The strict comparison also fails for a key that is present with the value undefined, so
  // dropped fields must really be gone.
  expect(read(stored)).toStrictEqual({ id: 'a', name: 'A', ...server });
});

it.each([null, 'server', [], { id: 'a' }, { id: '', name: 'A' }, { id: 'a', name: 5 }])(
  'does not read %j as a server',
  (entry) => expect(serverFromRow(entry)).toBeUndefined(),
);

it('accepts only editable fields from the window', () => {
  const updates = { ram: 2048, icon: null, id: 'b', serverPath: '/', backupPath: '/', modpackName: 'x' };
  // The null of `icon` comes back as undefined, which removes the field. `modpackName` also comes
  // back as undefined, which `toEqual` treats like a missing key.
  expect(changeFromWindow(updates)).toEqual({ ram: 2048, icon: undefined });
  // One invalid value rejects the whole change, including the valid `ram`.
  expect(() => changeFromWindow({ ram: 2048, jvmArgs: '-Xmx1G' })).toThrow('Invalid value for "jvmArgs"');
});

it.each<[string, Partial<StoredServer>, string | undefined]>([
  ['no address without a main tunnel', { server_url: 'old', tunnels: [{ tunnelId: 'java' }] }, undefined],
  [
    'the main Java tunnel comes first',
    {
      tunnels: [
        { tunnelId: 'bedrock', mainBedrock: true },
        { tunnelId: 'java', mainJava: true },
      ],
    },
    'j.example:25565',
  ],
  ['else the main Bedrock tunnel', { tunnels: [{ tunnelId: 'bedrock', mainBedrock: true }] }, 'b.example'],
  [
    'Bedrock players have one port for NetherNet',
    { tunnels: [{ tunnelId: 'nethernet', mainBedrock: true }] },
    'n.example:19132',
  ],
  [
    'an unknown tunnel changes nothing',
    { server_url: 'old', tunnels: [{ tunnelId: 'x', mainJava: true }] },
    'old',
  ],
])('gives a server its public address: %s', (_case, server, url) => {
  // The id `x` is left out on purpose, so its lookup gives undefined and the old address must
  // stay. A `portStart` of 0 must add no port, and the 4000 of `nethernet` must give way to 19132.
  const tunnels: Record<string, object> = {
    java: { domain: 'j.example', portStart: 25565 },
    bedrock: { domain: 'b.example', portStart: 0 },
    nethernet: { tunnelType: 'nethernet', domain: 'n.example', portStart: 4000 },
  };
  expect(resolveServerUrl({ id: 'a', name: 'A', ...server }, (id) => tunnels[id])).toBe(url);
});
