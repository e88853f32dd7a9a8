import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { extractZip } from '#node/archive';
import {
  catalogue,
  create,
  type Files,
  forgeFiles,
  mods,
  modsOf,
  neoForgeFiles,
  openCreator,
  packFile,
  requestFor,
  shareWithIlja,
  starts,
} from './testing/pack-servers';
import { works } from './testing/shared-hosts';

/**
 * `$NEOFORGE_VERSION` has no braces, so it stays in the text and is filled in by the shell. In the
 * script below, only `${...}` is filled in here.
 */
const RUN_MODULES =
  'java @user_jvm_args.txt @libraries/net/neoforged/neoforge/$NEOFORGE_VERSION/unix_args.txt nogui';

/** A script that fetches loader and mods, asks for the licence, and then starts the game. */
const starter = (loader: string, lamps: string) => `#!/bin/bash
set -e
NEOFORGE_VERSION=${loader}
if [ ! -d libraries/net/neoforged/neoforge/$NEOFORGE_VERSION ]; then
  name=neoforge-$NEOFORGE_VERSION-installer.jar
  curl -sSfO ${neoForgeFiles.url}/releases/net/neoforged/neoforge/$NEOFORGE_VERSION/$name
  java -jar $name --installServer
  echo "the game without mods" > server.jar
fi
if [ ! -e mods/lamps-${lamps}.jar ]; then
  mkdir -p mods; rm -f mods/lamps-*
  echo "Downloading 1/1: lamps-${lamps}.jar"
  curl -sSf -o mods/lamps-${lamps}.jar ${mods.url}/lamps-${lamps}.jar
fi
if ! grep -qi "eula=true" eula.txt; then
  echo "By typing TRUE you are indicating your agreement to the licence of the game"
  read -r answer; [ "$answer" = TRUE ]; echo "eula=true" > eula.txt
fi
${RUN_MODULES}
`;

/**
 * Asks up to two questions with different answers: "Yes" if the path contains a space, as the name
 * "My pack" does, and then "yes", repeated until it gets exactly that. The script appended to it
 * may ask for "TRUE" as well, so one fixed answer would not do.
 */
const INSISTS = `#!/bin/bash
NEOFORGE_VERSION=21.1.77
case $PWD in *" "*)
  printf "The path contains a space. Are you sure you want to continue? (Yes/No): "
  read -r answer; [ "$answer" = Yes ] || exit 1
esac
while true; do read -rp "Type yes to install the server: " answer; [ "$answer" = yes ] && break; done
`;

/**
 * Runs the installer only if the loader's jar is absent. `exec` replaces the shell by Java, so no
 * shell remains between the server process and its caller.
 */
const OLD_LOADER = `#!/bin/sh
jar=forge-1.12.2-14.23.5.2860
[ -e $jar.jar ] || java -jar $jar-installer.jar --installServer || exit 1
exec java -Dlog4j.configurationFile=log4j2_112-116.xml -jar $jar.jar nogui
`;

const VARIABLES = `MINECRAFT_VERSION=1.21.1
MODLOADER=NeoForge
MODLOADER_VERSION=21.1.9
`;
const WITH_VARIABLES = `#!/usr/bin/env bash
source "variables.txt"
name=neoforge-$MODLOADER_VERSION-installer.jar
[ -d libraries ] || { curl -sSfO ${'$'}ADDRESS/$MODLOADER_VERSION/$name && java -jar $name --installServer; }
java @user_jvm_args.txt @libraries/net/neoforged/neoforge/$MODLOADER_VERSION/unix_args.txt nogui
`;

interface Kind {
  readonly what: string;
  readonly files: () => Files | Promise<Files>;
  /** What the record says of the loader that runs. */
  readonly runs: object;
  /**
   * Compared as a whole and in order, so an extra or missing file fails the test.
   */
  readonly mods: readonly string[];
}

