/*
 * Connects the HTTP routes for mods and plugins with the functions that list, install and delete
 * jars. A handler that changes files checks its body first and answers bad input with a `Refusal`
 * of status 400, so nothing is installed or deleted for it. Both lists go through `listFiles`,
 * which reads the record of installed jars before it looks into the folder.
 */
import type { FastifyInstance } from 'fastify';
import { readInstalledJars } from '../jars';
import { logWarn } from '../log';
import { Refusal } from '../refusal';
import { done, route } from '../route';
import { deleteModFile, deletePackMods } from './deletion';
import { installModJars, installPluginJars } from './install';
import { deleteJar, type JarKind, listJars, MODS, PLUGINS } from './jars';
import { isFileName } from './rows';

function requireRows<Row>(rows: readonly Row[] | undefined, name: string): asserts rows is readonly Row[] {
  if (!Array.isArray(rows) || rows.length === 0) throw new Refusal(400, `${name} array required`);
}

function requireFileName(fileName: unknown): asserts fileName is string {
  // An absent or empty name gets its own message; a name such as `../a.jar` fails the next check,
  // because `isFileName` refuses separators.
  if (!fileName) throw new Refusal(400, 'fileName required');
  if (!isFileName(fileName)) throw new Refusal(400, 'invalid fileName');
}

/** Finishes interrupted changes of an earlier service before the files are listed. */
async function listFiles(kind: JarKind) {
  await readInstalledJars();
  return { files: await listJars(kind) };
}

export function registerModRoutes(app: FastifyInstance): void {
  // Finishes changes that an earlier service was killed in. The start does not wait, because the drive may be slow.
  app.addHook('onReady', async () => {
    // Nothing awaits this promise, so without the `catch` a failure would become an unhandled
    // rejection.
    readInstalledJars().catch((error) =>
      logWarn('[Mods] The record of installed jars cannot be read:', error),
    );
  });
  route(app, 'GET /mods', () => listFiles(MODS));

  route(app, 'POST /mods', async ({ body: { mods } }) => {
    requireRows(mods, 'mods');
    await installModJars(mods);
    return done;
  });

  route(app, 'DELETE /mods', ({ body: { fileName, type } }) => {
    // Without a `fileName`, even the type `modpack` falls through to the 400 below.
    if (fileName && type === 'modpack') return deletePackMods();
    requireFileName(fileName);
    return deleteModFile(fileName);
  });
}

export function registerPluginRoutes(app: FastifyInstance): void {
  route(app, 'GET /plugins', () => listFiles(PLUGINS));

  route(app, 'POST /plugins', async ({ body }) => {
    if (!body.fileName) throw new Refusal(400, 'plugin body required');
    // A single plugin takes the same path as a batch, as a list of one.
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
