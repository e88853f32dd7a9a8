import { readdir, readFile } from 'node:fs/promises';
import { extname, join, resolve, sep } from 'node:path';

/** The page's own address. Names below "localhost" count as secure, and none of them is ever looked up outside. */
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

/** The origins in these settings that are reached without encryption: services that somebody runs for a trial. */
export function unencryptedOrigins(settings: unknown): readonly string[] {
  if (typeof settings === 'string') return settings.startsWith('http://') ? [new URL(settings).origin] : [];
  if (typeof settings !== 'object' || settings === null) return [];
  return [...new Set(Object.values(settings).flatMap(unencryptedOrigins))];
}

/**
 * What the page may do. Scripts come from its own files only. Libraries add style elements, so those may be inline.
 * Pictures and services come from the web over encrypted connections; `services` are those that a trial reaches
 * without. The sandbox leaves out new windows: the page can ask for one, and hears that there is none.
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

/** Answers the page's requests with the files of one folder. */
export class PageServer {
  readonly #root: string;
  /** Files in memory, by their paths. */
  readonly #held = new Map<string, Buffer>();

  constructor(
    folder: string,
    private readonly policy: string,
  ) {
    this.#root = resolve(folder) + sep;
  }

  /** Keeps all files in memory: the page stays whole when a package manager replaces them. */
  async hold(): Promise<void> {
    for (const entry of await readdir(this.#root, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      if (entry.isFile()) this.#held.set(path, await readFile(path));
    }
  }

  async answer(url: string): Promise<PageAnswer> {
    const path = this.#pathOf(url);
    const body = path && (this.#held.get(path) ?? (await readFile(path).catch(() => undefined)));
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
