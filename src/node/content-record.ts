import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ContentRecord } from '#shared/types/content-record';

/** The files that the control service has installed, from its record in the folder. Empty without a record. */
export async function readContentRecord(serverPath: string): Promise<Omit<ContentRecord, 'version'>> {
  try {
    const record = join(serverPath, '.vezorivarive', 'installed-content.json');
    const { jars, changing } = JSON.parse(await readFile(record, 'utf8')) as Partial<ContentRecord>;
    return {
      jars: Array.isArray(jars) ? jars.filter((jar) => typeof jar?.path === 'string') : [],
      changing: Array.isArray(changing) ? changing.filter((change) => typeof change?.path === 'string') : [],
    };
  } catch {
    return { jars: [] };
  }
}
