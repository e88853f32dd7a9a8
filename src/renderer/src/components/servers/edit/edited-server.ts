import { create } from 'zustand';
import { openDialog } from '../../../lib/dialog-events';

/** The server whose card is edited. Each opening of the dialog begins anew. */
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
