// `npm run package`: builds the downloads for every system in `dist/packages`. `npm run package -- win-x64`
// builds those of one system; `--own-node` includes the Node of this computer and downloads nothing.
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildStale } from './build.mjs';
import { productName, root, version, writeApplication } from './packaging/application.mjs';
import { checkNeeds } from './packaging/binaries.mjs';
import { feedName, writeFeed } from './packaging/feed.mjs';
import { findDebianPacker, findRuntime, packAppImage, packDebian, packFolder } from './packaging/linux.mjs';
import { packMac } from './packaging/macos.mjs';
import { signer } from './packaging/run.mjs';
import { megabytes, sizeOf } from './packaging/sizes.mjs';
import { ownSystem, SYSTEMS } from './packaging/systems.mjs';
import { findInstallerMaker, packWindows } from './packaging/windows.mjs';

/**
 * The packages for each family of systems: file extension, and the installation kind that the application is
 * told.
 */
const PACKAGES = {
  linux: [
    { kind: 'folder', ending: '.tar.gz', pack: packFolder },
    {
      kind: 'apt',
      ending: '.deb',
      pack: packDebian,
      needs: () => ({ packer: findDebianPacker() }),
      missing: 'dpkg-deb, which comes with Debian and Ubuntu',
    },
    {
      kind: 'appimage',
      ending: '.AppImage',
      pack: packAppImage,
      needs: () => ({ runtime: findRuntime() }),
      missing:
        'the AppImage runtime (VEZORIVARIVE_APPIMAGE_RUNTIME names its file) or mksquashfs (on Debian: apt install squashfs-tools)',
    },
  ],
  win: [
    {
      kind: 'installer',
      ending: '-setup.exe',
      pack: packWindows,
      isSigned: true,
      needs: () => ({ makensis: findInstallerMaker() }),
      missing: 'makensis (on Debian: apt install nsis)',
    },
  ],
  mac: [{ kind: 'brew', ending: '.zip', pack: packMac, isSigned: true }],
};

/** Without this one, friends join through tunnels or the home network only. */
const MODULES_TO_DO_WITHOUT = ['node_datachannel.node'];

const nameStart = (system) => `${productName}-${version}-${system}`;

/**
 * Builds the packages of some systems in parallel, and the feeds that tell installed applications about them. A
 * failed package does not stop the others. Resolves with whether all were built; missing tools are only reported.
 *
 * @param {{ systems: readonly string[], out: string, kinds?: readonly string[], usesOwnNode?: boolean,
 *   cache?: string, say?: (line: string) => void }} options
 */
export async function makePackages({
  systems,
  out,
  kinds,
  usesOwnNode = false,
  cache = join(root, 'dist', 'packages', '.npm'),
  say = console.log,
}) {
  mkdirSync(out, { recursive: true });
  const work = mkdtempSync(join(out, '.work-'));
  const missing = new Set();
  const feeds = new Set();
  let isWell = true;

  const make = async (system, { kind, ending, pack, needs, missing: what, isSigned }) => {
    const file = join(out, nameStart(system) + ending);
    rmSync(file, { force: true }); // an old package must not pass for a new one
    feeds.add(feedName(system, version));
    const needed = needs?.() ?? {};
    if (Object.values(needed).includes(undefined)) return missing.add(`${what}, for ${ending.slice(1)}`);
    const place = join(work, `${system}-${kind}`);
    const application = join(place, productName);
    const absent = await writeApplication(application, { system, kind, build, usesOwnNode, cache });
    for (const program of absent) missing.add(program);
    for (const need of checkNeeds(application, MODULES_TO_DO_WITHOUT)) missing.add(`${need}, on ${system}`);
    const installed = megabytes(sizeOf(application));
    await pack({ application, file, arch: SYSTEMS[system].arch, work: place, ...needed });
    rmSync(place, { recursive: true });
    say(`${basename(file)}: ${megabytes(sizeOf(file))}, installed ${installed}`);
    if (isSigned && !signer()) missing.add('the signature of Windows and macOS (VEZORIVARIVE_SIGNER)');
  };

  const build = join(work, 'build');
  try {
    await buildStale({ packaged: true, dist: build });
    const jobs = systems.flatMap((system) =>
      PACKAGES[SYSTEMS[system].family]
        .filter(({ kind }) => !kinds || kinds.includes(kind))
        .map((one) =>
          make(system, one).catch((error) => {
            isWell = false;
            say(`${nameStart(system)}${one.ending} was not made: ${error.message}`);
          }),
        ),
    );
    await Promise.all(jobs);
    for (const name of feeds) {
      const sharing = Object.keys(SYSTEMS).filter((system) => feedName(system, version) === name);
      const files = readdirSync(out).filter((file) =>
        sharing.some((system) => file.startsWith(nameStart(system))),
      );
      if (files.length === 0) rmSync(join(out, name), { force: true });
      else writeFeed(out, { name, version, files: files.sort().map((file) => join(out, file)) });
    }
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
  for (const what of missing) say(`Missing: ${what}`);
  return isWell;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const args = process.argv.slice(2);
  const usesOwnNode = args.includes('--own-node');
  const wanted = args.filter((argument) => !argument.startsWith('--'));
  const unknown = wanted.filter((system) => !(system in SYSTEMS));
  if (unknown.length > 0) {
    console.error(`There is no ${unknown.join(', ')}. Choose from ${Object.keys(SYSTEMS).join(', ')}.`);
    process.exit(1);
  }
  const all = usesOwnNode ? [ownSystem()] : Object.keys(SYSTEMS);
  const systems = wanted.length > 0 ? wanted : all;
  const isWell = await makePackages({ systems, out: join(root, 'dist', 'packages'), usesOwnNode });
  process.exitCode = isWell ? 0 : 1;
}
