import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { createMessage, generateKey, sign } from 'openpgp';
import { create } from 'tar';
import { preload } from '../preload';
import { StandIn } from '../stand-in';

/**
 * The application uses only https for this vendor. With the variables of `environment`, this address leads to the
 * stand-in.
 */
const HTTPS = 'https://java-vendor.sandbox';

/** A full path, because scripts of packs have the stand-in first in their PATH. */
const machinesJava = () => {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return folders.map((folder) => join(folder, 'java')).find((path) => existsSync(path)) ?? 'java';
};

const script = (version: string) => `#!/bin/bash
# The machine's own Java, which gives itself out for another version.
if [[ " $* " == *" -version "* && " $* " != *PrintFlagsFinal* ]]; then
  echo 'openjdk version "${version.replace(/[+-].*/, '')}"'
  echo '    java.runtime.version = ${version}'
  echo "    os.arch = $(uname -m)"
  exit
fi
exec -a "$0" "${machinesJava()}" "$@"
`;

/** The executable in a runtime for this system. */
export const JAVA = process.platform === 'win32' ? 'bin/java.exe' : 'bin/java';

/**
 * Writes a runtime with the layout of the vendor's archives. STAND_IN_JAVA names a program for Windows that runs the
 * script beside it.
 */
export async function writeJdk(
  folder: string,
  version: string,
  os = process.platform === 'win32' ? 'windows' : 'linux',
): Promise<void> {
  const bin = join(folder, os === 'mac' ? 'Contents/Home' : '', 'bin');
  const program = os === 'windows' ? process.env.STAND_IN_JAVA : undefined;
  await mkdir(bin, { recursive: true });
  if (program) await copyFile(program, join(bin, 'java.exe'));
  const name = os === 'windows' && !program ? 'java.exe' : 'java';
  await writeFile(join(bin, name), script(version), { mode: 0o755 });
}

async function pack(version: string, os: string): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'java-vendor-'));
  try {
    await writeJdk(join(folder, `jdk-${version}`), version, os);
    return await buffer(create({ gzip: true, cwd: folder }, [`jdk-${version}`]));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

interface Release {
  readonly archive: Buffer;
  readonly signature: Buffer;
}

/** The catalogue's record of a release. */
export interface JavaVendorEntry {
  readonly release_name: string;
  readonly version: { readonly major: number; readonly openjdk_version: string };
  readonly binary: {
    readonly architecture: string;
    readonly os: string;
    readonly image_type: string;
    readonly jvm_impl: string;
    readonly package: {
      readonly name: string;
      readonly link: string;
      readonly checksum: string;
      readonly signature_link: string;
    };
  };
}

/** The vendor of the Java runtimes: the catalogue, signed archives, and their public key. */
export async function javaVendor() {
  const { privateKey, publicKey } = await generateKey({ userIDs: [{ name: 'Sandbox' }], format: 'object' });
  /** By archive name. Parallel requests share the same release. */
  const releases = new Map<string, Promise<Release>>();

  async function release(version: string, os: string): Promise<Release> {
    const archive = await pack(version, os);
    const message = await createMessage({ binary: archive });
    const signed = { message, signingKeys: privateKey, detached: true } as const;
    const signature =
      options.signature === 'binary'
        ? await sign({ ...signed, format: 'binary' })
        : await sign({ ...signed, format: 'armored' });
    return { archive, signature: Buffer.from(signature) };
  }

  /** Settings that tests may change. */
  const options = {
    /** The newest version by major version. */
    latest: { 8: '1.8.0_472-b08', 17: '17.0.17+10', 21: '21.0.9+10-LTS', 25: '25.0.1+8-LTS' } as Record<
      string,
      string
    >,
    /** Returns the catalogue's record of a release. */
    describe: (entry: JavaVendorEntry): unknown => entry,
    key: publicKey.armor(),
    /** The format of signatures for releases that have not been requested yet. */
    signature: 'binary' as 'binary' | 'armored',
  };

  const standIn: StandIn = new StandIn(
    'java-vendor',
    {
      'GET /v3/assets/latest/:major/hotspot': async ({ query }, { major = '' }) => {
        const version = options.latest[major];
        if (!version) return { status: 404, json: { errorMessage: 'No releases match the request' } };
        const [architecture, os] = ['architecture', 'os'].map((name) => query.get(name) ?? '') as [
          string,
          string,
        ];
        const name = `OpenJDK${major}U-jdk_${architecture}_${os}_hotspot_${version.replace('+', '_')}.tar.gz`;
        const made = releases.get(name) ?? release(version, os);
        releases.set(name, made);
        const { archive } = await made;
        const link = `${HTTPS}/adoptium/temurin${major}-binaries/releases/download/${name}`;
        const entry: JavaVendorEntry = {
          release_name: `jdk-${version}`,
          version: { major: Number(major), openjdk_version: version },
          binary: {
            architecture,
            os,
            image_type: 'jdk',
            jvm_impl: 'hotspot',
            package: {
              name,
              link,
              checksum: createHash('sha256').update(archive).digest('hex'),
              signature_link: `${link}.sig`,
            },
          },
        };
        return { json: [options.describe(entry)] };
      },
      'GET /adoptium/*/releases/download/:name': (_request, { name }) => ({
        status: 302,
        headers: { location: `${HTTPS}/assets/${name}` },
      }),
      'GET /assets/:name': async (_request, { name = '' }) => {
        const made = await releases.get(name.replace(/\.sig$/, ''));
        if (!made) return { status: 404 };
        return { body: name.endsWith('.sig') ? made.signature : made.archive };
      },
      'GET /artifactory/api/gpg/key/public': () => ({ body: options.key }),
    },
    () => ({
      javaVendor: {
        api: HTTPS,
        signingKey: `${HTTPS}/artifactory/api/gpg/key/public`,
        keyFingerprint: publicKey.getFingerprint(),
        trusted: [`${HTTPS}/`],
      },
    }),
  );
  return Object.assign(standIn, {
    options,
    /** Environment variables that lead a Node process to this stand-in. */
    environment: () => ({
      NODE_OPTIONS: preload(pathToFileURL('sandbox/https-transport.mjs')),
      SANDBOX_HOSTS: JSON.stringify({ [HTTPS]: standIn.url }),
    }),
  });
}
