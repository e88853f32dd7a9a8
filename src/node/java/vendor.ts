/*
 * Looks up the newest Java release in the vendor's catalogue, and installs a release after
 * checking it. `fetchLatestTemurinRelease` turns the catalogue's answer into a `TemurinRelease`.
 * `installTemurinRelease` takes such a record, checks the archive against its checksum and
 * signature, and only then unpacks and inspects it. Both downloads here, of small files and of the
 * archive, use `assertTrustedJavaUrl` as their address check.
 */
import { createReadStream } from 'node:fs';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { compareJavaVersions, javaMajorOf } from '#shared/rules/java-versions';
import { type OnStage, stageOf } from '#shared/texts/stages';
import { extractTarGz, extractZip } from '../archive';
import { download } from '../download';
import { renameWhenFree } from '../safe-file';
import { services } from '../services';
import { inspectJavaRuntime, type JavaArchitecture, javaBinaryIn } from './runtime';

/** A verified record of a release from the vendor's catalogue. */
export interface TemurinRelease {
  readonly major: number;
  readonly version: string;
  readonly releaseName: string;
  readonly architecture: JavaArchitecture;
  readonly os: string;
  /** SHA-256 in lower-case hexadecimal. */
  readonly checksum: string;
  readonly downloadUrl: string;
  readonly signatureUrl: string;
  readonly archiveName: string;
}

const MEBIBYTE = 1024 * 1024;

export function assertTrustedJavaUrl({ protocol, href }: URL): void {
  // This is a plain comparison of beginnings, so each configured one must reach past the host
  // name. Without the slash, `host.example` would also match `host.example.org`.
  const isTrusted = services().javaVendor.trusted.some((beginning) => href.startsWith(beginning));
  if (protocol !== 'https:' || !isTrusted) throw new Error('Untrusted Java update URL');
}

