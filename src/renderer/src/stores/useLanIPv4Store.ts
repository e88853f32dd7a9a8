import { create } from 'zustand';
import { host } from '../lib/host';

interface LanIPv4State {
  /**
   * This computer's address in the local network; null without a network, undefined until the host has
   * answered.
   */
  readonly address?: string | null;
}

export const useLanIPv4Store = create<LanIPv4State>()(() => ({}));

async function readAddress(): Promise<void> {
  try {
    useLanIPv4Store.setState({ address: await host().ipc.invoke('get-lan-ipv4') });
  } catch (error) {
    console.error('[Window] Could not read the address of this computer:', error);
  }
}

/**
 * Browsers report no change from one network to another. Users make it outside the window, so the address is also
 * read when they return.
 */
const OCCASIONS = ['online', 'offline', 'focus'] as const;
/** The system reports a new network before it can be used, so the address is read again after this time. */
const SETTLE_MS = 2000;

/** Reads the address now and whenever it may have changed. The returned function stops that. */
export function followLanIPv4(): () => void {
  let settling: ReturnType<typeof setTimeout> | undefined;
  const updateNowAndLater = () => {
    void readAddress();
    clearTimeout(settling);
    settling = setTimeout(readAddress, SETTLE_MS);
  };
  void readAddress();
  for (const occasion of OCCASIONS) addEventListener(occasion, updateNowAndLater);
  return () => {
    clearTimeout(settling);
    for (const occasion of OCCASIONS) removeEventListener(occasion, updateNowAndLater);
  };
}
