/* The status of the product's own services, from their status page. */
import { requestJson } from '#node/http';
import { services } from '#node/services';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';

const ANSWER_MS = 8000;

export function registerProductStatusHandlers(): void {
  handlePlain(IPC_CHANNELS.GET_PRODUCT_STATUS, async () => {
    const { statusPage } = services();
    // The status service identifies the page by its host name.
    const url = `${statusPage}/status-page-api/overview/${new URL(statusPage).hostname}`;
    return { data: await requestJson(url, { method: 'POST', body: {}, timeoutMs: ANSWER_MS }) };
  });
}
