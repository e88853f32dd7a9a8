import { basename } from 'node:path';
import { parse as parseToml } from 'smol-toml';
import { messageOf } from './errors';
import { FailureError } from './failure';
import { ZipReader } from './zip-reader';

/** A mod's or plugin's own metadata. */
export interface JarIdentity {
  /** The id of a mod, or the name of a plugin. */
  readonly name?: string;
  /** The display name, if it differs. */
  readonly title?: string;
  readonly version?: string;
  /** Further ids that loaders accept for this mod. */
  readonly provides?: readonly string[];
  /** Ids of required mods. The game, loaders and servers are among them. */
  readonly needs?: readonly string[];
  /** File names of the libraries inside the jar, without loader and version. */
  readonly libraries?: readonly string[];
}

type Fields = Readonly<Record<string, unknown>>;

const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() || undefined : undefined;
const textsOf = (values: readonly unknown[]) => values.flatMap((value) => textOf(value) ?? []);

const withEscapes = (text: string) => text.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1));

/** A number, or one of the three words of JSON. */
const JSON_VALUE = /^(?:-?(?:0|[1-9]\d*)(?:\.\d+)?(?:e[+-]?\d+)?|true|false|null)$/i;

/** Accepts the same faulty JSON as loaders: line breaks and tabs inside texts, and texts without quotes. */
const parseLooseJson = (text: string): Fields =>
  fieldsOf(
    JSON.parse(
      text.replace(/"(?:[^"\\]|\\[\s\S])*"|[^\s"{}[\],:][^"{}[\],:\n]*/g, (literal) => {
        if (literal.startsWith('"')) return withEscapes(literal);
        const word = literal.trim();
        return JSON_VALUE.test(word) ? word : JSON.stringify(word);
      }),
    ),
  );

/** Accepts the same faulty TOML as loaders: line breaks inside texts. */
const parseLooseToml = (text: string): Fields =>
  parseToml(
    text.replace(/"""[\s\S]*?"""|'''[\s\S]*?'''|"(?:[^"\\]|\\[\s\S])*"|'[^'\n]*'|#[^\n]*/g, (token) =>
      /^"(?!"")/.test(token) ? withEscapes(token) : token,
    ),
  );

function readFabric(text: string): JarIdentity {
  const { id, name, version, provides, depends } = parseLooseJson(text);
  return {
    name: textOf(id),
    title: textOf(name),
    version: textOf(version),
    provides: textsOf(listOf(provides)),
    needs: Object.keys(fieldsOf(depends)),
  };
}

function readQuilt(text: string): JarIdentity {
  const { id, version, provides, depends, metadata } = fieldsOf(parseLooseJson(text)['quilt_loader']);
  const idsIn = (list: unknown) => textsOf(listOf(list).map((other) => fieldsOf(other)['id'] ?? other));
  return {
    name: textOf(id),
    title: textOf(fieldsOf(metadata)['name']),
    version: textOf(version),
    provides: idsIn(provides),
    needs: idsIn(listOf(depends).filter((other) => fieldsOf(other)['optional'] !== true)),
  };
}

/** Forge and NeoForge. The version may be in the jar's manifest instead. */
function readForge(text: string): JarIdentity {
  const content = parseLooseToml(text);
  const mods = listOf(content['mods']).map(fieldsOf);
  const [name, ...provides] = textsOf(mods.map(({ modId }) => modId));
  const version = textOf(mods[0]?.['version']);
  const needs = Object.values(fieldsOf(content['dependencies']))
    .flatMap((list) => listOf(list).map(fieldsOf))
    .filter(({ type, mandatory }) =>
      type === undefined ? mandatory !== false : /^required$/i.test(String(type)),
    );
  return {
    name,
    title: textOf(mods[0]?.['displayName']),
    version: version?.startsWith('${') ? undefined : version,
    provides,
    needs: textsOf(needs.map(({ modId }) => modId)),
  };
}

/** Forge up to Minecraft 1.12. */
function readOldForge(text: string): JarIdentity {
  const content = parseLooseJson(text);
  const [mod] = listOf(Array.isArray(content) ? content : content['modList']).map(fieldsOf);
  const { modid, name, version, requiredMods, dependencies } = mod ?? {};
  return {
    name: textOf(modid),
    title: textOf(name),
    version: textOf(version),
    needs: textsOf([...listOf(requiredMods), ...listOf(dependencies)]).map((id) => id.replace(/@.*/, '')),
  };
}

