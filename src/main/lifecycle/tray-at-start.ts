import { abortableSleep } from '#node/cancellation';
import { createTray, hasTray, type TrayParts } from '../services/app/tray';
import type { Host } from './host';
import { bringToFront } from './main-window';
import { startsHidden } from './window-options';

/** At login, the desktop's panel may come up after us. */
const PAUSES_MS = [2000, 5000, 10_000];

/** Puts the application into the tray. One that started unseen and finds no tray shows its window instead. */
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