const kinds: readonly Kind[] = [
  {
    what: 'a script that fetches loader and mods and starts the game',
    files: () => ({ 'startserver.sh': starter('21.1.5', '1') }),
    runs: { serverType: 'neoforge', loaderVersion: '21.1.5' },
    mods: ['lamps-1.jar'],
  },
  {
    what: 'mods, and a script that insists on "yes"',
    files: () => ({
      'mods/a.jar': 'a',
      'Start Server.sh': INSISTS + starter('21.1.77', '1'),
    }),
    runs: { serverType: 'neoforge', loaderVersion: '21.1.77' },
    mods: ['a.jar', 'lamps-1.jar'],
  },
  {
    what: 'mods, and settings for its scripts',
    // Everything lies in a folder of its own, and the settings have Windows line ends. Sourced
    // unchanged, they would give the version "21.1.9" a trailing carriage return, and the
    // installer's address would be wrong.
    files: () => ({
      'Pack/mods/a.jar': 'a',
      'Pack/variables.txt': VARIABLES.replaceAll('\n', '\r\n'),
      'Pack/start.sh': WITH_VARIABLES.replace(
        '$ADDRESS',
        `${neoForgeFiles.url}/releases/net/neoforged/neoforge`,
      ),
    }),
    runs: { serverType: 'neoforge', loaderVersion: '21.1.9' },
    mods: ['a.jar'],
  },
  {
    what: 'the installer of an old loader',
    files: async () => {
      const jar = 'forge-1.12.2-14.23.5.2860-installer.jar';
      // The installer is fetched as bytes and stays a buffer. The cast only satisfies the type,
      // since converting a jar to text would damage it.
      const answer = await fetch(`${forgeFiles.url}/net/minecraftforge/forge/1.12.2-14.23.5.2860/${jar}`);
      return {
        'mods/a.jar': 'a',
        'ServerStart.sh': OLD_LOADER,
        'stand-in.properties': 'version=1.12.2\n',
        [jar]: Buffer.from(await answer.arrayBuffer()) as unknown as string,
      };
    },
    runs: { serverType: 'forge', loaderVersion: '1.12.2-14.23.5.2860', version: '1.12.2' },
    mods: ['a.jar'],
  },
  {
    what: 'a list of Modrinth, saved as .zip',
    files: async () => {
      const answer = await fetch(`${catalogue.url}/v2/version/LanternB`);
      const [file] = ((await answer.json()) as { files: { url: string; filename: string; hashes: object }[] })
        .files;
      const index = {
        dependencies: { minecraft: '1.21.1', 'fabric-loader': '0.17.3' },
        files: [{ path: `mods/${file?.filename}`, downloads: [file?.url], hashes: file?.hashes }],
      };
      // The pack itself brings just two mods, one from the index and one from the overrides. The
      // expected list also has Fabric API, which has to be added during creation.
      return { 'modrinth.index.json': JSON.stringify(index), 'overrides/mods/a.jar': 'a' };
    },
    runs: { serverType: 'fabric' },
    mods: ['a.jar', 'fabric-api-0.116.7+1.21.1.jar', 'lantern-lights-2.1.0.jar'],
  },
];

it.each(kinds)('a pack with $what becomes a server that restarts and that friends host', async (kind) => {
  const mara = await openCreator();
  const name = 'My pack';
  const request = await requestFor(mara, name, await packFile(mara, 'Pack.zip', await kind.files()));
  const created = await create(mara, request);
  // On failure the left side becomes a text with the error and the server's log, so the test
  // report shows the cause and not just "false".
  expect(created.success || JSON.stringify([created.error, mara.runtime.getLogCacheForServer(name)])).toBe(
    true,
  );
  expect(await mara.list.getServerRecord(name)).toMatchObject(kind.runs);
  expect(modsOf(mara, name)).toEqual(kind.mods);
  // Each further start runs over the files that the first one left behind, and loader and mods
  // must stay the same.
  await starts(mara, name, mara.runtime.restartExistingServer(name));
  await mara.stop(name);
  await starts(mara, name, mara.start(name));
  expect(await mara.list.getServerRecord(name)).toMatchObject(kind.runs);
  await mara.stop(name);

  // The friend's computer addresses the server by its id but keeps it in the folder "cove", hence
  // the two names below.
  const { ilja, serverId } = await shareWithIlja(mara, name);
  await starts(ilja, serverId, ilja.start(serverId));
  expect(await ilja.list.getServerRecord(serverId)).toMatchObject(kind.runs);
  expect(modsOf(ilja, 'cove')).toEqual(kind.mods);
  await ilja.stop(serverId);
  await starts(ilja, serverId, ilja.start(serverId));
  await ilja.stop(serverId);
});

