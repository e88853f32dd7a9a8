import { useState } from 'react';
import { whileBusy } from './useBusy';
import { useStableCallback } from './useStableCallback';

interface ShownDialog {
  /** Identifies what the dialog is about, such as the id of a backup. */
  readonly item?: string;
  readonly open: boolean;
  readonly onClose: () => void;
}

/**
 * `useBusy` for a dialog that the user may close during its work and open again for another item. The dialog is then
 * not busy, and the end of the work does not close it.
 */
export function useDialogWork({ item = '', open, onClose }: ShownDialog) {
  const [busyItems, setBusyItems] = useState<readonly string[]>([]);
  const mark = (isBusy: boolean) =>
    setBusyItems((all) => (isBusy ? [...all, item] : all.filter((other) => other !== item)));
  const closeIfShown = useStableCallback((finished: string) => {
    if (open && item === finished) onClose();
  });
  return {
    isBusy: busyItems.includes(item),
    during: <Answer>(work: () => Answer | Promise<Answer>, title?: string) => whileBusy(mark, work, title),
    /** Closes the dialog, if it is still open for the same item. */
    close: () => closeIfShown(item),
  };
}
