import { readdir, readFile } from 'node:fs/promises';
import { extname, join, resolve, sep } from 'node:path';

/** The page's address. Names below "localhost" count as secure and are never looked up on the internet. */
export const ORIGIN = 'http://vezorivarive.localhost';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.md': 'text/markdown; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.ogg': 'audio/ogg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** The origins in the settings that use no encryption, such as test services. */
export function unencryptedOrigins(settings: unknown): readonly string[] {
  if (typeof settings === 'string') return settings.startsWith('http://') ? [new URL(settings).origin] : [];
  if (typeof settings !== 'object' || settings === null) return [];
  return [...new Set(Object.values(settings).flatMap(unencryptedOrigins))];
}

/**
 * The page's Content-Security-Policy. Scripts come only from the page's own files. Inline styles are
 * allowed, because libraries need them. Pictures and services require encryption, except those in
 * `services`. The sandbox blocks new windows.
 */
export function contentSecurityPolicy(services: readonly string[] = []): string {
  const plain = services.map((origin) => ` ${origin}`).join('');
  return [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: https:${plain}`,
    "font-src 'self' data:",
    "media-src 'self' data: blob:",
    `connect-src 'self' data: blob: https: wss:${plain}`,
    "worker-src 'self'",
    "manifest-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
    'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads',
  ].join('; ');
}

export interface PageAnswer {
  readonly status: 200 | 404;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Buffer;
}

/** Answers the page's requests with files from one folder. */
export class PageServer {
  readonly #root: string;
  /** Cached files by path. */
  readonly #cachedFiles = new Map<string, Buffer>();

  constructor(
    folder: string,
    private readonly policy: string,
  ) {
    this.#root = resolve(folder) + sep;
  }

  /** Loads all files into memory, so that the page keeps working when a package manager replaces them. */
  async cacheFiles(): Promise<void> {
    for (const entry of await readdir(this.#root, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      if (entry.isFile()) this.#cachedFiles.set(path, await readFile(path));
    }
  }

  async answer(url: string): Promise<PageAnswer> {
    const path = this.#pathOf(url);
    const body = path && (this.#cachedFiles.get(path) ?? (await readFile(path).catch(() => undefined)));
    const type = body ? CONTENT_TYPES[extname(path).toLowerCase()] : CONTENT_TYPES['.txt'];
    return {
      status: body ? 200 : 404,
      headers: {
        'content-type': type ?? 'application/octet-stream',
        'content-security-policy': this.policy,
        'x-content-type-options': 'nosniff',
        'cache-control': 'no-store',
      },
      body: body || Buffer.from('Not found'),
    };
  }

  #pathOf(url: string): string | undefined {
    let name: string;
    try {
      name = decodeURIComponent(new URL(url).pathname);
    } catch {
      return undefined;
    }
    if (name.includes('\0')) return undefined;
    const path = join(this.#root, name.endsWith('/') ? `${name}index.html` : name);
    return path.startsWith(this.#root) ? path : undefined;
  }
}
