import { abortable } from '#node/cancellation';

/** Keeps secrets where only this user of the computer can read them. Fails while it is locked, or when there is none. */
export interface Secrets {
  read(name: string): Promise<string | undefined>;
  write(name: string, secret: string): Promise<void>;
  remove(name: string): Promise<void>;
}

/** The desktop may ask the user to unlock it. The question stays, but nobody waits longer for the answer. */
const PATIENCE_MS = 20_000;

/** The store of the operating system. It loads at the first use. */
export function systemSecrets(service: string): Secrets {
  const entry = async (name: string) => {
    const { AsyncEntry } = await import('@napi-rs/keyring');
    // Otherwise Linux would fall back on a store that forgets everything when the computer is switched off.
    return new AsyncEntry(service, name, { linux: { store: 'secret-service' } });
  };
  const inTime = <Value>(work: Promise<Value>) => abortable(work, AbortSignal.timeout(PATIENCE_MS));
  return {
    async read(name) {
      const secret = await inTime((await entry(name)).getSecret());
      return secret ? Buffer.from(secret).toString('utf8') : undefined;
    },
    // As bytes, of which Windows takes twice as many as of letters.
    async write(name, secret) {
      await inTime((await entry(name)).setSecret(Buffer.from(secret)));
    },
    async remove(name) {
      await inTime((await entry(name)).deleteCredential());
    },
  };
}
