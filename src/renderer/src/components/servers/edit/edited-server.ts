import { create } from 'zustand';
import { openDialog } from '../../../lib/dialog-events';

/** The server in the edit dialog. `opening` changes each time, so that the dialog starts with a new state. */
export const useEditedServer = create<{ readonly serverId: string | null; readonly opening: number }>()(
  () => ({
    serverId: null,
    opening: 0,
  }),
);

export function editServer(serverId: string): void {
  useEditedServer.setState(({ opening }) => ({ serverId, opening: opening + 1 }));
  openDialog('edit-server');
}
