import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, vi } from 'vitest';
import type { ChosenPack } from '#shared/types/contract/content/packs';
import type {
  CompactWizardRequest,
  WizardCreationPipelineResult,
} from '#shared/types/contract/servers/creation';
import type { Result } from '#shared/types/result';
import type { WizardConfig } from '#shared/types/wizard-config';
import { userIdOf } from '../../../../sandbox/backend';
import { StandIn } from '../../../../sandbox/stand-in';
import { fabric, forge, neoForge } from '../../../../sandbox/stand-ins/loaders';
import { modrinth } from '../../../../sandbox/stand-ins/modrinth';
import { zipOf } from '../../../../sandbox/zip';
import { addLocally, cloud, type Host, ILJA, MARA, openHost, works, worldOf } from './shared-hosts';

/* A computer that creates servers from packs, and the services from which packs and their scripts download files. */

/** The server from which start scripts download mods. */
export const mods = new StandIn('mods', { 'GET /:name': (_request, { name = '' }) => ({ body: name }) });
export const neoForgeFiles = neoForge();
export const forgeFiles = forge();
export const catalogue = modrinth();
const standIns = [mods, neoForgeFiles, forgeFiles, fabric(), catalogue];

/** A member's computer that also creates servers. */
export async function openCreator(): Promise<Host> {
  const host = await openHost(MARA);
  const { registerMinecraftHandlers } = await import('../../services/servers/creation');
  const { registerModpackHandlers } = await import('../../services/content/packs');
  const { registerCurseForgeHandlers } = await import('../../services/content/curseforge');
  const { createServer, prepareServer } = await import('..');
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

export type Files = Readonly<Record<string, string>>;

/** Writes the archive of a pack. */
export async function packFile({ folder }: Host, name: string, files: Files): Promise<string> {
  const path = join(folder, name);
  writeFileSync(path, await zipOf(files));
  return path;
}

/** Chooses a pack as the wizard does. The newest loader is proposed unless the pack names one. */
export async function requestFor(host: Host, id: string, path: string): Promise<CompactWizardRequest> {
  const chosen = await host.ask<{ analysis: ChosenPack }>('process-modpack-selection', { path });
  const { loader, loaderVersion, minecraftVersion, isModrinth, title } = chosen.analysis;
  const config: WizardConfig = {
    serverType: loader ?? 'neoforge',
    loaderType: loader ?? 'neoforge',
    selectedNeoForgeLoaderVersion: loaderVersion ?? '21.1.200',
    selectedFabricLoaderVersion: loaderVersion,
    selectedForgeLoaderVersion: `${minecraftVersion}-${loaderVersion}`,
    selectedMinecraftVersion: minecraftVersion ?? '1.21.1',
    ...{ isModpack: true, isModrinth, modpackPath: path, modpackName: title },
    ...{ serverName: id, serverDirectory: join(host.folder, id), ram: 512, javaPath: 'java' },
  };
  return { serverId: id, config: { ...config, enableTunnelProvisioning: false } };
}

/** Agrees to each start script that the application asks about while the work goes on. */
export async function agreeing<Value>(host: Host, work: Promise<Value>): Promise<Value> {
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
export async function starts(
  host: Host,
  id: string,
  start: Promise<{ readonly success: boolean }>,
): Promise<void> {
  const started = await agreeing(host, start);
  if (!started.success) {
    throw new Error([JSON.stringify(started), ...host.runtime.getLogCacheForServer(id)].join('\n'));
  }
}

/** Creates a server and agrees to its start script. */
export async function create(
  host: Host,
  request: CompactWizardRequest,
): Promise<Result<WizardCreationPipelineResult>> {
  const creating = host.ask<Result<WizardCreationPipelineResult>>('wizard-run-creation-pipeline', request);
  const created = await agreeing(host, creating);
  // Other tests run at the same time and may take the port before the next start.
  const properties = join(request.config.serverDirectory, 'server.properties');
  if (created.success) appendFileSync(properties, '\nserver-port=0\n');
  return created;
}

/** The enabled mods in a server's folder. */
export const modsOf = (host: Host, id: string): readonly string[] =>
  readdirSync(join(host.folder, id, 'mods'))
    .filter((name) => name.endsWith('.jar'))
    .sort();

/** Shares a server with Ilja, and adds it to his computer. */
export async function shareWithIlja(mara: Host, name: string) {
  const linked = await mara.ask<{ data: { id: string } }>('LINK_SERVER_FULL', { localServerId: name });
  expect(linked).toMatchObject(works);
  const { id } = linked.data;
  await vi.waitFor(
    async () => expect(await worldOf(id)).toMatchObject({ host: null, last: expect.any(Date) }),
    30_000,
  );
  const ilja = await openHost(ILJA);
  await cloud.query(`insert into multihost_server_users values ($1, $2, 'member')`, [id, userIdOf(ILJA)]);
  const { serverId } = await addLocally(ilja, id);
  return { ilja, serverId };
}
