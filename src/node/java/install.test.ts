import { once } from 'node:events';
import { promises as files, readdirSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { generateKey } from 'openpgp';
import { expect, onTestFinished, test } from 'vitest';
import { formatStage } from '#shared/texts/stages';
import { JAVA, type JavaVendorEntry, writeJdk } from '../../../sandbox/stand-ins/java-vendor';
import { endGroup, startProgram } from '../processes';
import { architectureFor, installJava } from './install';
import { findInstalledJava } from './managed-folder';
import { inspectJavaRuntime, readJavaVersion } from './runtime';
import { setUpJava } from './testing/setup';

const setup = setUpJava();

// On Windows, 17 is listed as not offered for ARM and gives x64, while 21 gives aarch64. Linux has
// no such list, so even 8 stays aarch64.
test.each([
  [17, 'win32', 'arm64', 'x64'],
  [21, 'win32', 'arm64', 'aarch64'],
  [8, 'darwin', 'arm64', 'x64'],
  [17, 'darwin', 'arm64', 'aarch64'],
  [8, 'linux', 'arm64', 'aarch64'],
  [21, 'linux', 'x64', 'x64'],
] as const)('Java %i for %s on %s is the one for %s', (major, platform, processor, architecture) => {
  expect(architectureFor(major, platform, processor)).toBe(architecture);
});

test('Windows on ARM gets a Java for ARM, even when Node is built for Intel processors', () => {
  onTestFinished(() => {
    delete process.env.PROCESSOR_IDENTIFIER;
  });
  // The default processor is worked out at each call, and a value that begins with ARM outweighs
  // `process.arch`. The result is therefore the same on every test machine.
  process.env.PROCESSOR_IDENTIFIER = 'ARMv8 (64-bit) Family 8 Model 1 Revision 201, Qualcomm';
  expect(architectureFor(21, 'win32')).toBe('aarch64');
});

test('accepts a signature in text form', async () => {
  setup.vendor.options.signature = 'armored';
  try {
    expect(await installJava(setup.root, 17)).toBe(join(setup.root, `jdk-17/${JAVA}`));
  } finally {
    setup.vendor.options.signature = 'binary';
  }
});

test('waits while a virus scanner looks at the unpacked files', async () => {
  const { rename } = files;
  const held = new Set<unknown>();
  onTestFinished(() => {
    files.rename = rename;
    syncBuiltinESMExports();
  });
  // Refuses the first move of each source path and lets later ones through, so the installation
  // succeeds only if it tries again after EPERM.
  files.rename = async (from, to) => {
    if (held.has(from)) return rename(from, to);
    held.add(from);
    throw Object.assign(new Error('EPERM: operation not permitted'), { code: 'EPERM' });
  };
  // Named imports of a built-in module keep the old function until this call. Without it,
  // `install.ts` would go on using the real `rename`.
  syncBuiltinESMExports();
  expect(await installJava(setup.root, 17)).toBe(join(setup.root, `jdk-17/${JAVA}`));
  // At least two different paths were refused, so more than one step of the installation had to
  // try again.
  expect(held.size).toBeGreaterThan(1);
});

test('parallel calls install a major version once and replace an older one', async () => {
  const { root, vendor } = setup;
  await writeJdk(join(root, 'jdk-21'), '21.0.3+9');
  const stages: string[] = [];
  // Both calls have the same key, made of the root and 21, so the second joins the first and only
  // one `onStage` is needed.
  const paths = await Promise.all([
    installJava(root, 21, (stage) => stages.push(formatStage(stage))),
    installJava(root, 21),
  ]);
  expect(paths).toEqual(Array(2).fill(join(root, `jdk-21/${JAVA}`)));
  expect(await inspectJavaRuntime(paths[0])).toEqual({
    version: '21.0.9+10-LTS',
    architecture: expect.any(String),
  });
  expect(stages).toEqual(['Downloading Java', 'Extracting Java']);
  // With no pointer and no program running from it, the old folder itself is replaced. Neither a
  // scratch folder nor a pointer file may stay behind.
  expect(readdirSync(root)).toEqual(['jdk-21']);
  // Catalogue queries begin with /v3/, so this pattern leaves them out and counts the archive's
  // downloads.
  expect(vendor.requests.filter(({ path }) => /^\/assets\/.*gz$/.test(path))).toHaveLength(1);
});

test('keeps a runtime in use, and installs the new one beside it as the current one', async () => {
  const { root } = setup;
  await writeJdk(join(root, 'jdk-21'), '21.0.3+9');
  // Bash takes the last argument as `$0` and turns into `sleep` under that name, so the process
  // looks like a Java started from the old folder.
  const running = startProgram('bash', ['-c', 'exec -a "$0" sleep 60', join(root, `jdk-21/${JAVA}`)]);
  try {
    await once(running, 'spawn');
    const path = await installJava(root, 21);
    expect(path).toMatch(/jdk-21-quorl-[0-9a-f]{16}-[0-9a-f]{8}\/bin\/java$/);
    // Both folder names count as major version 21, so it is the pointer that decides between them.
    expect(await findInstalledJava(root, 21)).toBe(path);
    expect(await readJavaVersion(join(root, `jdk-21/${JAVA}`))).toBe('21.0.3');
  } finally {
    await endGroup(running, { graceMs: 0 });
  }
});

/** The catalogue's file record of another release. */
async function packageOf(major: number): Promise<JavaVendorEntry['binary']['package']> {
  const answer = await fetch(
    `${setup.vendor.url}/v3/assets/latest/${major}/hotspot?architecture=x64&os=linux`,
  );
  const [entry] = (await answer.json()) as JavaVendorEntry[];
  if (!entry) throw new Error('The catalogue is empty');
  return entry.binary.package;
}

type Package = JavaVendorEntry['binary']['package'];
/**
 * Builds a function for the vendor's `describe` option that overrides some fields of the file
 * record. It copies each level, so the catalogue's own entry stays as it was and all other fields
 * remain valid.
 */
const withPackage = (change: (file: Package) => Partial<Package>) => (entry: JavaVendorEntry) => ({
  ...entry,
  binary: { ...entry.binary, package: { ...entry.binary.package, ...change(entry.binary.package) } },
});

// Each row holds the end of the test's name, a part of the expected message, and a function that
// prepares the faulty entry. The function runs inside the test, since some rows need the running
// vendor.
test.each<[string, string, () => unknown]>([
  [
    'names a file elsewhere',
    'Invalid Temurin release metadata',
    () => withPackage(() => ({ name: '../jdk.tar.gz' })),
  ],
  [
    'has an archive of another kind',
    'Invalid Temurin release metadata',
    () => withPackage(() => ({ name: 'jdk.tar.xz' })),
  ],
  [
    'has half a checksum',
    'Invalid Temurin release metadata',
    () => withPackage(({ checksum }) => ({ checksum: checksum.slice(1) })),
  ],
  ['has another checksum', 'sha256', () => withPackage(() => ({ checksum: 'a'.repeat(64) }))],
  [
    'leads to a stranger',
    'Untrusted Java update URL',
    () => withPackage(() => ({ link: 'https://example.org/jdk.tar.gz' })),
  ],
  [
    'leads away from https',
    'Untrusted Java update URL',
    () => withPackage(({ link }) => ({ link: link.replace('https', 'http') })),
  ],
  [
    'is for another major',
    'Invalid Temurin release metadata',
    () => (entry: JavaVendorEntry) => ({ ...entry, version: { major: 22 } }),
  ],
  ['tells nothing', 'Invalid Temurin release metadata', () => () => null],
  [
    'has manipulated files',
    'Signed digest did not match',
    async () => {
      // The checksum fits the archive of 17, but the signature link is still that of 21, so only
      // the signature can reveal the exchange.
      const { link, checksum } = await packageOf(17);
      return withPackage(() => ({ link, checksum }));
    },
  ],
  [
    'has another release of the vendor',
    'does not match the requested release',
    async () => {
      // Archive, checksum and signature all belong to 17 and agree with each other. What remains
      // to be noticed is that the content is not the requested 21.
      const { link, checksum, signature_link } = await packageOf(17);
      return withPackage(() => ({ link, checksum, signature_link }));
    },
  ],
  ['has no signature', '404', () => withPackage(({ link }) => ({ signature_link: `${link}.asc` }))],
  [
    'has the signature of another key',
    'Untrusted Java release signing key',
    async () => {
      const { publicKey } = await generateKey({ userIDs: [{ name: 'Somebody' }], format: 'object' });
      setup.vendor.options.key = publicKey.armor();
      return (entry: JavaVendorEntry) => entry;
    },
  ],
])('a release that %s is not installed', async (_case, message, prepare) => {
  const { root, vendor } = setup;
  const { key } = vendor.options;
  await writeJdk(join(root, 'jdk-21'), '21.0.3+9');
  // `prepare` finishes before `describe` changes, so `packageOf` still reads unaltered entries.
  vendor.options.describe = (await prepare()) as typeof vendor.options.describe;
  try {
    await expect(installJava(root, 21)).rejects.toThrow(message);
  } finally {
    vendor.options.key = key;
  }
  // A refused release must leave the older runtime working and nothing beside it.
  expect(readdirSync(root)).toEqual(['jdk-21']);
  expect(await readJavaVersion(join(root, `jdk-21/${JAVA}`))).toBe('21.0.3');
});
