export { createDesktop } from './desktop';
export { acquireInstanceLock } from './instance';
export type * from './types';
export { openMainWindow, writeClipboard } from './window';
