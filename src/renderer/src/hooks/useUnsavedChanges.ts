import { useEffect } from 'react';
import { host } from '../lib/host';

const holders = new Set<symbol>();
const tell = () => host().ipc.send('UNSAVED_CHANGES', holders.size > 0);

/** Keeps an update from closing the window over what is not saved yet, wherever in the window that is. */
export function useUnsavedChanges(exist: boolean): void {
  useEffect(() => {
    if (!exist) return;
    const holder = Symbol();
    holders.add(holder);
    tell();
    return () => {
      holders.delete(holder);
      tell();
    };
  }, [exist]);
}
