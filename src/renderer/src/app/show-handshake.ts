import { host } from '../lib/host';
import { whenPainted } from './when-painted';

/*
 * When the host has sent its state, it asks whether the window can be shown. The window agrees once its first
 * screen is ready and a frame with that state is drawn. Requests before that wait and are answered together.
 */
let rendererAppReadyFlag = false;
let pendingShowRequest = false;

export function onMainRequestShow(): void {
  if (rendererAppReadyFlag) void agree();
  else pendingShowRequest = true;
}

export function markRendererReady(): void {
  rendererAppReadyFlag = true;
  if (!pendingShowRequest) return;
  pendingShowRequest = false;
  void agree();
}

async function agree(): Promise<void> {
  await whenPainted();
  host().ipc.send('RENDERER_OK_TO_SHOW');
}
