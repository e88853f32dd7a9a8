import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { extractZip } from '#node/archive';
import type { ChosenPack } from '#shared/types/contract/content/packs';
import type {
  CompactWizardRequest,
  WizardCreationPipelineResult,
} from '#shared/types/contract/servers/creation';
import type { Result } from '#shared/types/result';
import type { WizardConfig } from '#shared/types/wizard-config';
import { userIdOf } from '../../../sandbox/backend';
import { StandIn } from '../../../sandbox/stand-in';
import { fabric, forge, neoForge } from '../../../sandbox/stand-ins/loaders';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { zipOf } from '../../../sandbox/zip';
import { addLocally, cloud, type Host, ILJA, MARA, openHost, works, worldOf } from './testing/shared-hosts';

/** The server from which start scripts download mods. */
const mods = new StandIn('mods', { 'GET /:name': (_request, { name = '' }) => ({ body: name }) });
const neoForgeFiles = neoForge();
const forgeFiles = forge();
const catalogue = modrinth();
const standIns = [mods, neoForgeFiles, forgeFiles, fabric(), catalogue];

let mara: Awaited<ReturnType<typeof openCreator>>;
let ilja: Host;

/** A member's computer that also creates servers. */
async function openCreator() {
  const host = await openHost(MARA);
  const { registerMinecraftHandlers } = await import('../services/servers/creation');
  const { registerModpackHandlers } = await import('../services/content/packs');
  const { registerCurseForgeHandlers } = await import('../services/content/curseforge');
  const { createServer, prepareServer } = await import('.');
  registerMinecraftHandlers({ workflow: createServer, preparation: prepareServer });
  registerModpackHandlers({ chooseFiles: async () => [] });
  registerCurseForgeHandlers();
  return host;
}

beforeAll(async () => {
  await Promise.all(standIns.map((standIn) => standIn.start()));
  const file = process.env.VEZORIVARIVE_SERVICES ?? '';
  const addresses = Object.assign(
    JSON.parse(readFileSync(file, 'utf8')),
    ...standIns.map((one) => one.addresses),
  );
  writeFileSync(file, JSON.stringify(addresses));
});
afterAll(async () => void (await Promise.all(standIns.map((standIn) => standIn.stop()))));

type Files = Readonly<Record<string, string>>;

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

const INSISTS = `#!/bin/bash
NEOFORGE_VERSION=21.1.77
case $PWD in *" "*)
  printf "The path contains a space. Are you sure you want to continue? (Yes/No): "
  read -r answer; [ "$answer" = Yes ] || exit 1
esac
while true; do read -rp "Type yes to install the server: " answer; [ "$answer" = yes ] && break; done
`;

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

async function packFile(name: string, files: Files): Promise<string> {
  const path = join(mara.folder, name);
  writeFileSync(path, await zipOf(files));
  return path;
}

/** Chooses a pack as the wizard does. The newest loader is proposed unless the pack names one. */
async function requestFor(id: string, path: string): Promise<CompactWizardRequest> {
  const chosen = await mara.ask<{ analysis: ChosenPack }>('process-modpack-selection', { path });
  const { loader, loaderVersion, minecraftVersion, isModrinth, title } = chosen.analysis;
  const config: WizardConfig = {
    serverType: loader ?? 'neoforge',
    loaderType: loader ?? 'neoforge',
    selectedNeoForgeLoaderVersion: loaderVersion ?? '21.1.200',
    selectedForgeLoaderVersion: `${minecraftVersion}-${loaderVersion}`,
    selectedMinecraftVersion: minecraftVersion ?? '1.21.1',
    ...{ isModpack: true, isModrinth, modpackPath: path, modpackName: title },
    ...{ serverName: id, serverDirectory: join(mara.folder, id), ram: 512, javaPath: 'java' },
  };
  return { serverId: id, config: { ...config, enableTunnelProvisioning: false } };
}

/** Agrees to each start script that the application asks about while the work goes on. */
async function agreeing<Value>(host: Host, work: Promise<Value>): Promise<Value> {
  let isDone = false;
  const done = work.finally(() => {
    isDone = true;
  });
  while (!isDone) {
    const [question] = await host.ask<readonly { readonly id: string }[]>('java-security-pending');
    for (const action of question ? ['request-start', 'confirm-start'] : []) {
      await host.ask('java-security-action', question?.id, action);
    }
    await Promise.race([done, new Promise((resolve) => setTimeout(resolve, 100))]).catch(() => {});
  }
  return done;
}

/** Expects a start to succeed, or shows the server's console. */
async function starts(host: Host, id: string, start: Promise<{ readonly success: boolean }>): Promise<void> {
  const started = await agreeing(host, start);
  if (!started.success) {
    throw new Error([JSON.stringify(started), ...host.runtime.getLogCacheForServer(id)].join('\n'));
  }
}

