import { abortable, timeLimit } from './cancellation';

/** Stores secrets where only this user of the computer can read them. Throws while the store is locked or missing. */
export interface Secrets {
  read(name: string): Promise<string | undefined>;
  write(name: string, secret: string): Promise<void>;
  remove(name: string): Promise<void>;
}

/**
 * The desktop may ask the user to unlock the store. The question stays open after this time, but the caller
 * stops waiting.
 */
const TIMEOUT_MS = 20_000;

/** The store of Windows. The library for the other systems needs a file that a new Windows lacks. */
function windowsSecrets(service: string): Secrets {
  const store = () => import('./windows-secrets');
  const targetOf = (name: string) => `${name}.${service}`;
  return {
    read: async (name) => (await store()).readSecret(targetOf(name))?.toString('utf8') || undefined,
    write: async (name, secret) =>
      (await store()).writeSecret(targetOf(name), name, Buffer.from(secret, 'utf8')),
    remove: async (name) => void (await store()).removeSecret(targetOf(name)),
  };
}

/** The operating system's secret store. The library is loaded at the first use. */
export function systemSecrets(service: string): Secrets {
  if (process.platform === 'win32') return windowsSecrets(service);
  const entry = async (name: string) => {
    const { AsyncEntry } = await import('@napi-rs/keyring');
    // Without this, Linux could use a store that loses everything when the computer is switched off.
    return new AsyncEntry(service, name, { linux: { store: 'secret-service' } });
  };
  const withTimeout = <Value>(work: Promise<Value>) => abortable(work, timeLimit(TIMEOUT_MS));
  return {
    async read(name) {
      const secret = await withTimeout((await entry(name)).getSecret());
      return secret ? Buffer.from(secret).toString('utf8') : undefined;
    },
    async write(name, secret) {
      await withTimeout((await entry(name)).setSecret(Buffer.from(secret)));
    },
    async remove(name) {
      await withTimeout((await entry(name)).deleteCredential());
    },
  };
}