async function readPlugin(text: string): Promise<JarIdentity> {
  const { parse } = await import('./yaml');
  const content = fieldsOf(parse(text, { schema: 'failsafe', uniqueKeys: false })); // keeps the version 1.10 from becoming the number 1.1
  const { name, version, provides, depend, dependencies } = content;
  const { server, bootstrap } = fieldsOf(dependencies);
  const others = Object.entries(fieldsOf(server ?? bootstrap));
  return {
    name: textOf(name),
    version: textOf(version),
    provides: textsOf(listOf(provides)),
    needs: [
      ...textsOf(Array.isArray(depend) ? depend : [depend]),
      ...others.flatMap(([id, other]) => (fieldsOf(other)['required'] === 'false' ? [] : [id])),
    ],
  };
}

const readManifest = (text: string): JarIdentity => ({
  version: textOf(/^Implementation-Version:(.*)$/im.exec(text)?.[1]),
});

type Description = readonly [path: string, read: (text: string) => JarIdentity | Promise<JarIdentity>];

const OF_PLUGINS: readonly Description[] = [
  ['paper-plugin.yml', readPlugin],
  ['plugin.yml', readPlugin],
];
const OF_QUILT: Description = ['quilt.mod.json', readQuilt];
const OF_FABRIC: Description = ['fabric.mod.json', readFabric];
const OF_OTHER_MODS: readonly Description[] = [
  ['META-INF/neoforge.mods.toml', readForge],
  ['META-INF/mods.toml', readForge],
  ['mcmod.info', readOldForge],
];
const LIBRARY =
  /^META-INF\/(?:jars|jarjar)\/([^/]+?)(?:-(?:common|fabric|forge|neoforge|quilt))?(?:-(?:mc)?\d[^/]*)?\.jar$/;
const MANIFEST: Description = ['META-INF/MANIFEST.MF', readManifest];

/**
 * Reads a jar's metadata; empty for a file that is neither a mod nor a plugin. Some jars are both: `kind` decides
 * which description counts.
 */
export async function readJarIdentity(jar: string, kind: 'mod' | 'plugin' = 'plugin'): Promise<JarIdentity> {
  const descriptions =
    kind === 'mod'
      ? // Quilt also supports Fabric's metadata, but Fabric not Quilt's
        [OF_FABRIC, OF_QUILT, ...OF_OTHER_MODS, ...OF_PLUGINS]
      : [...OF_PLUGINS, OF_QUILT, OF_FABRIC, ...OF_OTHER_MODS];
  const zip = await ZipReader.open(jar).catch(() => undefined);
  if (!zip) return {};
  const found: JarIdentity[] = [];
  const libraries = zip.entries.flatMap(({ path }) => LIBRARY.exec(path)?.[1] ?? []);
  try {
    for (const [path, read] of [...descriptions, MANIFEST]) {
      const entry = zip.entries.find((candidate) => candidate.path.replace(/^\.\//, '') === path);
      if (!entry) continue;
      try {
        found.push(await read((await zip.read(entry)).toString('utf8').replace(/^\uFEFF/, '')));
      } catch {} // another description may be valid
      if (found.some(({ name }) => name) && found.some(({ version }) => version)) break;
    }
  } finally {
    await zip.close();
  }
  const named = found.find(({ name }) => name);
  const version = named?.version ?? found.find((one) => one.version)?.version;
  return { ...named, version, ...(libraries.length > 0 && { libraries }) };
}

/**
 * Java can read archives with such names. The ZIP library refuses them only because of the danger when they are
 * unpacked.
 */
const IS_ODD_NAME = /^(absolute path|invalid relative path|invalid characters in fileName)/;

/** Throws for a file that has the name of a jar but is none: a server would fail to start or ignore the file. */
export async function checkJar(path: string): Promise<void> {
  try {
    await (await ZipReader.open(path)).close();
  } catch (cause) {
    if (IS_ODD_NAME.test(messageOf(cause))) return;
    throw new FailureError('jarNotReadable', { file: basename(path) }, { cause });
  }
}

/** All ids under which a loader finds the mods in a jar. */
export async function readModIds(jar: string): Promise<readonly string[]> {
  const { name, provides = [] } = await readJarIdentity(jar);
  return name === undefined ? [] : [name, ...provides];
}
