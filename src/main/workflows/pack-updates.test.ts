/*
 * Takes one server through the life of a pack: Mara creates it from the first version, shares it
 * with Ilja, updates it to the second version and restores a backup of the first. Each kind of
 * pack supplies a pair of versions, and each version carries its files together with the facts
 * that must hold after a start. The nested helper checks these facts on either host, so the order
 * of its calls is the scenario itself. The backup must exist before the update, and Ilja must have
 * played version 2 before the restore.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import {
  create,
  type Files,
  forgeFiles,
  modsOf,
  neoForgeFiles,
  openCreator,
  packFile,
  requestFor,
  shareWithIlja,
  starts,
} from './testing/pack-servers';
import { type Host, works } from './testing/shared-hosts';

/** A version of a pack, and what the server's record says when it runs. */
interface Version {
  readonly files: Files;
  readonly runs: object;
  /** The end of the server's jar, if the application has installed it. */
  readonly jar?: string;
}

/**
 * The versions come from a function, so that the downloads for a pack begin when its test runs and
 * not when the tests are collected.
 */
interface Kind {
  readonly what: string;
  readonly versions: () => Promise<readonly [Version, Version]>;
}

/** A pack for players lists its files, and has folders that are copied over them. */
function clientPack(version: string, game: string, loader: string): Version {
  const index = {
    formatVersion: 1,
    game: 'minecraft',
    name: 'Lamps',
    versionId: version,
    dependencies: { minecraft: game, 'fabric-loader': loader },
    files: [],
  };
  // The names of the mods contain the version, so a leftover lamps-1.jar would show up beside
  // lamps-2.jar after the update. The config file keeps its name and must be overwritten instead.
  return {
    runs: { serverType: 'fabric', version: game, loaderVersion: loader },
    jar: `fabric ${game} ${loader}`,
    files: {
      'modrinth.index.json': JSON.stringify(index),
      [`overrides/mods/lamps-${version}.jar`]: version,
      [`overrides/mods/only-${version}.jar`]: version,
      'overrides/config/lamps.toml': version,
      'overrides/stand-in.properties': `version=${game}`,
      'client-overrides/options.txt': 'fov:90',
    },
  };
}

/** Notes what it has installed in a file that the members of a shared world share. */
const STARTER = `#!/usr/bin/env bash
source "variables.txt"
name=neoforge-$MODLOADER_VERSION-installer.jar
if ! [ -d libraries ] || ! grep -q $MODLOADER_VERSION installed.lock; then
  curl -sSfO ADDRESS/$MODLOADER_VERSION/$name && java -jar $name --installServer
  echo $MODLOADER_VERSION > installed.lock
fi
java @user_jvm_args.txt @libraries/net/neoforged/neoforge/$MODLOADER_VERSION/unix_args.txt nogui
`;

/**
 * Sets no jar, because the starter of the pack installs the loader itself. It does so again when
 * the lock lacks the version: after the update from 21.1.5 to 21.1.77, grep finds no match and the
 * new installer runs.
 */
const serverPack = (version: string, loader: string): Version => ({
  runs: { serverType: 'neoforge', version: '1.21.1', loaderVersion: loader },
  files: {
    'variables.txt': `MINECRAFT_VERSION=1.21.1\nMODLOADER=NeoForge\nMODLOADER_VERSION=${loader}\n`,
    'start.sh': STARTER.replace('ADDRESS', `${neoForgeFiles.url}/releases/net/neoforged/neoforge`),
    [`mods/lamps-${version}.jar`]: version,
    [`mods/only-${version}.jar`]: version,
    'config/lamps.toml': version,
  },
});

/**
 * Installs only if the jar of exactly this version is missing. With loader 14.23.5.2860 the script
 * looks for forge-1.12.2-14.23.5.2860.jar, so the jar of build 2859 does not prevent the new
 * installation.
 */
const OLD_STARTER = `#!/bin/sh
jar=forge-1.12.2-VERSION
[ -e $jar.jar ] || java -jar $jar-installer.jar --installServer || exit 1
exec java -Dlog4j.configurationFile=log4j2_112-116.xml -jar $jar.jar nogui
`;

