import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { StandIn } from '../stand-in';

/** Offers the packages of a folder and their metadata files. */
export const createUpdateFeed = (folder: string, signingKey = ''): StandIn =>
  new StandIn(
    'updates',
    {
      'GET /:file': (_request, { file = '' }) => {
        const path = join(folder, file);
        return existsSync(path) ? { body: readFileSync(path) } : { status: 404 };
      },
    },
    (feed) => ({ updates: { feed, signingKey } }),
  );
