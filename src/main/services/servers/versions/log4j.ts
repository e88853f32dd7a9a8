import { join } from 'node:path';
import { download } from '#node/download';
import { exists } from '#node/paths';
import { services } from '#node/services';
import type { ServiceAddresses } from '#shared/settings/services';
import type { Log4jPatchInfo } from '#shared/types/contract/servers/versions';

/*
 * Protects servers from 1.7 to 1.18 from the Log4j vulnerability, through which chat messages can run code. The
 * vendor's fix is a start argument, which for older versions names a settings file in the server's folder.
 */

const SETTINGS_ARGUMENT = '-Dlog4j.configurationFile=';

type Remedy = { readonly file: keyof ServiceAddresses['log4jSettings'] } | { readonly argument: string };

/** The fixes by release time of the first game version that needs them, newest first. */
const REMEDIES: readonly (readonly [since: string, remedy?: Remedy])[] = [
  ['2021-12-10T08:23:00Z'], // 1.18.1 needs none any more
  ['2021-05-27T09:39:21Z', { argument: '-Dlog4j2.formatMsgNoLookups=true' }], // 1.17
  ['2017-06-02T13:50:27Z', { file: 'log4j2_112-116.xml' }], // 1.12
  ['2013-10-22T15:04:05Z', { file: 'log4j2_17-111.xml' }], // 1.7
];

/** The fix for a version with this release time. */
export function log4jPatchFor(releaseTime: string): Log4jPatchInfo {
  const time = Date.parse(releaseTime);
  const [, remedy] = REMEDIES.find(([since]) => time >= Date.parse(since)) ?? [];
  if (!remedy) return { jvmArgs: [] };
  if ('argument' in remedy) return { jvmArgs: [remedy.argument] };
  const url = services().log4jSettings[remedy.file];
  return { jvmArgs: [SETTINGS_ARGUMENT + remedy.file], requiredFiles: [{ name: remedy.file, url }] };
}

/**
 * Downloads the settings files in the server's arguments, unless they exist. If this throws, the server must not start,
 * because it would be vulnerable and would not log.
 */
export async function placeLog4jSettings(serverPath: string, jvmArgs: readonly string[]): Promise<void> {
  for (const [name, url] of Object.entries(services().log4jSettings)) {
    const target = join(serverPath, name);
    if (!jvmArgs.includes(SETTINGS_ARGUMENT + name) || (await exists(target))) continue;
    const [, sha1] = /\/([0-9a-f]{40})\/[^/]+$/.exec(url) ?? [];
    try {
      if (!sha1) throw new Error(`${url} names no SHA-1`);
      await download(url, target, { digests: { sha1 }, maxBytes: 1024 * 1024 });
    } catch (cause) {
      throw new Error(`Failed to download Log4j patch file: ${name}`, { cause });
    }
  }
}
