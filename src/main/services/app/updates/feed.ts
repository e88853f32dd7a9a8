import { createPublicKey, verify } from 'node:crypto';
import { gt as isNewer } from 'semver';
import { parse } from 'yaml';
import { FailureError } from '#node/failure';
import { HttpError, requestText } from '#node/http';
import { services } from '#node/services';
import type { UpdateChannel } from '#shared/types/preferences';

export interface ReleaseFile {
  /** Relative to the address of the update feed. */
  readonly url: string;
  /** Encoded as Base64. */
  readonly sha512: string;
  readonly size?: number;
  readonly signature?: string;
}

export interface Release {
  readonly version: string;
  readonly releaseDate?: string;
  readonly files: readonly ReleaseFile[];
}

const TIMEOUT_MS = 10_000;
/** A real feed has a few kilobytes. */
const MAX_BYTES = 256 * 1024;

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { win32: '', darwin: '-mac' };

/** The address of the update feed for a channel and a kind of computer. */
export function feedUrl(
  channel: UpdateChannel,
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): string {
  const { feed } = services().updates;
  if (!feed) throw new FailureError('updateFeedNotSetUp');
  const system = SYSTEMS[platform] ?? (arch === 'arm64' ? '-linux-arm64' : '-linux');
  return `${feed.replace(/\/$/, '')}/${channel}${system}.yml`;
}

const isFile = (file: unknown): file is ReleaseFile => {
  const { url, sha512 } = (file ?? {}) as Partial<ReleaseFile>;
  return typeof url === 'string' && typeof sha512 === 'string';
};

async function readChannel(channel: UpdateChannel): Promise<Release> {
  const text = await requestText(feedUrl(channel), {
    headers: { 'cache-control': 'no-cache' },
    timeoutMs: TIMEOUT_MS,
    maxBytes: MAX_BYTES,
  });
  const { version, releaseDate, files } = (parse(text) ?? {}) as Record<string, unknown>;
  if (typeof version !== 'string' || !version) throw new FailureError('updateFeedInvalid');
  return {
    version,
    ...(releaseDate ? { releaseDate: String(releaseDate) } : {}),
    files: Array.isArray(files) ? files.filter(isFile) : [],
  };
}

/** Returns undefined when nothing was published on the channel yet. */
function undefinedIfNotFound(error: unknown): undefined {
  if (!(error instanceof HttpError && error.status === 404)) throw error;
}

/** The newest version on a channel. Users of the beta channel also get a stable version that is newer. */
export async function readFeed(channel: UpdateChannel): Promise<Release> {
  const beta = channel === 'beta' ? await readChannel('beta').catch(undefinedIfNotFound) : undefined;
  if (!beta) return readChannel('latest');
  const latest = await readChannel('latest').catch(undefinedIfNotFound);
  return latest && isNewer(latest.version, beta.version) ? latest : beta;
}

/** Throws when a signing key is set and this file of this version was not signed with it. */
export function checkSignature(version: string, { url, sha512, signature = '' }: ReleaseFile): void {
  const { signingKey } = services().updates;
  if (!signingKey) return;
  const text = Buffer.from(`${version}\n${url}\n${sha512}\n`);
  if (verify(null, text, createPublicKey(signingKey), Buffer.from(signature, 'base64'))) return;
  throw new FailureError('updateUntrusted', { version });
}
