/*
 * Lists the managed runtimes, finds one and installs one over HTTP. The handlers ask for the
 * runtime folder at each request, so registration doesn't need it yet.
 */
import type { FastifyInstance } from 'fastify';
import { installJava } from '#node/java/install';
import { findInstalledJava, listInstalledJavas } from '#node/java/managed-folder';
import { formatStage } from '#shared/texts/stages';
import { Refusal } from '../refusal';
import { route } from '../route';
import { javaRoot } from './root';

export function registerJavaRoutes(app: FastifyInstance): void {
  route(app, 'GET /java', async () => ({ javas: await listInstalledJavas(javaRoot()) }));

  route(app, 'GET /java/:version/path', async ({ params }) => {
    // parseInt reads leading digits and ignores the rest: "17.0.2" gives 17, and "abc" gives NaN,
    // which is refused.
    const major = Number.parseInt(params.version, 10);
    if (Number.isNaN(major)) throw new Refusal(400, 'invalid version');
    const path = await findInstalledJava(javaRoot(), major);
    if (!path) throw new Refusal(404, `Java ${major} not installed`);
    return { path };
  });

  route(app, 'POST /java/:version/install', async ({ params, log }) => {
    try {
      // Stricter than the path route: "21x" becomes NaN here, so it fails instead of installing
      // Java 21.
      const major = /^\d+$/.test(params.version) ? Number(params.version) : Number.NaN;
      await installJava(javaRoot(), major, (stage) => log.info(`[java-install] ${formatStage(stage)}`));
      return { installed: true };
    } catch (cause) {
      throw new Error('Java installation failed', { cause });
    }
  });
}
