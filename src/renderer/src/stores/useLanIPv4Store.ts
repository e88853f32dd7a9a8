import { create } from 'zustand';
import { host } from '../lib/host';

interface LanIPv4State {
  /** The address of this computer in its own network: null in none, nothing for the moment until the host has answered. */
  readonly address?: string | null;
}

export const useLanIPv4Store = create<LanIPv4State>()(() => ({}));

async function ask(): Promise<void> {
  try {
    useLanIPv4Store.setState({ address: await host().ipc.invoke('get-lan-ipv4') });
  } catch (error) {
    console.error('[Window] The address of this computer is not known:', error);
  }
}

/** Whoever has changed the network comes back to the window; the browser tells only when it comes and goes. */
const OCCASIONS = ['online', 'offline', 'focus'] as const;
/** A new network is told before its ways are there. */
const SETTLE_MS = 2000;

/** Asks for the address, now and whenever it may have become another one. The returned function ends that. */
export function followLanIPv4(): () => void {
  let settling: ReturnType<typeof setTimeout> | undefined;
  const askTwice = () => {
    void ask();
    clearTimeout(settling);
    settling = setTimeout(ask, SETTLE_MS);
  };
  void ask();
  for (const occasion of OCCASIONS) addEventListener(occasion, askTwice);
  return () => {
    clearTimeout(settling);
    for (const occasion of OCCASIONS) removeEventListener(occasion, askTwice);
  };
}
