/*
 * Finds the current Bedrock server download by asking the vendor's links service. The request and
 * the parsing of its JSON are retried together; the parsed answer is then searched for the
 * platform's link, and a failure there is final. Failures are logged with shortened details and
 * thrown with a brief message.
 */
import { HttpError, requestText } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { logDebug, logError } from '../log';

/** A release of the game vendor's server program. */
export interface BedrockRelease {
  /**
   * Taken from the file name in the link, or `unknown` when that has another form.
   */
  readonly version: string;
  readonly url: string;
}

function platformKey(platform: NodeJS.Platform = process.platform): 'win' | 'mac' | 'linux' {
  if (platform === 'win32') return 'win';
  return platform === 'darwin' ? 'mac' : 'linux';
}

/**
 * Everything is optional because the parsed JSON is not checked against this type.
 */
interface LinksAnswer {
  readonly result?: {
    readonly links?: readonly { readonly downloadType?: string; readonly downloadUrl?: string }[];
  };
}

const truncate = (text: string) =>
  text.length <= 2000 ? text : `${text.slice(0, 2000)}…(${text.length} total chars)`;

/** The current release for a platform. */
export async function fetchBedrockDownloadLink(
  platform: NodeJS.Platform = process.platform,
  signal?: AbortSignal,
): Promise<BedrockRelease> {
  const key = platformKey(platform);
  // The vendor has no server for macOS, and the application creates none there.
  const downloadType = key === 'win' ? 'serverBedrockWindows' : 'serverBedrockLinux';
  const url = services().bedrockLinks;
  logDebug('[BedrockLinks] request', { url, key, downloadType });
  const answer = await reliableRetry(() => askForLinks(url, signal), {
    signal,
    onRetry: ({ attempt, nextDelayMs, error }) =>
      logDebug('[BedrockLinks] retry', { attempt, nextDelayMs }, error),
  });
  const links = answer?.result?.links ?? [];
  if (links.length === 0) {
    logError('[BedrockLinks] malformed response (no links)', truncate(JSON.stringify(answer ?? null)));
    throw new Error('Malformed Bedrock server links API response');
  }
  const link = links.find((candidate) => candidate.downloadType === downloadType);
  // An entry of the right type but without a URL, or with an empty one, counts as missing too.
  if (!link?.downloadUrl) {
    const offered = links.map((candidate) => candidate.downloadType);
    logError('[BedrockLinks] missing platform link', { downloadType, offered });
    throw new Error(`No Bedrock download link for type: ${downloadType}`);
  }
  const [, version = 'unknown'] = /bedrock-server-([\d.]+)\.zip/.exec(link.downloadUrl) ?? [];
  logDebug('[BedrockLinks] resolved', { version, downloadType });
  return { version, url: link.downloadUrl };
}

async function askForLinks(url: string, signal: AbortSignal | undefined): Promise<LinksAnswer | null> {
  const headers = { 'user-agent': 'Mozilla/5.0', accept: 'application/json' };
  const text = await requestText(url, { headers, signal }).catch((error) => {
    // Errors without an HTTP status, such as a broken connection, pass through unchanged.
    if (!(error instanceof HttpError)) throw error;
    logError('[BedrockLinks] HTTP error', error.status, truncate(error.body));
    throw new Error(`Bedrock links API ${error.status}`, { cause: error });
  });
  try {
    return JSON.parse(text);
  } catch (error) {
    logError('[BedrockLinks] invalid JSON', truncate(text), error);
    throw new Error('Bedrock links API returned invalid JSON', { cause: error });
  }
}
