export { createDesktop } from './desktop';
export { acquireInstanceLock } from './instance';
export type * from './types';
export { browserVersion, openForeignWindow, openMainWindow, writeClipboard } from './window';
