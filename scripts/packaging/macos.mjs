import {
  chmodSync,
  createWriteStream,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { ZipFile } from 'yazl';
import { productName, root, version } from './application.mjs';
import { findUnsigned, OLDEST_MACOS } from './binaries.mjs';
import { signProgram } from './run.mjs';

const PROCESSORS = { arm64: 'arm64', x64: 'x86_64' };

/** The reason that macOS shows when it asks for access to the local network. */
const HOME_NETWORK = {
  en: 'You can then play with friends in your home network.',
  es: 'Así podrás jugar con amigos en tu red doméstica.',
};

/** Without `LSArchitecturePriority`, macOS runs a script as a program for Intel processors. */
const propertiesFor = (arch) => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>CFBundleDevelopmentRegion</key><string>en</string>
  <key>CFBundleName</key><string>${productName}</string>
  <key>CFBundleDisplayName</key><string>${productName}</string>
  <key>CFBundleIdentifier</key><string>com.vezorivarive.app</string>
  <key>CFBundleExecutable</key><string>${productName}</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleShortVersionString</key><string>${version}</string>
  <key>CFBundleVersion</key><string>${version}</string>
  <key>CFBundleIconFile</key><string>icon</string>
  <key>LSMinimumSystemVersion</key><string>${OLDEST_MACOS}</string>
  <key>LSArchitecturePriority</key><array><string>${PROCESSORS[arch]}</string></array>
  <key>NSHighResolutionCapable</key><true/>
  <key>NSLocalNetworkUsageDescription</key><string>${HOME_NETWORK.en}</string>
</dict>
</plist>
`;

/**
 * The program that a double click starts. It exits at once, because macOS does not start a running program again, and
 * only another start brings the window to the front. The application gets its own process group, because macOS ends
 * the group of a program that exits.
 */
const OPENER = `#!/bin/bash
# Until the user moves a downloaded application, macOS runs it from a temporary folder, whose removal would end its servers.
case $0 in */AppTranslocation/*)
  text='Move ${productName} to the Applications folder, and open it there.'
  [[ $(defaults read -g AppleLocale) = es* ]] &&
    text='Mueve ${productName} a la carpeta Aplicaciones para abrirlo.'
  exec osascript -e 'tell current application to activate' -e "display alert \\"$text\\""
esac

set -m
"$(dirname "$0")/../Resources/app/vezorivarive" "$@" &
`;

/**
 * The program that login items and links start. Node is in the folder where macOS finds the bundle's name and
 * permissions.
 */
const START_SCRIPT = `#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
UV_THREADPOOL_SIZE=16 exec "$here/../../MacOS/node" "$here/dist/main.js" "$@"
`;

/** An ICNS file with a picture of 512 by 512 points. */
function iconOf(picture) {
  const frame = (name, content) => {
    const head = Buffer.from(`${name}\0\0\0\0`, 'latin1');
    head.writeUInt32BE(head.length + content.length, 4);
    return Buffer.concat([head, content]);
  };
  return frame('icns', frame('ic09', picture));
}

/** A zipped application bundle, which macOS unpacks with a double click. */
export async function packMac({ application, file, arch, work }) {
  const bundle = join(work, 'bundle');
  const contents = join(bundle, `${productName}.app`, 'Contents');
  const resources = join(contents, 'Resources');
  mkdirSync(join(contents, 'MacOS'), { recursive: true });
  mkdirSync(resources);
  renameSync(application, join(resources, 'app'));
  writeFileSync(join(contents, 'Info.plist'), propertiesFor(arch));
  writeFileSync(join(resources, 'icon.icns'), iconOf(readFileSync(join(root, 'resources/icon.png'))));
  for (const [language, reason] of Object.entries(HOME_NETWORK)) {
    mkdirSync(join(resources, `${language}.lproj`));
    const texts = `NSLocalNetworkUsageDescription = "${reason}";\n`;
    writeFileSync(join(resources, `${language}.lproj/InfoPlist.strings`), texts);
  }
  renameSync(join(resources, 'app/node/node'), join(contents, 'MacOS/node'));
  for (const [program, script] of [
    [join(contents, 'MacOS', productName), OPENER],
    [join(resources, 'app/vezorivarive'), START_SCRIPT],
  ]) {
    writeFileSync(program, script);
    chmodSync(program, 0o755);
  }
  // The signature of a bundle covers only its main program.
  for (const each of findUnsigned(bundle)) await signProgram(each);
  await signProgram(join(bundle, `${productName}.app`));

  const zip = new ZipFile();
  for (const entry of readdirSync(bundle, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath ?? entry.path, entry.name);
    zip.addFile(path, relative(bundle, path), { mode: statSync(path).mode });
  }
  zip.end();
  mkdirSync(dirname(file), { recursive: true });
  await pipeline(zip.outputStream, createWriteStream(file));
}
