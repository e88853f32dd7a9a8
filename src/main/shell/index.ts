export { createDesktop } from './desktop';
export { acquireInstanceLock } from './instance';
export type * from './types';
export { openForeignWindow, openMainWindow, writeClipboard } from './window';