/** Fetches a small file from a trusted address. */
async function fetchTrusted(url: string): Promise<Buffer> {
  // `download` writes to a file, so even a small answer needs a folder of its own. It is removed
  // on failure too, and an error during removal does not hide the result.
  const folder = await mkdtemp(join(tmpdir(), 'vezorivarive-java-'));
  try {
    const file = join(folder, 'answer');
    await download(url, file, { checkUrl: assertTrustedJavaUrl, maxBytes: MEBIBYTE });
    return await readFile(file);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** The used fields of the catalogue's answer. Any of them may be missing. */
interface CatalogueEntry {
  readonly release_name?: unknown;
  readonly version?: {
    readonly major?: unknown;
    readonly openjdk_version?: unknown;
    readonly semver?: unknown;
  };
  readonly binary?: {
    readonly architecture?: unknown;
    readonly os?: unknown;
    readonly image_type?: unknown;
    readonly jvm_impl?: unknown;
    readonly package?: {
      readonly name?: unknown;
      readonly link?: unknown;
      readonly checksum?: unknown;
      readonly signature_link?: unknown;
    };
  };
}

/**
 * A platform that is not listed gives undefined, which `fetchLatestTemurinRelease` refuses before
 * any request.
 */
const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { win32: 'windows', darwin: 'mac', linux: 'linux' };

/** Returns the newest release of a major version for this system. */
export async function fetchLatestTemurinRelease(
  major: number,
  architecture: JavaArchitecture,
): Promise<TemurinRelease> {
  const os = SYSTEMS[process.platform];
  if (!os || !Number.isInteger(major) || major < 8) throw new Error('Unsupported Java release');
  const query = new URLSearchParams({
    architecture,
    os,
    image_type: 'jdk',
    vendor: 'eclipse',
    release_type: 'ga',
    heap_size: 'normal',
    project: 'jdk',
  });
  const url = `${services().javaVendor.api}/v3/assets/latest/${major}/hotspot?${query}`;
  const answer: unknown = JSON.parse((await fetchTrusted(url)).toString('utf8'));
  // Only the first entry counts. An empty list or an answer that is not a list becomes undefined,
  // which `checkRelease` rejects as invalid metadata.
  return checkRelease(Array.isArray(answer) ? answer[0] : undefined, { major, architecture, os });
}

type Wanted = Pick<TemurinRelease, 'major' | 'architecture' | 'os'>;

/**
 * Missing parts become empty objects, so their fields are undefined and fail the checks below
 * instead of causing a TypeError here.
 */
function checkRelease(entry: CatalogueEntry | null | undefined, request: Wanted): TemurinRelease {
  const { binary, version: versions, release_name: releaseName } = entry ?? {};
  const { name: archiveName, link: downloadUrl, checksum, signature_link } = binary?.package ?? {};
  const version = versions?.openjdk_version ?? versions?.semver;
  // Without a download link this yields `undefined.sig`, but the type check of `downloadUrl` below
  // then rejects the entry.
  const signatureUrl = signature_link ?? `${downloadUrl}.sig`;
  const isValid =
    versions?.major === request.major &&
    binary?.architecture === request.architecture &&
    binary.os === request.os &&
    binary.image_type === 'jdk' &&
    binary.jvm_impl === 'hotspot';
  // The archive name may not contain a slash or backslash, because it is later joined to the
  // scratch folder and must stay inside it. The version text must also belong to the requested
  // major version, not just the separate `major` field.
  if (
    !isValid ||
    typeof version !== 'string' ||
    javaMajorOf(version) !== request.major ||
    typeof releaseName !== 'string' ||
    typeof checksum !== 'string' ||
    !/^[0-9a-f]{64}$/i.test(checksum) ||
    typeof archiveName !== 'string' ||
    !/^[\w.+-]+\.(?:tar\.gz|zip)$/.test(archiveName) ||
    typeof downloadUrl !== 'string' ||
    typeof signatureUrl !== 'string'
  ) {
    throw new Error('Invalid Temurin release metadata');
  }
  for (const url of [downloadUrl, signatureUrl]) assertTrustedJavaUrl(new URL(url));
  // The pattern above accepts both cases, while the record promises a lower-case checksum.
  const file = { checksum: checksum.toLowerCase(), downloadUrl, signatureUrl, archiveName };
  return { ...request, version, releaseName, ...file };
}

/**
 * Downloads, verifies and unpacks a release into a new folder, and returns the path of its executable. No file of it
 * runs before its signature is verified. Temporary files remain in the parent folder.
 */
export async function installTemurinRelease(
  release: TemurinRelease,
  destination: string,
  onStage: OnStage = () => {},
): Promise<string> {
  // The parent folder receives the archive and the unpacked files, so the caller should pass a
  // destination inside a scratch folder and clean that up.
  const scratch = dirname(destination);
  const { archiveName, downloadUrl, checksum, signatureUrl } = release;
  const archive = join(scratch, archiveName);
  onStage(stageOf('downloadingJava'));
  // The signature and the key come before the large archive, so a failure to get either of them
  // costs little time.
  const signature = await fetchTrusted(signatureUrl);
  const key = await fetchTrusted(services().javaVendor.signingKey);
  await download(downloadUrl, archive, {
    checkUrl: assertTrustedJavaUrl,
    digests: { sha256: checksum },
    maxBytes: 1024 * MEBIBYTE,
  });
  // This must stay before the extraction, so that no unpacker reads an archive whose signature has
  // not been verified.
  await verifyReleaseSignature(archive, signature, key.toString('utf8'));

  onStage(stageOf('extractingJava'));
  const extracted = join(scratch, 'extracted');
  await (archiveName.endsWith('.zip') ? extractZip : extractTarGz)(archive, extracted);
  const entries = await readdir(extracted, { withFileTypes: true });
  // Exactly one top-level folder is expected, and files beside it are ignored. That folder itself
  // becomes the destination, without an extra level.
  const [folder, ...others] = entries.filter((entry) => entry.isDirectory());
  if (!folder || others.length > 0) throw new Error('Unexpected Java archive layout');
  await renameWhenFree(join(extracted, folder.name), destination);
  return checkedJavaIn(destination, release);
}

/** The executable of an unpacked runtime. Throws when it differs from the release's record. */
async function checkedJavaIn(folder: string, { version, architecture }: TemurinRelease): Promise<string> {
  const javaPath = javaBinaryIn(folder);
  const java = javaPath && (await inspectJavaRuntime(javaPath));
  // A missing executable and a runtime that cannot be inspected end here too, since `java` is then
  // empty.
  if (!java || java.architecture !== architecture || compareJavaVersions(java.version, version) !== 0) {
    throw new Error('Downloaded Java does not match the requested release');
  }
  return javaPath;
}

/** The vendor publishes signatures in binary and in text form. */
async function readSignature(given: Uint8Array) {
  const { readSignature: read } = await import('openpgp');
  // Latin-1 maps each byte to one character, so binary data can be searched for the text header
  // without decoding errors.
  const text = Buffer.from(given).toString('latin1');
  return text.trimStart().startsWith('-----BEGIN')
    ? read({ armoredSignature: text })
    : read({ binarySignature: given });
}

/** Throws unless the file is signed with the vendor's key. `armoredKey` itself is checked by its fingerprint. */
async function verifyReleaseSignature(
  file: string,
  signature: Uint8Array,
  armoredKey: string,
): Promise<void> {
  const openpgp = await import('openpgp'); // loaded on demand, because it is large and seldom needed
  const key = await openpgp.readKey({ armoredKey });
  // The key is itself downloaded, so it counts only if its fingerprint equals the configured one.
  if (key.getFingerprint() !== services().javaVendor.keyFingerprint) {
    throw new Error('Untrusted Java release signing key');
  }
  const content = createReadStream(file);
  // The archive is passed as a stream, since it may have up to 1024 MiB and should not be held in
  // memory.
  const { data, signatures } = await openpgp.verify({
    message: await openpgp.createMessage({ binary: Readable.toWeb(content) }),
    signature: await readSignature(signature),
    verificationKeys: key,
    format: 'binary',
  });
  const reader = data.getReader();
  while (!(await reader.read()).done); // the result is known only after the last byte
  // `Promise.all` succeeds for an empty list, so a file without signatures would pass without this
  // check.
  if (signatures.length === 0) throw new Error('Java release has no valid signature');
  // Each `verified` promise rejects for an invalid signature, so a single bad one fails the whole
  // release.
  await Promise.all(signatures.map(({ verified }) => verified));
}
