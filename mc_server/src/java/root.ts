import { resolve } from 'node:path';
import { config } from '../configuration';

/** Where the managed runtimes lie, which all services of this user share with the host. */
export const javaRoot = (): string => resolve(config().dataDir, 'java');
