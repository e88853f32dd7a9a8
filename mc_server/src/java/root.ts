import { resolve } from 'node:path';
import { config } from '../configuration';

/** The folder of the managed runtimes, shared by the host and all services of this user. */
export const javaRoot = (): string => resolve(config().dataDir, 'java');
