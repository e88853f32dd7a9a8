import type { FastifyInstance } from 'fastify';
import { installJava } from '#node/java/install';
import { findInstalledJava, listInstalledJavas } from '#node/java/managed-folder';
import { Refusal } from '../refusal';
import { javaRoot } from './root';

interface VersionParams {
  readonly Params: { readonly version: string };
}

export function registerJavaRoutes(app: FastifyInstance): void {
  app.get('/java', async () => ({ javas: await listInstalledJavas(javaRoot()) }));

  app.get<VersionParams>('/java/:version/path', async ({ params }) => {
    const major = Number.parseInt(params.version, 10);
    if (Number.isNaN(major)) throw new Refusal(400, 'invalid version');
    const path = await findInstalledJava(javaRoot(), major);
    if (!path) throw new Refusal(404, `Java ${major} not installed`);
    return { path };
  });

  app.post<VersionParams>('/java/:version/install', async ({ params, log }) => {
    try {
      const major = /^\d+$/.test(params.version) ? Number(params.version) : Number.NaN;
      await installJava(javaRoot(), major, (text) => log.info(`[java-install] ${text}`));
      return { installed: true };
    } catch (cause) {
      throw new Error('Java installation failed', { cause });
    }
  });
}
