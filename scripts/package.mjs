// `npm run package`: makes what players download, in `dist/packages`. `npm run package -- win-x64 mac-arm64` makes it
// for these systems; `--own-node` ships the Node of this computer instead of the one that `packaging/systems.mjs` names.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildStale } from './build.mjs';
import { productName, root, version, writeApplication } from './packaging/application.mjs';
import { writeFeed } from './packaging/feed.mjs';
import { findRuntime, packAppImage, packDebian, packFolder } from './packaging/linux.mjs';
import { packMac } from './packaging/macos.mjs';
import { megabytes, sizeOf } from './packaging/sizes.mjs';
import { ownSystem, SYSTEMS } from './packaging/systems.mjs';
import { findInstallerMaker, packWindows } from './packaging/windows.mjs';

/** What is made for each family of systems: its ending, and what the application is told about how it was installed. */
const PACKAGES = {
  linux: [
    { kind: 'folder', ending: '.tar.gz', pack: packFolder },
    { kind: 'apt', ending: '.deb', pack: packDebian },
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
      needs: () => ({ makensis: findInstallerMaker() }),
      missing: 'makensis (on Debian: apt install nsis)',
    },
  ],
  mac: [{ kind: 'brew', ending: '.zip', pack: packMac }],
};

/** Makes the packages for one system, and the feed by which installed applications learn of them. */
export async function makePackages({
  system,
  out,
  kinds,
  usesOwnNode,
  cache = join(root, 'dist', 'packages', '.npm'),
  say = console.log,
}) {
  const { family, arch } = SYSTEMS[system];
  mkdirSync(out, { recursive: true });
  const work = mkdtempSync(join(out, '.work-'));
  const missing = new Set();
  try {
    const build = join(work, 'build');
    await buildStale({ packaged: true, dist: build });
    const files = [];
    for (const { kind, ending, pack, needs, missing: what } of PACKAGES[family]) {
      if (kinds && !kinds.includes(kind)) continue;
      const needed = needs?.() ?? {};
      if (Object.values(needed).includes(undefined)) {
        missing.add(what);
        continue;
      }
      const place = join(work, kind);
      const application = join(place, productName);
      const absent = await writeApplication(application, { system, kind, build, usesOwnNode, cache });
      for (const program of absent) missing.add(program);
      const file = join(out, `${productName}-${version}-${system}${ending}`);
      const installed = megabytes(sizeOf(application));
      await pack({ application, file, arch, work: place, ...needed });
      say(`${basename(file)}: ${megabytes(sizeOf(file))}, installed ${installed}`);
      files.push(file);
    }
    const channel = version.includes('-') ? 'beta' : 'latest';
    if (files.length > 0) say(writeFeed(out, { system, family, version, files, channel }));
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
  for (const what of missing) say(`Missing: ${what}`);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const args = process.argv.slice(2);
  const systems = args.filter((argument) => !argument.startsWith('--'));
  const unknown = systems.filter((system) => !(system in SYSTEMS));
  if (unknown.length > 0) {
    console.error(`There is no ${unknown.join(', ')}. Choose from ${Object.keys(SYSTEMS).join(', ')}.`);
    process.exit(1);
  }
  const out = join(root, 'dist', 'packages');
  for (const system of systems.length > 0 ? systems : [ownSystem()]) {
    await makePackages({ system, out, usesOwnNode: args.includes('--own-node') });
  }
}
