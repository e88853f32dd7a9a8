import { useEffect } from 'react';
import { host } from '../lib/host';

const holders = new Set<symbol>();
const tell = () => host().ipc.send('UNSAVED_CHANGES', holders.size > 0);

/** Tells the host that something is not saved, until the returned function is called. */
export function holdUnsavedChanges(): () => void {
  const holder = Symbol();
  holders.add(holder);
  tell();
  return () => {
    holders.delete(holder);
    tell();
  };
}

/** Keeps an update from closing the window over what is not saved yet, wherever in the window that is. */
export function useUnsavedChanges(exist: boolean): void {
  useEffect(() => (exist ? holdUnsavedChanges() : undefined), [exist]);
}