// The first pattern matches nothing in the script and leaves it as it is. The second shortens the
// check to `-d libraries`, which the old loader's folder already satisfies, so the script alone
// would skip the installer for 21.1.9 and then miss its argument file.
it.each([
  ['its own loader', /$^/],
  ['any loader', /(?<=-d libraries)\S+/],
])('another version of a pack whose script looks for %s starts with its own one', async (_what, version) => {
  const mara = await openCreator();
  const pack = (loader: string, lamps: string) => {
    const script = starter(loader, lamps).replace(version, '');
    return packFile(mara, `${lamps}.zip`, { 'startserver.sh': script, 'config/a.toml': lamps });
  };
  const request = await requestFor(mara, 'lamps', await pack('21.1.5', '1'));
  expect(await create(mara, request)).toMatchObject(works);
  await mara.stop('lamps');
  // The record is polled, because it may name the new loader only some time after the start.
  const runs = async (loaderVersion: string, ...mods: readonly string[]) => {
    await starts(mara, 'lamps', mara.start('lamps'));
    await vi.waitFor(async () =>
      expect(await mara.list.getServerRecord('lamps')).toMatchObject({ loaderVersion }),
    );
    expect(modsOf(mara, 'lamps')).toEqual(mods);
    await mara.stop('lamps');
  };
  // The first update is unpacked straight into the folder, as a player might do by hand; the
  // second goes through the request of the page.
  await extractZip(await pack('21.1.9', '2'), join(mara.folder, 'lamps'));
  await runs('21.1.9', 'lamps-2.jar');
  const update = { serverId: 'lamps', zipPath: await pack('21.1.77', '3') };
  expect(await mara.ask('cf-extract-pack-to-server', update)).toMatchObject(works);
  await runs('21.1.77', 'lamps-3.jar');
});

it.each([
  ['of a pack with mods', { 'mods/a.jar': 'a' }, ['a.jar']],
  ['of a pack that only consists of it', {}, ['lamps-1.jar']],
])(
  'a start script %s that finds its loader no more is helped by another attempt',
  async (_which, files, found) => {
    const mara = await openCreator();
    // Sends the loader download to an address without such a file. `curl -f` then fails, and `set
    // -e` ends the script before it installs the loader or fetches any mod.
    const script = starter('21.1.5', '1').replace(
      /curl -sSfO \S+neoforged/,
      `curl -sSfO ${mods.url}/gone/neoforged`,
    );
    const request = await requestFor(
      mara,
      'gone',
      await packFile(mara, 'Gone.zip', { ...files, 'start.sh': script }),
    );
    expect(await create(mara, request)).toMatchObject({
      success: false,
      error: {
        context: { error_info: { kind: 'start', primaryCategory: 'download_error', hasScriptFailed: true } },
      },
    });
    // The same request, now with the scripts left out for the loader's installation. A pack with
    // mods keeps just `a.jar`, so the script's own download does not happen, while a pack that is
    // only a script still gets `lamps-1.jar`.
    expect(await create(mara, { ...request, stripLauncherScriptsForLoaderInstall: true })).toMatchObject(
      works,
    );
    expect(await mara.list.getServerRecord('gone')).toMatchObject({ loaderVersion: '21.1.5' });
    expect(modsOf(mara, 'gone')).toEqual(found);
  },
);
