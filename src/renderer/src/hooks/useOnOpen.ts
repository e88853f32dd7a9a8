import { useState } from 'react';

/** Calls `begin` each time a dialog opens, before it is drawn, so that it can reset its state. */
export function useOnOpen(isOpen: boolean, begin: () => void): void {
  const [wasOpen, setWasOpen] = useState(false);
  if (isOpen === wasOpen) return;
  setWasOpen(isOpen);
  if (isOpen) begin();
}
