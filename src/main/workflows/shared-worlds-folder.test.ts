/*
 * Lets two hosts take turns on one shared world and checks which files reach the other host's
 * folder through the cloud. The tests get their pair from shareCove; Mara's copy is addressed as
 * 'cove' and Ilja's by serverId. A turn is a start that must match works, a diary text written or
 * read, and a stop, after which a start on the other host has to bring the newest text. The order
 * of the turns therefore matters, and some tests act between a stop and settled(), before the
 * upload is known to have ended.
 */
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { putFiles } from '#node/folders/testing/files';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import {
  cloud,
  type Host,
  moveServer,
  notesOf,
  play,
  read,
  shareCove,
  transfersOf,
  works,
  worldOf,
  write,
} from './testing/shared-hosts';

interface NoteOfCopy {
  readonly code: string;
  readonly values: { readonly folder?: string };
}

/**
 * Looks at the last upload in the list, so that one from an earlier evening cannot satisfy it, and
 * polls every 10 ms because the phase may pass quickly.
 */
const isPacking = (host: Host) =>
  vi.waitFor(
    () =>
      expect(transfersOf(host).findLast(({ direction }) => direction === 'upload')?.phase).toBe(
        'compressing',
      ),
    { timeout: 20_000, interval: 10 },
  );

it('files that the application changes do not count as played, and a moved folder still uploads its changes', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  await ilja.stop(serverId);
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'an evening of Mara');
  // The jar has the same bytes on both hosts, while the icon text tells Mara's later version
  // ('spring') from the one both start with ('winter').
  const put = (host: Host, icon: string) => {
    mkdirSync(join(host.folder, 'cove/mods'), { recursive: true });
    writeFileSync(join(host.folder, 'cove/mods/lantern.jar'), 'the same jar');
    writeFileSync(join(host.folder, 'cove/server-icon.png'), icon);
  };
  put(mara, 'winter');
  const geyser = (host: Host) => join(host.folder, 'cove/plugins/Geyser-Spigot/config.yml');
  mkdirSync(dirname(geyser(mara)), { recursive: true });
  writeFileSync(geyser(mara), 'nxs:\n  token: key-of-mara\n');
  await mara.stop('cove');
  // Ilja's folder gets the files by hand while his server is stopped. They must not count as an
  // evening of his own, so the state still has to become cloud_ahead with a download allowed.
  put(ilja, 'winter');
  const askState = () => ilja.ask('GET_MULTIHOST_SYNC_STATE', { serverId });
  await vi.waitFor(async () =>
    expect(await askState()).toMatchObject({ syncRelation: 'cloud_ahead', canDownload: true }),
  );
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('an evening of Mara');
  // The config travels with the other files, but the token in Mara's copy must not arrive with it.
  expect(readFileSync(geyser(ilja), 'utf8')).toBe("nxs:\n  token: ''\n");
  await ilja.stop(serverId);

  await ilja.list.updateServerInList(serverId, { icon: 'data:image/png;base64,winter' });
  expect(await mara.start('cove')).toMatchObject(works);
  put(mara, 'spring');
  write(mara, 'another evening of Mara');
  writeFileSync(join(mara.folder, 'cove/world/large.dat'), randomBytes(64 * 1024 * 1024)); // takes a while to compress
  // Stops through the runtime instead of mara.stop, since the test has to act again before the
  // upload ends. isPacking then makes sure that the move falls into the compression.
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  await isPacking(mara);
  const folder = await moveServer(mara, 'cove', 'elsewhere');
  expect(folder).toBe(join(mara.folder, 'elsewhere/cove'));
  expect(readFileSync(join(folder, 'world/diary.txt'), 'utf8')).toBe('another evening of Mara');
  // The move must not cut the upload short: once it has settled, the world has no host, and Ilja's
  // start brings the diary written before the move.
  await mara.settled();
  expect(await worldOf(id)).toMatchObject({ host: null });
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('another evening of Mara');
  expect(await ilja.list.getServerRecord(serverId)).not.toHaveProperty('icon'); // the card shows the new one

  // The owner, who no longer has a copy, tries to end the group while a member plays.
  expect(await mara.list.removeServerByIdMain('cove')).toMatchObject(works);
  const giveUp = () => mara.ask(IPC_CHANNELS.CLOUD_LEAVE_PHANTOM_SERVER, { serverId: id });
  expect(await giveUp()).toMatchObject({ success: false, failure: { code: 'hostedElsewhere' } });
  expect(ilja.runtime.getCachedServerStatus(serverId)?.status).toBe('online');
  await ilja.stop(serverId);
  // Has to be checked before the second attempt, which succeeds and removes the world. Up to here
  // the refused attempt must not have sent a DELETE.
  expect(
    cloud.requests.filter(({ method, path }) => method === 'DELETE' && /\/servers\?/.test(path)),
  ).toEqual([]);
  expect(await giveUp()).toEqual(works);
  expect(await worldOf(id)).toBeUndefined();
});

