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
import { signProgram } from './run.mjs';

const PROPERTIES = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>CFBundleName</key><string>${productName}</string>
  <key>CFBundleDisplayName</key><string>${productName}</string>
  <key>CFBundleIdentifier</key><string>com.vezorivarive.app</string>
  <key>CFBundleExecutable</key><string>${productName}</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleShortVersionString</key><string>${version}</string>
  <key>CFBundleVersion</key><string>${version}</string>
  <key>CFBundleIconFile</key><string>icon</string>
  <key>LSMinimumSystemVersion</key><string>13.5</string>
  <key>NSHighResolutionCapable</key><true/>
</dict>
</plist>
`;

const START_SCRIPT = `#!/bin/sh
exec "$(dirname "$0")/../Resources/app/vezorivarive" "$@"
`;

/** Apple's format for icons: a frame around a picture of 512 by 512 points. */
function iconOf(picture) {
  const frame = (name, content) => {
    const head = Buffer.from(`${name}\0\0\0\0`, 'latin1');
    head.writeUInt32BE(head.length + content.length, 4);
    return Buffer.concat([head, content]);
  };
  return frame('icns', frame('ic09', picture));
}

/** An application bundle, zipped: what a Mac unpacks with a double click. */
export async function packMac({ application, file, work }) {
  const bundle = join(work, 'bundle');
  const contents = join(bundle, `${productName}.app`, 'Contents');
  const resources = join(contents, 'Resources');
  mkdirSync(join(contents, 'MacOS'), { recursive: true });
  mkdirSync(resources);
  renameSync(application, join(resources, 'app'));
  writeFileSync(join(contents, 'Info.plist'), PROPERTIES);
  writeFileSync(join(resources, 'icon.icns'), iconOf(readFileSync(join(root, 'resources/icon.png'))));
  const program = join(contents, 'MacOS', productName);
  writeFileSync(program, START_SCRIPT);
  chmodSync(program, 0o755);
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
