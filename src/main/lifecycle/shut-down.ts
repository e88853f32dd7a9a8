import { type Step, walk } from '#node/steps';
import { application } from '../application';
import { analyticsService } from '../services/app/analytics';
import { errorRingBufferService } from '../services/app/failures';
import { stopAllMcServers } from '../services/servers/control-service';
import { endCreations } from '../services/servers/creation';
import { stopAllServers } from '../services/servers/running';
import type { Desktop, InstanceLock } from '../shell';
import { currentMainWindow } from './main-window';

interface Parts {
  readonly desktop: Desktop;
  readonly lock: InstanceLock & { held: true };
}

/** Everything that ends with the application, in this order. */
const shutDownSteps = ({ desktop, lock }: Parts): readonly Step[] => [
  { name: 'take back unfinished servers', run: endCreations },
  { name: 'stop the servers', run: stopAllServers },
  { name: 'end their control services', run: stopAllMcServers },
  { name: 'send the last analytics', run: () => analyticsService.shutdown() },
  { name: 'store the failures', run: () => errorRingBufferService.flush() },
  { name: 'close the window', run: () => currentMainWindow()?.destroy() },
  { name: 'leave the desktop', run: () => desktop.close() },
  // Last: whoever starts now must not find files that this run still writes.
  { name: 'make way for the next start', run: () => lock.release() },
];

/**
 * Ends the application. Whatever asks for it (the tray, the window, a signal, the dialog about closing) comes
 * through here, and the road is walked once.
 */
export async function onBeforeQuit(parts: Parts): Promise<void> {
  if (application.isQuiting) return;
  application.isQuiting = true;
  await walk('Shut-down', shutDownSteps(parts), { on: undefined });
  process.exit(0);
}
