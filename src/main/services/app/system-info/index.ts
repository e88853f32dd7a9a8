/*
 * Answers the page's requests for the memory, processors, network address and version. The values
 * are read anew at each request, and memory is converted to megabytes before the usable part is
 * worked out.
 */
import { cpus, freemem, totalmem } from 'node:os';
import type { SystemInfo } from '#shared/types/contract/app/system-info';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { handle } from '../../../channels';
import { getLanIpv4 } from './lan-address';
import { usableMemory } from './usable-memory';

export { getLanIpv4 } from './lan-address';
export { usableMemory } from './usable-memory';

const inMegabytes = (bytes: number): number => Math.round(bytes / 1024 / 1024);

function systemInfo(): SystemInfo {
  const totalRam = inMegabytes(totalmem());
  const availableRam = usableMemory(process.platform, totalRam, inMegabytes(freemem()));
  return { totalRam, availableRam, cpuCores: cpus().length };
}

/** Registers the handlers for information about this computer and the application's version. */
export function registerSystemInfoHandler(): void {
  handle('get-system-info', systemInfo);
  // The wrapper keeps the handler's arguments away from getLanIpv4, whose optional parameter is
  // the address to route to.
  handle('get-lan-ipv4', () => getLanIpv4());
  handle(IPC_CHANNELS.GET_APP_VERSION, () => application.version);
}
