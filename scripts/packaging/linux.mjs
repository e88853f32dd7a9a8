/*
 * Turns a finished application folder into an archive, a Debian package or an AppImage. The last
 * two are built from copies in `work`, so the application folder stays unchanged, and they share
 * the desktop entry. `work` must be fresh, because creating a link fails where one exists. The two
 * find functions return undefined when a needed tool is absent.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { create } from 'tar';
import { description, productName, root, version } from './application.mjs';
import { run } from './run.mjs';
import { sizeOf } from './sizes.mjs';

const DEBIAN_ARCH = { x64: 'amd64', arm64: 'arm64' };
/**
 * In Debian's syntax, `|` separates alternatives: one of these browsers is enough, and a
 * recommendation does not block the installation.
 */
const BROWSERS = 'chromium | google-chrome-stable | microsoft-edge-stable | brave-browser';

/**
 * `program` is an absolute path for the Debian package and a bare name in the AppImage. The
 * desktop replaces `%u` with the opened link.
 */
const entryFor = (program) => `[Desktop Entry]
Type=Application
Name=${productName}
Comment=${description}
Exec=${program} %u
TryExec=${program}
Icon=vezorivarive
Categories=Game;
MimeType=x-scheme-handler/vezorivarive;
StartupWMClass=vezorivarive
Terminal=false
`;

function write(path, text, mode = 0o644) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode });
}

/** An archive that the user unpacks anywhere. The application updates itself there. */
export async function packFolder({ application, file }) {
  // Paths in the archive start at the parent folder, so it unpacks into one folder. The
  // application folder must therefore be named like the product.
  await create({ file, gzip: true, cwd: dirname(application), portable: true }, [productName]);
}

/**
 * dpkg replaces files while the application runs, so each version runs from hard links to them. A later
 * installation deletes the links that are no longer in use.
 */
const AFTER_INSTALLATION = `#!/bin/sh
set -e
cd "$DPKG_ROOT/opt/${productName}"
mkdir -p vezorivarive.versions
for old in vezorivarive.versions/*; do
  readlink /proc/[0-9]*/exe | grep -qxF "$PWD/$old/node/node" || rm -rf "$old"
done
place=$(mktemp -d vezorivarive.versions/${version}-XXXXXX)
cp -al package/. "$place"
chmod 755 "$place"
ln -sfn "$place/vezorivarive" vezorivarive.new
mv -fT vezorivarive.new vezorivarive
`;

/**
 * dpkg also runs this with `upgrade`, when versions in use must stay. The installation script
 * created these files, so dpkg does not know them and would leave them behind.
 */
const BEFORE_REMOVAL = `#!/bin/sh
set -e
[ "$1" = remove ] || exit 0
cd "$DPKG_ROOT/opt/${productName}"
rm -rf vezorivarive vezorivarive.versions
`;

/** For Debian, Ubuntu and related systems. */
export async function packDebian({ application, file, arch, work }) {
  const tree = join(work, 'tree');
  const place = join(tree, 'opt', productName, 'package');
  mkdirSync(dirname(place), { recursive: true });
  cpSync(application, place, { recursive: true });
  write(join(tree, 'usr/share/applications/vezorivarive.desktop'), entryFor('/usr/bin/vezorivarive'));
  const icon = join(tree, 'usr/share/icons/hicolor/512x512/apps/vezorivarive.png');
  mkdirSync(dirname(icon), { recursive: true });
  cpSync(join(root, 'resources/icon.png'), icon);
  mkdirSync(join(tree, 'usr/bin'));
  // The target does not exist in the tree: the installation script creates it and points it to the
  // version just installed.
  symlinkSync(`/opt/${productName}/vezorivarive`, join(tree, 'usr/bin/vezorivarive'));
  const docs = join(tree, 'usr/share/doc/vezorivarive');
  mkdirSync(docs, { recursive: true });
  symlinkSync(`/opt/${productName}/package/LICENSES.txt`, join(docs, 'copyright'));
  // The size is taken before the DEBIAN folder exists, so it counts only installed files, in KiB
  // rounded up: 1025 bytes give 2.
  const control = {
    Package: 'vezorivarive',
    Version: version.replace('-', '~'), // in Debian, "~" sorts a pre-release before its release
    Architecture: DEBIAN_ARCH[arch],
    Maintainer: `${productName} <support@vezorivarive.com>`,
    'Installed-Size': Math.ceil(sizeOf(tree) / 1024),
    Depends: 'libc6 (>= 2.28), libstdc++6',
    Recommends: `${BROWSERS}, xdg-utils`,
    Section: 'games',
    Priority: 'optional',
    Description: description,
  };
  const lines = Object.entries(control).map(([name, value]) => `${name}: ${value}\n`);
  write(join(tree, 'DEBIAN/control'), lines.join(''));
  write(join(tree, 'DEBIAN/postinst'), AFTER_INSTALLATION, 0o755);
  write(join(tree, 'DEBIAN/prerm'), BEFORE_REMOVAL, 0o755);
  await run('chmod', ['-R', 'u=rwX,go=rX', tree]); // independent of this user's umask
  await run('dpkg-deb', ['--root-owner-group', '-Zxz', '-z6', '--build', tree, file]);
}

/** A single executable file: the AppImage project's runtime, followed by an image of the application. */
export async function packAppImage({ application, file, work, runtime }) {
  const image = join(work, 'image');
  cpSync(application, image, { recursive: true });
  write(join(image, 'vezorivarive.desktop'), entryFor('vezorivarive'));
  cpSync(join(root, 'resources/icon.png'), join(image, 'vezorivarive.png'));
  // The AppImage runtime starts `AppRun`. A relative link works wherever the image is mounted.
  symlinkSync('vezorivarive', join(image, 'AppRun'));
  const packed = join(work, 'image.squashfs');
  // Without `-noappend`, mksquashfs would add to an existing image.
  const args = [image, packed, '-root-owned', '-noappend', '-no-progress', '-comp', 'zstd'];
  await run('mksquashfs', args);
  // The runtime must come first: it is the program that the system starts, and it finds the image
  // behind its own end.
  writeFileSync(file, Buffer.concat([readFileSync(runtime), readFileSync(packed)]));
  chmodSync(file, 0o755);
}

export const findDebianPacker = () =>
  spawnSync('dpkg-deb', ['--version']).status === 0 ? 'dpkg-deb' : undefined;

/** The AppImage runtime, which is only available from the project's releases. */
export function findRuntime() {
  const runtime = process.env.VEZORIVARIVE_APPIMAGE_RUNTIME;
  if (runtime && !existsSync(runtime)) throw new Error(`There is no AppImage runtime at ${runtime}`);
  // Only a failed start counts here, not the exit code. The result is also undefined when the
  // variable is not set.
  return spawnSync('mksquashfs', ['-version']).error ? undefined : runtime;
}