async function oldPack(version: string, loader: string): Promise<Version> {
  const jar = `forge-1.12.2-${loader}-installer.jar`;
  const answer = await fetch(`${forgeFiles.url}/net/minecraftforge/forge/1.12.2-${loader}/${jar}`);
  // The installer stays a Buffer behind the cast, because decoding it to text would damage the
  // jar.
  return {
    runs: { serverType: 'forge', version: '1.12.2', loaderVersion: `1.12.2-${loader}` },
    files: {
      [jar]: Buffer.from(await answer.arrayBuffer()) as unknown as string,
      'ServerStart.sh': OLD_STARTER.replace('VERSION', loader),
      [`mods/lamps-${version}.jar`]: version,
      [`mods/only-${version}.jar`]: version,
      'config/lamps.toml': version,
      'stand-in.properties': 'version=1.12.2',
    },
  };
}

const kinds: readonly Kind[] = [
  {
    what: 'for players, with a newer game',
    versions: async () => [clientPack('1', '1.20.1', '0.16.14'), clientPack('2', '1.21.1', '0.17.3')],
  },
  { what: 'with a starter', versions: async () => [serverPack('1', '21.1.5'), serverPack('2', '21.1.77')] },
  {
    what: 'with an old installer',
    versions: async () => [await oldPack('1', '14.23.5.2859'), await oldPack('2', '14.23.5.2860')],
  },
];

/**
 * Other mods in the folder do not count, so the comparison covers exactly what the pack brings.
 */
const packModsOf = (host: Host, id: string) => modsOf(host, id).filter((name) => /lamps|only/.test(name));
const read = (host: Host, id: string, path: string) => readFileSync(join(host.folder, id, path), 'utf8');

it.each(kinds)(
  'a server from a pack $what is updated, restored and hosted by friends',
  async ({ versions }) => {
    const [one, two] = await versions();
    const mara = await openCreator();
    const name = 'Lamps';
    // Takes the folder beside the id, because Ilja's copy lies in the folder cove while its id
    // comes from sharing.
    const runs = async (
      host: Host,
      id: string,
      folder: string,
      version: Version,
      mods: string,
      options?: { readonly downloadBeforeStart: boolean },
    ) => {
      await starts(host, id, host.start(id, options));
      expect(await host.list.getServerRecord(id)).toMatchObject(version.runs);
      expect(packModsOf(host, folder)).toEqual([`lamps-${mods}.jar`, `only-${mods}.jar`]);
      expect(read(host, folder, 'config/lamps.toml')).toBe(mods);
      if (version.jar) expect(read(host, folder, 'server.jar').endsWith(version.jar)).toBe(true);
      await host.stop(id);
    };
    const request = await requestFor(mara, name, await packFile(mara, 'One.zip', one.files));
    const created = await create(mara, request);
    // After a failure the left side is a text with the answer and the log instead of true, so the
    // assertion prints the reason.
    expect(created.success || JSON.stringify([created, mara.runtime.getLogCacheForServer(name)])).toBe(true);
    await mara.ask('sync-server-mod-files', { serverId: name });
    await mara.stop(name);
    const { ilja, serverId } = await shareWithIlja(mara, name);
    await runs(ilja, serverId, 'cove', one, '1');
    const backup: { readonly path: string } = JSON.parse(await mara.ask<string>('create-backup', name));

    const update = { serverId: name, zipPath: await packFile(mara, 'Two.zip', two.files) };
    expect(await mara.ask('cf-extract-pack-to-server', update)).toEqual(works);
    await runs(mara, name, name, two, '2');
    // Ilja's folder still holds version 1 from his first game, so this passes only if the update
    // has reached the shared world and his old mods are gone.
    await runs(ilja, serverId, 'cove', two, '2');

    expect(await mara.ask('restore-backup', backup.path, name)).toMatchObject(works);
    // The shared world now holds version 2 from Ilja's game, so a download before this start could
    // undo the restore.
    await runs(mara, name, name, one, '1', { downloadBeforeStart: false }); // Ilja has played meanwhile
  },
);
