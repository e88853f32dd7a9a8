import { readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';

/* Reads the headers of programs and libraries for Windows and macOS. */

/** Libraries of every Windows 10 and 11. The C++ runtimes, such as VCRUNTIME140.dll, are not among them. */
const WINDOWS_LIBRARIES = new Set(
  `advapi32 avrt bcrypt bcryptprimitives cfgmgr32 combase comctl32 comdlg32 crypt32 cryptbase d3d11 dbghelp dnsapi
  dwmapi dxgi gdi32 imm32 iphlpapi kernel32 kernelbase mpr msvcrt mswsock ncrypt netapi32 normaliz ntdll ole32 oleaut32
  powrprof propsys psapi rpcrt4 secur32 setupapi shell32 shlwapi synchronization ucrtbase user32 userenv uxtheme version
  wininet winhttp winmm winspool.drv wintrust wldap32 ws2_32 wsock32 wtsapi32`.split(/\s+/),
);
/** A module for Node.js finds this in the process that loads it. */
const NODE = 'node.exe';
const isOfWindows = (library) =>
  library === NODE || /^(api|ext)-ms-/.test(library) || WINDOWS_LIBRARIES.has(library.replace(/\.dll$/, ''));

const textAt = (file, at) => file.toString('latin1', at, file.indexOf(0, at));

/** A program or library for Windows. */
function readWindowsBinary(file) {
  const header = file.length > 64 ? file.readUInt32LE(60) : 0;
  if (file.toString('latin1', 0, 2) !== 'MZ' || file.toString('latin1', header, header + 4) !== 'PE\0\0')
    return undefined;
  const optional = header + 24;
  const directories = optional + (file.readUInt16LE(optional) === 0x20b ? 112 : 96);
  const sections = optional + file.readUInt16LE(header + 20);
  const placeOf = (address) => {
    for (let index = 0; index < file.readUInt16LE(header + 6); index++) {
      const [size, start, , place] = [8, 12, 16, 20].map((at) =>
        file.readUInt32LE(sections + index * 40 + at),
      );
      if (address >= start && address < start + size) return address - start + place;
    }
    throw new Error('A damaged program');
  };
  /** Each entry of the list of libraries has a size, and the address of the library's name in it. */
  const librariesIn = (directory, size, name) => {
    const address = file.readUInt32LE(directories + directory * 8);
    const found = [];
    for (let at = address && placeOf(address); at && file.readUInt32LE(at + name); at += size)
      found.push(textAt(file, placeOf(file.readUInt32LE(at + name))).toLowerCase());
    return found;
  };
  return {
    libraries: [...librariesIn(1, 20, 12), ...librariesIn(13, 32, 4)],
    isSigned: file.readUInt32LE(directories + 4 * 8 + 4) > 0,
  };
}

const BUILD_VERSION = 0x32;
const OLDER_BUILD_VERSION = 0x24;
const SIGNATURE = 0x1d;
const CERTIFICATES = 0x10000;

/** A signature without certificates was only made by the linker. */
function hasCertificates(signature) {
  return Array.from({ length: signature.readUInt32BE(8) }).some((_, index) => {
    const entry = 12 + index * 8;
    const content = signature.readUInt32BE(entry + 4);
    return signature.readUInt32BE(entry) === CERTIFICATES && signature.readUInt32BE(content + 4) > 8;
  });
}

/** A program or library for macOS. One for several processors contains one for each. */
function readMacBinary(file) {
  const kind = file.length > 32 ? file.readUInt32BE(0) : 0;
  // Java's classes begin with the same number, followed by a larger one.
  if (kind === 0xcafebabe && file.readUInt32BE(4) < 20) {
    const parts = Array.from({ length: file.readUInt32BE(4) }, (_, index) => {
      const [start, size] = [16, 20].map((at) => file.readUInt32BE(index * 20 + at));
      return readMacBinary(file.subarray(start, start + size));
    });
    const oldest = Math.max(...parts.map((part) => part?.oldestSystem ?? 0));
    return { oldestSystem: oldest, isSigned: parts.every((part) => part?.isSigned) };
  }
  if (kind !== 0xcffaedfe) return undefined;
  let oldestSystem = 0;
  let isSigned = false;
  for (let at = 32, left = file.readUInt32LE(16); left > 0; left--, at += file.readUInt32LE(at + 4)) {
    const command = file.readUInt32LE(at);
    const version = { [BUILD_VERSION]: 12, [OLDER_BUILD_VERSION]: 8 }[command];
    if (version) oldestSystem = file.readUInt32LE(at + version) >>> 8; // the last byte is the patch
    if (command === SIGNATURE) isSigned = hasCertificates(file.subarray(file.readUInt32LE(at + 8)));
  }
  return { oldestSystem, isSigned };
}

/** All programs and libraries in a folder. */
function binariesIn(folder) {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .flatMap((entry) => {
      const path = join(entry.parentPath, entry.name);
      const file = readFileSync(path);
      const found = readWindowsBinary(file) ?? readMacBinary(file);
      return found ? [{ path, ...found }] : [];
    });
}

/** Those that their makers have not signed. Windows and macOS may refuse to load them. */
export const findUnsigned = (folder) =>
  binariesIn(folder)
    .filter(({ isSigned }) => !isSigned)
    .map(({ path }) => path);

/** The oldest macOS that Node.js runs on. */
export const OLDEST_MACOS = '13.5';
const [major, minor] = OLDEST_MACOS.split('.').map(Number);
const oldestMac = major * 0x100 + minor;

/**
 * Throws when the package contains a program or library that needs something which a new computer lacks. The application
 * does without the files in `optional`: they are returned with what they need.
 */
export function checkNeeds(folder, optional = []) {
  const binaries = binariesIn(folder);
  const needs = binaries.flatMap(({ path, libraries = [], oldestSystem = 0 }) => {
    const beside = readdirSync(dirname(path)).map((name) => name.toLowerCase());
    const missing = libraries.filter((library) => !isOfWindows(library) && !beside.includes(library));
    if (oldestSystem > oldestMac) missing.push(`macOS ${oldestSystem >> 8}.${oldestSystem & 0xff}`);
    return missing.map((what) => ({ path, what: `${relative(folder, path)} needs ${what}` }));
  });
  const isOptional = ({ path }) => optional.includes(basename(path));
  const severe = needs.filter((need) => !isOptional(need));
  if (severe.length > 0) throw new Error(severe.map(({ what }) => what).join(', '));
  return needs.filter(isOptional).map(({ what }) => what);
}