it('a new preparation keeps the worlds in the folder, however level-name is written', async () => {
  const { mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  await ilja.stop(serverId);
  const place = (name: string) => join(mara.folder, 'cove', name);
  // Read once, with the level-name line blanked, so that each pass appends one spelling to the
  // same base and nothing is left from the pass before.
  const settings = readFileSync(place('server.properties'), 'utf8').replace(/^level-name=.*$/m, '');
  // The second entry names prepared.txt, a file this test never puts into the folder. A start that
  // meets such a history must still open the existing world for both spellings, 'world/' and
  // '.world'.
  const missing = [{ schemaVersion: 1, prepareBaselineMs: Date.now() }, { relPath: 'prepared.txt' }];
  for (const name of ['world/', '.world']) {
    mkdirSync(place('vezorivarive'), { recursive: true });
    writeFileSync(
      place('vezorivarive/file-change-history.jsonl'),
      missing.map((line) => JSON.stringify(line)).join('\n'),
    );
    writeFileSync(place('server.properties'), `${settings}\nlevel-name=${name}\n`);
    expect(await mara.start('cove')).toMatchObject(works);
    expect(read(mara)).toBe('an evening of Ilja');
    await mara.stop('cove');
  }
});

it('an evening is uploaded although the clock was set back and a plugin keeps old times', async () => {
  const { mara, ilja, serverId } = await shareCove();
  const place = (path: string) => join(mara.folder, 'cove', path);
  putFiles(place(''), { 'arena/level.dat': 'an arena' });
  await play(mara, 'cove', 'the first evening');
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'the second evening');
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  const hourAgo = new Date(Date.now() - 3600_000);
  // Both level.dat files now look an hour old (3,600,000 ms), which is before the second evening
  // began. Comparing these times with the start would find nothing played, yet Ilja must receive
  // that evening.
  for (const level of ['world/level.dat', 'arena/level.dat']) utimesSync(place(level), hourAgo, hourAgo);
  await mara.settled();
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('the second evening');
  await ilja.stop(serverId);
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.stop('cove');
});