async function create(request: CompactWizardRequest): Promise<Result<WizardCreationPipelineResult>> {
  const creating = mara.ask<Result<WizardCreationPipelineResult>>('wizard-run-creation-pipeline', request);
  const created = await agreeing(mara, creating);
  // Other tests run at the same time and may take the port before the next start.
  const properties = join(request.config.serverDirectory, 'server.properties');
  if (created.success) appendFileSync(properties, '\nserver-port=0\n');
  return created;
}

interface Kind {
  readonly what: string;
  readonly files: () => Files | Promise<Files>;
  /** What the record says of the loader that runs. */
  readonly runs: object;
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
      return { 'modrinth.index.json': JSON.stringify(index), 'overrides/mods/a.jar': 'a' };
    },
    runs: { serverType: 'fabric' },
    mods: ['a.jar', 'fabric-api-0.116.7+1.21.1.jar', 'lantern-lights-2.1.0.jar'],
  },
];

const modsOf = (host: Host, id: string) =>
  readdirSync(join(host.folder, id, 'mods'))
    .filter((name) => name.endsWith('.jar'))
    .sort();

it.each(kinds)('a pack with $what becomes a server that restarts and that friends host', async (kind) => {
  mara = await openCreator();
  const name = 'My pack';
  const request = await requestFor(name, await packFile('Pack.zip', await kind.files()));
  const created = await create(request);
  expect(created.success || JSON.stringify([created.error, mara.runtime.getLogCacheForServer(name)])).toBe(
    true,
  );
  expect(await mara.list.getServerRecord(name)).toMatchObject(kind.runs);
  expect(modsOf(mara, name)).toEqual(kind.mods);
  await starts(mara, name, mara.runtime.restartExistingServer(name));
  await mara.stop(name);
  await starts(mara, name, mara.start(name));
  expect(await mara.list.getServerRecord(name)).toMatchObject(kind.runs);
  await mara.stop(name);

  const linked = await mara.ask<{ data: { id: string } }>('LINK_SERVER_FULL', { localServerId: name });
  expect(linked).toMatchObject(works);
  const { id } = linked.data;
  await vi.waitFor(
    async () => expect(await worldOf(id)).toMatchObject({ host: null, last: expect.any(Date) }),
    30_000,
  );
  ilja = await openHost(ILJA);
  await cloud.query(`insert into multihost_server_users values ($1, $2, 'member')`, [id, userIdOf(ILJA)]);
  const { serverId } = await addLocally(ilja, id);
  await starts(ilja, serverId, ilja.start(serverId));
  expect(await ilja.list.getServerRecord(serverId)).toMatchObject(kind.runs);
  expect(modsOf(ilja, 'cove')).toEqual(kind.mods);
  await ilja.stop(serverId);
  await starts(ilja, serverId, ilja.start(serverId));
  await ilja.stop(serverId);
});

it.each([
  ['its own loader', /$^/],
  ['any loader', /(?<=-d libraries)\S+/],
])('another version of a pack whose script looks for %s starts with its own one', async (_what, version) => {
  mara = await openCreator();
  const pack = (loader: string, lamps: string) => {
    const script = starter(loader, lamps).replace(version, '');
    return packFile(`${lamps}.zip`, { 'startserver.sh': script, 'config/a.toml': lamps });
  };
  const request = await requestFor('lamps', await pack('21.1.5', '1'));
  expect(await create(request)).toMatchObject(works);
  await mara.stop('lamps');
  const runs = async (loaderVersion: string, ...mods: readonly string[]) => {
    await starts(mara, 'lamps', mara.start('lamps'));
    await vi.waitFor(async () =>
      expect(await mara.list.getServerRecord('lamps')).toMatchObject({ loaderVersion }),
    );
    expect(modsOf(mara, 'lamps')).toEqual(mods);
    await mara.stop('lamps');
  };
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
    mara = await openCreator();
    const script = starter('21.1.5', '1').replace(
      /curl -sSfO \S+neoforged/,
      `curl -sSfO ${mods.url}/gone/neoforged`,
    );
    const request = await requestFor('gone', await packFile('Gone.zip', { ...files, 'start.sh': script }));
    expect(await create(request)).toMatchObject({
      success: false,
      error: {
        context: { error_info: { kind: 'start', primaryCategory: 'download_error', hasScriptFailed: true } },
      },
    });
    expect(await create({ ...request, stripLauncherScriptsForLoaderInstall: true })).toMatchObject(works);
    expect(await mara.list.getServerRecord('gone')).toMatchObject({ loaderVersion: '21.1.5' });
    expect(modsOf(mara, 'gone')).toEqual(found);
  },
);
