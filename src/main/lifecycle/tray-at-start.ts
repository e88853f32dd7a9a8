import { abortableSleep } from '#node/cancellation';
import { createTray, hasTray, type TrayParts } from '../services/app/tray';
import type { Host } from './host';
import { bringToFront } from './main-window';
import { startsHidden } from './window-options';

/** At login, the desktop's panel may start after this application. */
const PAUSES_MS = [2000, 5000, 10_000];

/** Creates the tray icon. When the application started hidden and the desktop has no tray, its window is shown. */
export async function openTray(parts: TrayParts, host: Host): Promise<void> {
  await createTray(parts);
  if (!startsHidden) return;
  for (const pause of PAUSES_MS) {
    if (hasTray()) return;
    await abortableSleep(pause);
    await createTray(parts);
  }
  if (!hasTray()) await bringToFront(host);
}
