/*
 * Turns what the runtime reports about the operating system into names and versions that people
 * recognise. The description itself is worked out from plain strings, with one branch per
 * platform, so it can be tested without that system. Reading the real values, including the
 * os-release file on Linux, happens once, and later callers share the result.
 */
import { readFile } from 'node:fs/promises';
import { arch, release, type } from 'node:os';

export interface OsDetails {
  /** The runtime's name of the platform: "linux", "win32", "darwin" … */
  readonly platform: string;
  readonly name: string;
  /** The name with the version, as in "Ubuntu 24.04". */
  readonly distro: string;
  readonly version: string;
  /** The release of the kernel. */
  readonly release: string;
  readonly arch: string;
  readonly distroId?: string;
}

type Description = Pick<OsDetails, 'name' | 'distro' | 'version' | 'distroId'>;

/**
 * Keyed by the major version of Darwin. The form "name (release name)" matters, because
 * describeMac takes these texts apart again.
 */
const DARWIN_MACOS_NAMES: Readonly<Record<number, string>> = {
  25: 'macOS 26 (Tahoe)',
  24: 'macOS 15 (Sequoia)',
  23: 'macOS 14 (Sonoma)',
  22: 'macOS 13 (Ventura)',
  21: 'macOS 12 (Monterey)',
  20: 'macOS 11 (Big Sur)',
  19: 'macOS 10.15 (Catalina)',
  18: 'macOS 10.14 (Mojave)',
  17: 'macOS 10.13 (High Sierra)',
  16: 'macOS 10.12 (Sierra)',
};

/** Windows versions between 7 and 10, by kernel version. */
const EARLIER_WINDOWS: Readonly<Record<string, readonly [name: string, version: string]>> = {
  '6.3': ['Windows 8.1', '8.1'],
  '6.2': ['Windows 8', '8.0'],
  '6.1': ['Windows 7', '7.0'],
};

const FIRST_BUILD_OF_WINDOWS_11 = 22000;

function describeLinux(kernel: string, osRelease: string): Description {
  // The first group catches a value in double quotes, the second any other. Anchoring at the line
  // start keeps ID from matching VERSION_ID. An empty value becomes undefined, so that the
  // fallbacks below apply.
  const value = (key: string): string | undefined => {
    const line = new RegExp(`^${key}=(?:"(.*)"|(.*))$`, 'm').exec(osRelease);
    return (line?.[1] ?? line?.[2])?.replace(/["']/g, '').trim() || undefined;
  };
  return {
    name: value('NAME') ?? 'Linux',
    distro: value('PRETTY_NAME') ?? `Linux ${kernel}`,
    version: value('VERSION_ID') ?? kernel,
    distroId: value('ID'),
  };
}

function describeWindows(kernel: string): Description {
  const [major, minor, build] = kernel.split('.');
  const distroId = 'windows';
  if (major === '10' && minor === '0') {
    // Windows 11 still reports kernel 10.0, so only the build tells them apart: 10.0.22631 gives
    // edition 11 and version 11.22631.
    const edition = Number(build) >= FIRST_BUILD_OF_WINDOWS_11 ? 11 : 10;
    const name = `Windows ${edition}`;
    return { name, distro: `${name} (Build ${build})`, version: `${edition}.${build}`, distroId };
  }
  // An unknown kernel such as 5.1 yields an empty list, leaves both undefined and falls through to
  // the general description.
  const [name, version] = EARLIER_WINDOWS[`${major}.${minor}`] ?? [];
  if (name && version) return { name, distro: name, version, distroId };
  return { name: 'Windows', distro: `Windows ${kernel}`, version: kernel, distroId };
}

function describeMac(kernel: string): Description {
  const [major = 0, minor = 0] = kernel.split('.').map(Number);
  const releaseName = DARWIN_MACOS_NAMES[major];
  const distroId = 'macos';
  if (major >= 20) {
    // Darwin 24 gives 24 - 9 = 15, and Darwin 25 gives 25 + 1 = 26. The minor number is taken over
    // from the kernel, so 24.1.0 becomes 15.1.
    const edition = major < 25 ? major - 9 : major + 1; // Apple skipped the numbers 16 to 25
    const version = `${edition}.${minor}`;
    return {
      name: releaseName?.split(' (')[0] ?? `macOS ${edition}`,
      distro: releaseName ? `${releaseName} (${version})` : `macOS ${version}`,
      version,
      distroId,
    };
  }
  // Splits "macOS 10.15 (Catalina)" into 10.15 and Catalina. With kernel 19.6.0 the name becomes
  // "macOS Catalina" and the version 10.15.6.
  const byName = /^macOS (\S+) \((.+)\)$/.exec(releaseName ?? '');
  if (major >= 17 && releaseName && byName) {
    return { name: `macOS ${byName[2]}`, distro: releaseName, version: `${byName[1]}.${minor}`, distroId };
  }
  return { name: 'macOS', distro: `macOS ${kernel}`, version: kernel, distroId };
}

/**
 * Describes an operating system from what it reports about itself. On Linux, `osRelease` is the text of
 * /etc/os-release.
 */
export function describeOs(platform: string, kernel: string, osType: string, osRelease = ''): Description {
  if (platform === 'linux') return describeLinux(kernel, osRelease);
  if (platform === 'win32') return describeWindows(kernel);
  if (platform === 'darwin') return describeMac(kernel);
  return { name: osType, distro: `${osType} ${kernel}`, version: kernel };
}

export function osFamilyFor(platform: string): string {
  if (platform === 'darwin') return 'macos';
  return platform === 'win32' ? 'windows' : platform;
}

async function readOsRelease(): Promise<string> {
  // The second path is tried only if the first cannot be read. A readable but empty file already
  // ends the search.
  for (const path of ['/etc/os-release', '/usr/lib/os-release']) {
    const text = await readFile(path, 'utf8').catch(() => undefined);
    if (text !== undefined) return text;
  }
  return '';
}

let details: Promise<OsDetails> | undefined;

/** The operating system of this computer, read once. */
export function getDetailedOsInfo(): Promise<OsDetails> {
  // The promise is kept, not its result, so callers that arrive during the first read wait for the
  // same one.
  details ??= (async () => {
    const { platform } = process;
    const osRelease = platform === 'linux' ? await readOsRelease() : '';
    return {
      platform,
      release: release(),
      arch: arch(),
      ...describeOs(platform, release(), type(), osRelease),
    };
  })();
  return details;
}
