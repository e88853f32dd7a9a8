import type { FastifyInstance } from 'fastify';
import { Refusal } from '../refusal';
import { done, route } from '../route';
import { deleteModFile, deletePackMods } from './deletion';
import { installModJars, installPluginJars } from './install';
import { deleteJar, listJars, MODS, PLUGINS } from './jars';
import { isFileName } from './rows';

function requireRows<Row>(rows: readonly Row[] | undefined, name: string): asserts rows is readonly Row[] {
  if (!Array.isArray(rows) || rows.length === 0) throw new Refusal(400, `${name} array required`);
}

function requireFileName(fileName: unknown): asserts fileName is string {
  if (!fileName) throw new Refusal(400, 'fileName required');
  if (!isFileName(fileName)) throw new Refusal(400, 'invalid fileName');
}

export function registerModRoutes(app: FastifyInstance): void {
  route(app, 'GET /mods', async () => ({ files: await listJars(MODS) }));

  route(app, 'POST /mods', async ({ body: { mods } }) => {
    requireRows(mods, 'mods');
    await installModJars(mods);
    return done;
  });

  route(app, 'DELETE /mods', ({ body: { fileName, type } }) => {
    if (fileName && type === 'modpack') return deletePackMods();
    requireFileName(fileName);
    return deleteModFile(fileName);
  });
}

export function registerPluginRoutes(app: FastifyInstance): void {
  route(app, 'GET /plugins', async () => ({ files: await listJars(PLUGINS) }));

  route(app, 'POST /plugins', async ({ body }) => {
    if (!body.fileName) throw new Refusal(400, 'plugin body required');
    await installPluginJars([body]);
    return done;
  });

  route(app, 'POST /plugins/batch', async ({ body: { plugins } }) => {
    requireRows(plugins, 'plugins');
    await installPluginJars(plugins);
    return done;
  });

  route(app, 'DELETE /plugins', async ({ body: { fileName } }) => {
    requireFileName(fileName);
    await deleteJar(PLUGINS, fileName);
    return done;
  });
}
