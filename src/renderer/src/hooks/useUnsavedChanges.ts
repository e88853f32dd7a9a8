import { useEffect } from 'react';
import { host } from '../lib/host';

const holders = new Set<symbol>();
const sendState = () => host().ipc.send('UNSAVED_CHANGES', holders.size > 0);

/** Tells the host that the window has unsaved changes, until the returned function is called. */
export function holdUnsavedChanges(): () => void {
  const holder = Symbol();
  holders.add(holder);
  sendState();
  return () => {
    holders.delete(holder);
    sendState();
  };
}

/** Keeps an update from closing the window while there are unsaved changes. */
export function useUnsavedChanges(exist: boolean): void {
  useEffect(() => (exist ? holdUnsavedChanges() : undefined), [exist]);
}
