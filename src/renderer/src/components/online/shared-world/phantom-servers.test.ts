/*
 * Checks with small handmade rows which shared servers are listed as missing on this computer, how
 * gaps in their data are filled, and which server type is used for the setup. The functions under
 * test get all their input as arguments, so no store or host is needed.
 */
import { describe, expect, it } from 'vitest';
import type { CacheSnapshot, CacheUser, MultihostMembershipRow } from '#shared/types/backend-rows';
import { derivePhantomServerList, setupTypeOf } from './phantom-servers';

/**
 * Derives `is_owner` from the role, so that the two cannot contradict each other in a test.
 */
const member = (server_id: string, user_id: string, role = 'member'): MultihostMembershipRow => ({
  server_id,
  user_id,
  role,
  is_owner: role === 'owner',
});

/**
 * `change` is spread last, so a case can also remove the user by passing `undefined`.
 */
const snapshot = (change: Partial<CacheSnapshot>) => ({
  user: { id: 'finn' } as CacheUser,
  servers: [],
  multihost_servers: [],
  multihost_server_users: [],
  ...change,
});

describe('shared servers that are not on this computer', () => {
  // Finn has "isle" twice, which must give one entry, and "cove" only as a guest, which must give
  // none.
  const memberships = [
    member('isle', 'mara', 'owner'),
    member('isle', 'finn'),
    member('cove', 'finn', 'guest'),
    member('hill', 'finn', 'owner'),
    member('isle', 'finn'),
  ];
  // Each row holds the case name, the change to the snapshot, the local servers and the expected
  // ids.
  it.each([
    ['those of which the user is a member, once each', {}, [], ['isle', 'hill']],
    ['none without an account', { user: undefined }, [], []],
    ['not those that are here', {}, [{ supabaseLocalServerId: 'isle', supabaseUserId: 'finn' }], ['hill']],
    [
      'also those that another account has brought here',
      {},
      [{ supabaseLocalServerId: 'isle', supabaseUserId: 'mara' }],
      ['isle', 'hill'],
    ],
  ])('are %s', (_case, change, localServers, ids) => {
    const rows = snapshot({ multihost_server_users: memberships, ...change });
    expect(derivePhantomServerList(rows, localServers).map(({ id }) => id)).toEqual(ids);
  });

  it('are described by the data in the cloud, even if it is incomplete', () => {
    const entry = (key: string, value: unknown) => JSON.stringify({ key, value });
    // The first three items have no usable key and must be skipped. Of the two `ram_mb` entries
    // the later one wins. The text 'true', the list with a 7 in it and the loader "Ocean" must
    // each be dropped.
    const metadata = [
      '',
      'no JSON',
      '{"value":1}',
      entry('ram_mb', '512'),
      entry('ram_mb', '4096'),
      entry('enable_nogui', 'true'),
      entry('jvm_args_json', '["-Xmn1G",7]'),
      entry('selected_plugins_json', '[{"name":"map"}]'),
      entry('server_type', 'Fabric'),
      entry('loader_type', 'Ocean'),
    ];
    const rows = snapshot({
      multihost_servers: [{ id: 'a1b2c3d4e5', metadata }],
      multihost_server_users: [member('a1b2c3d4e5', 'mara', 'owner'), member('a1b2c3d4e5', 'finn')],
    });
    // `toEqual` ignores properties that are undefined, so the dropped settings need not be listed.
    // The name uses the first eight characters of the id.
    expect(derivePhantomServerList(rows, [])).toEqual([
      {
        id: 'a1b2c3d4e5',
        name: 'Server a1b2c3d4...',
        version: 'Unknown',
        serverType: 'Fabric',
        owner: 'mara',
        isOwn: false,
        ramMb: 4096,
        selectedPlugins: [{ name: 'map' }],
      },
    ]);
  });

  it.each([
    ['Paper', undefined, [], 'paper', false],
    ['Better MC', 'forge', [], 'forge', true],
    ['Unknown', undefined, [], 'fabric', true],
    ['quilt', undefined, [{ type: 'Modpack' }], 'quilt', true],
  ])('are set up with a known server type: %s', (serverType, loaderType, requiredMods, type, isModpack) => {
    // "Better MC" is no known type, so its loader "forge" is used. "Unknown" has no loader and
    // becomes "fabric". "quilt" is known, but a required mod marks it as a modpack.
    expect(setupTypeOf({ serverType, loaderType, requiredMods })).toMatchObject({
      serverType: type,
      isModpack,
    });
  });
});
