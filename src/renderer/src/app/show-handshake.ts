import { host } from '../lib/host';

/*
 * The host asks to show the window when it has sent everything. The window agrees once it has something to show:
 * requests that come earlier are answered together, later ones each at once.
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
