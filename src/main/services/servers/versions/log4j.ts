import { join } from 'node:path';
import { download } from '#node/download';
import { FailureError, knownFailureOf } from '#node/failure';
import { exists } from '#node/paths';
import { services } from '#node/services';
import { compareGameVersions } from '#shared/rules/game-versions';
import type { ServiceAddresses } from '#shared/settings/services';
import type { Log4jPatchInfo } from '#shared/types/contract/servers/versions';

/*
 * Protects servers from 1.7 to 1.18 from the Log4j vulnerability, through which chat messages can run code. The
 * vendor's fix is a start argument, which for older versions names a settings file in the server's folder.
 */

const SETTINGS_ARGUMENT = '-Dlog4j.configurationFile=';

type Remedy = { readonly file: keyof ServiceAddresses['log4jSettings'] } | { readonly argument: string };

/** The fixes by the first game version that needs them and its release time, newest first. */
const REMEDIES: readonly (readonly [version: string, releaseTime: string, remedy?: Remedy])[] = [
  ['1.18.1', '2021-12-10T08:23:00Z'], // needs none any more
  ['1.17', '2021-05-27T09:39:21Z', { argument: '-Dlog4j2.formatMsgNoLookups=true' }],
  ['1.12', '2017-06-02T13:50:27Z', { file: 'log4j2_112-116.xml' }],
  ['1.7', '2013-10-22T15:04:05Z', { file: 'log4j2_17-111.xml' }],
];

const argumentOf = (remedy: Remedy) =>
  'argument' in remedy ? remedy.argument : SETTINGS_ARGUMENT + remedy.file;

const ARGUMENTS = REMEDIES.flatMap(([, , remedy]) => (remedy ? argumentOf(remedy) : []));

/** Whether an argument is one of these fixes. */
export const isLog4jFix = (argument: string): boolean => ARGUMENTS.includes(argument);

function patchOf(remedy: Remedy | undefined): Log4jPatchInfo {
  if (!remedy) return { jvmArgs: [] };
  const jvmArgs = [argumentOf(remedy)];
  if ('argument' in remedy) return { jvmArgs };
  return { jvmArgs, requiredFiles: [{ name: remedy.file, url: services().log4jSettings[remedy.file] }] };
}

/** The fix for a version that was released at this time. */
export function log4jPatchAt(releaseTime: string | number): Log4jPatchInfo {
  const time = new Date(releaseTime).getTime();
  return patchOf(REMEDIES.find(([, since]) => time >= Date.parse(since))?.[2]);
}

/** The fix for a version, which needs no internet. Undefined for the few versions whose name contains no number. */
export function log4jPatchFor(version: string): Log4jPatchInfo | undefined {
  const [, year, week] = /^(\d\d)w(\d\d)/.exec(version) ?? [];
  if (year) return log4jPatchAt(Date.UTC(2000 + Number(year), 0, 7 * Number(week)));
  const [, number, preview] = /^(\d+(?:\.\d+)+)(.*)$/.exec(version) ?? [];
  if (!number) return undefined;
  const isSince = (release: string) => {
    const difference = compareGameVersions(number, release);
    return preview ? difference > 0 : difference >= 0; // a preview precedes its release
  };
  return patchOf(REMEDIES.find(([release]) => isSince(release))?.[2]);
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
      const isSilent = (knownFailureOf(cause)?.code ?? 'serviceSilent') === 'serviceSilent';
      throw isSilent ? new FailureError('logProtectionMissing', {}, { cause }) : cause;
    }
  }
}
