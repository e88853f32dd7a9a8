// Checks the structure: imports point downwards, other families import only a family's index.ts, and no files
// import each other in a circle. Tests and their helpers may import anything.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, posix, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');

/** From the lowest layer up: each may import itself and those before it. */
const LAYERS = [
  ['src/shared'],
  ['src/node'],
  ['src/main/application.ts', 'src/main/texts'],
  ['src/main/shell'],
  ['src/main/channels'],
  ['src/main/services'],
  ['src/main/workflows', 'src/main/lifecycle'],
  ['src/main/index.ts'],
];
const WINDOW_LAYERS = [
  ['lib', 'locales'],
  ['stores', 'hooks'],
  ['components/ui'],
  ['components/network', 'components/content'],
  ['components/game'],
  ['components/online'],
  ['components/servers'],
  ['components/app'],
  ['app', 'main.tsx'],
].map((places) => places.map((place) => `src/renderer/src/${place}`));
/** Separate programs. They may only import `shared`, and the control service also `node`. */
const SEPARATE_PROGRAMS = {
  'mc_server/src': ['src/shared', 'src/node'],
  'src/bridge': ['src/shared'],
  'src/renderer': ['src/shared'],
};
/** Folders whose sub-folders are families, each with an `index.ts` as its public interface. */
const FAMILIES = [
  /^src\/main\/services\/[^/]+\/[^/]+/,
  /^src\/main\/shell(?=\/)/,
  /^mc_server\/src\/[^/]+(?=\/)/,
];

const isWithin = (file, place) => file === place || file.startsWith(`${place}/`);
const files = new Set(
  ['src', 'mc_server']
    .flatMap((top) =>
      readdirSync(join(root, top), { recursive: true, withFileTypes: true }).map((entry) =>
        relative(root, join(entry.parentPath ?? entry.path, entry.name))
          .split(sep)
          .join('/'),
      ),
    )
    .filter((file) => /\.tsx?$/.test(file) && !/\.test\.|\.d\.ts$|\/testing\//.test(file)),
);

/** The project's file that an import refers to; undefined for packages. */
function target(from, name) {
  const path = name.startsWith('#')
    ? name.replace(/^#/, 'src/')
    : name.startsWith('.') && posix.join(posix.dirname(from), name);
  return path && ['', '.ts', '.tsx', '/index.ts'].map((end) => path + end).find((file) => files.has(file));
}

const imports = new Map();
for (const file of files) {
  const text = readFileSync(join(root, file), 'utf8');
  const names = text.matchAll(
    /^(?:import|export)\s[^'"=;(]*?\bfrom\s*['"]([^'"\n]+)['"]|^import\s*['"]([^'"\n]+)['"]|\bimport\(\s*['"]([^'"\n]+)['"]\s*\)/gm,
  );
  const found = Array.from(names, ([, ...name]) => target(file, name.find(Boolean)));
  imports.set(file, [...new Set(found.filter(Boolean))]);
}

const faults = [];
const layerOf = (file, layers = LAYERS) =>
  layers.findIndex((places) => places.some((place) => isWithin(file, place)));
const isInWindow = (file) => layerOf(file, WINDOW_LAYERS) >= 0;
const familyOf = (file) => FAMILIES.map((family) => family.exec(file)?.[0]).find(Boolean);
for (const [file, targets] of imports) {
  const program = Object.keys(SEPARATE_PROGRAMS).find((place) => isWithin(file, place));
  for (const other of targets) {
    const layers = isInWindow(file) && isInWindow(other) ? WINDOW_LAYERS : LAYERS;
    const mayImport =
      program && layers === LAYERS
        ? [program, ...SEPARATE_PROGRAMS[program]].some((place) => isWithin(other, place))
        : layerOf(other, layers) >= 0 && layerOf(other, layers) <= layerOf(file, layers);
    if (!mayImport) faults.push(`${file} imports ${other}, which is not in a lower layer`);
    const family = familyOf(other);
    if (family && family !== familyOf(file) && other !== `${family}/index.ts` && other !== `${family}.ts`) {
      faults.push(`${file} imports ${other}, which is private to its family`);
    }
  }
}

/** Tarjan's algorithm for strongly connected components finds the circles. */
const order = new Map();
const low = new Map();
const stack = [];
function visit(file) {
  order.set(file, order.size);
  low.set(file, order.get(file));
  stack.push(file);
  for (const other of imports.get(file)) {
    if (!order.has(other)) visit(other);
    if (stack.includes(other)) low.set(file, Math.min(low.get(file), low.get(other)));
  }
  if (low.get(file) !== order.get(file)) return;
  const circle = stack.splice(stack.indexOf(file));
  if (circle.length > 1) faults.push(`These import each other in a circle: ${circle.join(', ')}`);
}
for (const file of files) if (!order.has(file)) visit(file);

for (const fault of faults) console.error(fault);
process.exit(faults.length > 0 ? 1 : 0);
