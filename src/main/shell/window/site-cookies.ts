import { JsonFile } from '#node/json-file';
import type { DevTools } from './devtools';
import type { Cookie, CookieToSet } from './protocol';

/** Cookies grant access to the user's accounts. */
const OWNER_ONLY = 0o600;

const files = new Map<string, JsonFile<readonly Cookie[]>>();

function fileAt(path: string): JsonFile<readonly Cookie[]> {
  const file =
    files.get(path) ??
    new JsonFile<readonly Cookie[]>(path, {
      parse: (read) => (Array.isArray(read) ? (read as Cookie[]) : undefined),
      initial: () => [],
      mode: OWNER_ONLY,
    });
  files.set(path, file);
  return file;
}

/** A cookie without a leading dot in its domain is valid for that host only, which must be set by URL. */
const toCookieParameters = ({ domain, path, expires, ...cookie }: Cookie): CookieToSet => ({
  name: cookie.name,
  value: cookie.value,
  path,
  secure: cookie.secure,
  httpOnly: cookie.httpOnly,
  sameSite: cookie.sameSite,
  partitionKey: cookie.partitionKey,
  ...(domain.startsWith('.')
    ? { domain }
    : { url: `${cookie.secure ? 'https' : 'http'}://${domain}${path}` }),
  ...(expires > 0 && { expires }),
});

/** Stores the cookies of some hosts in a file between windows. */
export class SiteCookies {
  constructor(
    private readonly devTools: DevTools,
    private readonly browserContextId: string,
    private readonly path: string,
  ) {}

  async restore(): Promise<void> {
    const { devTools, browserContextId } = this;
    const cookies = await fileAt(this.path).read();
    const given = cookies.map((cookie) =>
      // Set one by one, so that an invalid cookie does not affect the others.
      devTools
        .send('Storage.setCookies', { cookies: [toCookieParameters(cookie)], browserContextId })
        .catch(() => {}),
    );
    await Promise.all(given);
  }

  /** Stores the wanted cookies. Those of other sites, such as advertisers, are dropped. */
  async keep(isWanted: (host: string) => boolean): Promise<void> {
    const { browserContextId } = this;
    const { cookies } = await this.devTools.send('Storage.getCookies', { browserContextId });
    await fileAt(this.path).write(cookies.filter(({ domain }) => isWanted(domain.replace(/^\./, ''))));
  }
}
