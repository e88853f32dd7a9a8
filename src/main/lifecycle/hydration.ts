import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../services/broadcast';
import { userPreferencesService } from '../services/preferences';
import type { Step } from './steps';

/**
 * Fills a page that has begun to listen with the state of the host, in this order. `first` is true once in the
 * life of the host: a page that was reloaded must not stop, clean or start anything again.
 */
export function hydration(_first: boolean): readonly Step[] {
  return [
    {
      name: 'preferences',
      run: async () =>
        sendToRenderer(IPC_CHANNELS.PREFERENCES_UPDATED, await userPreferencesService.getAll()),
    },
  ];
}