it('members can play without a mod that was never uploaded, but not without one that was', async () => {
  const { mara, ilja, serverId } = await shareCove();
  await play(ilja, serverId, 'an evening of Ilja');
  const lantern = { type: 'mod', source: 'local', id: 'lantern', name: 'Lantern', fileName: 'lantern.jar' };
  putFiles(join(mara.folder, 'cove'), { 'mods/lantern.jar': 'a jar' });
  await mara.list.updateServerInList('cove', { required_mods: [lantern] });
  const hasLantern = async () =>
    expect(await ilja.list.getServerRecord(serverId)).toMatchObject({ required_mods: [lantern] });
  // The requirement reaches Ilja's record while the jar is still waiting for Mara's next turn. His
  // play below has to work in exactly this state.
  await vi.waitFor(hasLantern, 15_000);
  await play(ilja, serverId, 'an evening without lanterns');
  // This turn uploads the jar and Ilja's next one fetches it. From then on its absence blocks his
  // start.
  await play(mara, 'cove', 'an evening with lanterns');
  await play(ilja, serverId, 'another one');
  const jar = join(ilja.folder, 'cove/mods/lantern.jar');
  expect(readFileSync(jar, 'utf8')).toBe('a jar');
  rmSync(jar);
  expect(await ilja.start(serverId)).toMatchObject({ failure: { code: 'requiredModsMissing' } });
  await ilja.settled();
  // The jar missing from Ilja's folder must not be taken for a removal that spreads to Mara's.
  await play(mara, 'cove', 'an evening with lanterns again');
  expect(readFileSync(join(mara.folder, 'cove/mods/lantern.jar'), 'utf8')).toBe('a jar');
});

it('a renamed world that was not uploaded yet does not lead to an empty one', async () => {
  const { mara, ilja, serverId } = await shareCove();
  await play(ilja, serverId, 'an evening of Ilja');
  const settings = (host: Host) => join(host.folder, 'cove/server.properties');
  const copies = [
    [mara, 'cove'],
    [ilja, serverId],
  ] as const;
  for (const [host, id] of copies) {
    // Writes the name out, so that the replacement below has a '=world' to find. The watchers are
    // started by hand because the changed setting must reach Ilja while neither server runs.
    appendFileSync(settings(host), '\nlevel-name=world\n');
    await host.runtime.startWatchers(id);
  }
  await play(mara, 'cove', 'an evening of Mara');
  renameSync(join(mara.folder, 'cove/world'), join(mara.folder, 'cove/castle'));
  writeFileSync(settings(mara), readFileSync(settings(mara), 'utf8').replace('=world', '=castle'));
  await vi.waitFor(() => expect(readFileSync(settings(ilja), 'utf8')).toContain('=castle'), 20_000);
  // Ilja now has the new name but not the castle folder, which goes up only with Mara's next turn.
  // Starting here would create an empty world, so it must be refused.
  expect(await ilja.start(serverId)).toMatchObject({ failure: { code: 'sharedWorldRenamed' } });
  await ilja.settled();
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.stop('cove');
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(readFileSync(join(ilja.folder, 'cove/castle/diary.txt'), 'utf8')).toBe('an evening of Mara');
  await ilja.stop(serverId);
});

it('files that a member adds before the first start reach the others', async () => {
  const { mara, ilja, serverId } = await shareCove();
  const place = ({ folder }: Host, path: string) => join(folder, 'cove', path);
  const lantern = { type: 'mod', source: 'local', id: 'lantern', name: 'Lantern', fileName: 'lantern.jar' };
  const added = {
    'mods/lantern.jar': 'a jar',
    'config/lantern.toml': 'bright=true',
    'server-icon.png': 'icon',
  };
  putFiles(place(ilja, ''), { ...added, 'world/datapacks/mills/pack.mcmeta': '{}' });
  await ilja.list.updateServerInList(serverId, { required_mods: [lantern] });
  await play(ilja, serverId, 'an evening with lanterns');
  expect(await ilja.list.getServerRecord(serverId)).toMatchObject({ required_mods: [lantern] });
  // Files inside the world make room for the version in the cloud.
  const [{ code = '', values = {} } = {}] = notesOf(ilja) as readonly NoteOfCopy[];
  expect(code).toBe('unsentPlayKept');
  expect(existsSync(join(values.folder ?? '', 'world/datapacks/mills/pack.mcmeta'))).toBe(true);

  expect(await mara.start('cove')).toMatchObject(works);
  // Reads the three files outside the world back from Mara's folder; a missing one throws, and a
  // changed one fails the comparison.
  const found = Object.keys(added).map((path) => [path, readFileSync(place(mara, path), 'utf8')]);
  expect(Object.fromEntries(found)).toEqual(added);
  await mara.stop('cove');
});
