import { host } from '../lib/host';

/*
 * When the host has sent its state, it asks whether the window can be shown. The window agrees once its first
 * screen is drawn. Requests before that wait and are answered together; later ones are answered at once.
 */
let rendererAppReadyFlag = false;
let pendingShowRequest = false;

export function onMainRequestShow(): void {
  if (rendererAppReadyFlag) host().ipc.send('RENDERER_OK_TO_SHOW');
  else pendingShowRequest = true;
}

export function markRendererReady(): void {
  rendererAppReadyFlag = true;
  if (!pendingShowRequest) return;
  pendingShowRequest = false;
  host().ipc.send('RENDERER_OK_TO_SHOW');
}
