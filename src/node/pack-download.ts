import { isIP } from 'node:net';
import { type Digests, download } from './download';
import { isPrivateAddress } from './private-address';
import { services } from './services';

/** Services can be on this computer, as in the sandbox. */
const isOfService = ({ origin }: URL): boolean =>
  JSON.stringify(services())
    .match(/https?:\/\/[^/"]+/g)
    ?.includes(origin) === true;

/**
 * Refuses addresses of this computer and its network, where a request could change something. A name that leads there
 * cannot have a valid certificate, so https is required, as in the format of the packs.
 */
function checkAddress(url: URL): void {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const isPublic = url.protocol === 'https:' && !(isIP(host) && isPrivateAddress(host));
  if (!isPublic && !isOfService(url)) throw new Error(`Packs must not request files from ${url.origin}`);
}

interface Options {
  readonly digests: Digests;
  readonly size?: number;
  readonly signal?: AbortSignal;
}

/** `download` for a file in a pack's list. Packs are not trusted, and always name digests. */
export async function downloadPackFile(url: string, target: string, options: Options): Promise<void> {
  if (!Object.values(options.digests).some(Boolean)) throw new Error('The pack names no digest of the file');
  await download(url, target, { ...options, checkUrl: checkAddress });
}
