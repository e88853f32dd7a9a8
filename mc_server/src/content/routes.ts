import type { FastifyInstance } from 'fastify';
import type { PluginRow } from '#shared/types/prepare-request';
import { Refusal } from '../refusal';
import { deleteModFile, deletePackMods } from './deletion';
import {
  deleteJar,
  installJar,
  installModJars,
  installPluginJars,
  listJars,
  MODS,
  PLUGINS,
  pluginJar,
} from './jars';
import { isFileName, type JarRow } from './rows';

function requireRows(rows: unknown, name: string): void {
  if (!Array.isArray(rows) || rows.length === 0) throw new Refusal(400, `${name} array required`);
}

function requireFileName(fileName: unknown): asserts fileName is string {
  if (!fileName) throw new Refusal(400, 'fileName required');
  if (!isFileName(fileName)) throw new Refusal(400, 'invalid fileName');
}

const done = { success: true };

export function registerModRoutes(app: FastifyInstance): void {
  app.get('/mods', async () => ({ files: await listJars(MODS) }));

  app.post<{ Body: { mods: readonly JarRow[] } }>('/mods', async ({ body: { mods } }) => {
    requireRows(mods, 'mods');
    await installModJars(mods);
    return done;
  });

  app.delete<{ Body: { fileName?: unknown; type?: unknown } }>('/mods', ({ body: { fileName, type } }) => {
    if (fileName && type === 'modpack') return deletePackMods();
    requireFileName(fileName);
    return deleteModFile(fileName);
  });
}

export function registerPluginRoutes(app: FastifyInstance): void {
  app.get('/plugins', async () => ({ files: await listJars(PLUGINS) }));

  app.post<{ Body: PluginRow }>('/plugins', async ({ body }) => {
    if (!body.fileName) throw new Refusal(400, 'plugin body required');
    await installJar(PLUGINS, pluginJar(body));
    return done;
  });

  app.post<{ Body: { plugins: readonly PluginRow[] } }>('/plugins/batch', async ({ body: { plugins } }) => {
    requireRows(plugins, 'plugins');
    await installPluginJars(plugins);
    return done;
  });

  app.delete<{ Body: { fileName?: unknown } }>('/plugins', async ({ body: { fileName } }) => {
    requireFileName(fileName);
    await deleteJar(PLUGINS, fileName);
    return done;
  });
}
