import { basename } from 'node:path';
import { parse as parseToml } from 'smol-toml';
import { FailureError } from './failure';
import { LONGEST_DESCRIPTION, ZipReader } from './zip-reader';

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
  /** Ids of the mods in the jars inside the jar. A jar without an id is named by its file. */
  readonly libraries?: readonly string[];
}

type Fields = Readonly<Record<string, unknown>>;

const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() || undefined : undefined;
const textsOf = (values: readonly unknown[]) => values.flatMap((value) => textOf(value) ?? []);

/** A text or comment that does not end goes on to the end of the file. */
const JSON_TOKEN =
  /"(?:[^"\\]|\\[\s\S]?)*(?:"|$)|'(?:[^'\\]|\\[\s\S]?)*(?:'|$)|\/\*[\s\S]*?(?:\*\/|$)|(?:\/\/|#).*|[{}[\],:]|[^\s"'{}[\],:][^"{}[\],:\n/#]*/g;

function strictLiteral(token: string): string {
  if (!/^["']/.test(token)) {
    const word = token.trim();
    return /^(?:true|false|null)$/i.test(word) ? word.toLowerCase() : JSON.stringify(word);
  }
  const content = token.slice(1, -1).replace(/\\([\s\S])|["\x00-\x1f]/g, (sign, escaped?: string) => {
    return escaped && '"\\/bfnrtu'.includes(escaped) ? sign : JSON.stringify(escaped ?? sign).slice(1, -1);
  });
  return `"${content}"`;
}

/**
 * Accepts the same faulty JSON as loaders: comments, control characters in texts, texts in single quotes or without quotes,
 * commas after the last item, and more text after the end.
 */
function parseLooseJson(text: string): Fields {
  const tokens: string[] = [];
  let depth = 0;
  for (const [token] of text.matchAll(JSON_TOKEN)) {
    if (/^(?:#|\/[/*])/.test(token)) continue;
    const isEnd = token === '}' || token === ']';
    if (isEnd && tokens.at(-1) === ',') tokens.pop();
    tokens.push(/^[{}[\],:]/.test(token) ? token : strictLiteral(token));
    if (isEnd) depth -= 1;
    else if (token === '{' || token === '[') depth += 1;
    if (depth === 0) break;
  }
  return fieldsOf(JSON.parse(tokens.join(' ')));
}

const withEscapes = (text: string) => text.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1));

/** Accepts the same faulty TOML as loaders: line breaks inside texts. */
const parseLooseToml = (text: string): Fields =>
  parseToml(
    text.replace(/"""[\s\S]*?"""|'''[\s\S]*?'''|"(?:[^"\\]|\\[\s\S]?)*(?:"|$)|'[^'\n]*'|#[^\n]*/g, (token) =>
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
    .filter(({ side }) => !/^client$/i.test(String(side))) // a server needs no mods for the players' side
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
  const mods = listOf(Array.isArray(content) ? content : content['modList']).map(fieldsOf);
  const [name, ...provides] = textsOf(mods.map(({ modid }) => modid));
  const needs = mods.flatMap((mod) => [...listOf(mod['requiredMods']), ...listOf(mod['dependencies'])]);
  return {
    name,
    title: textOf(mods[0]?.['name']),
    version: textOf(mods[0]?.['version']),
    provides,
    needs: textsOf(needs).map((id) => id.replace(/@.*/, '')),
  };
}

/** Longer descriptions are long because of these parts, which are not needed here. */
const LONG_YAML = 64 * 1024;
const LONG_PARTS = /^(?:permissions|commands):.*(?:\n(?:[ \t\r#-].*)?)*/gm;

/** Accepts the same faulty YAML as servers: texts and lists that go on at the start of a line. */
async function parseLooseYaml(text: string): Promise<Fields> {
  const { parse } = await import('./yaml');
  const options = { schema: 'failsafe', uniqueKeys: false } as const; // keeps the version 1.10 from becoming the number 1.1
  try {
    return fieldsOf(parse(text, options));
  } catch {
    const value = /[:-] +(?:"(?:[^"\\]|\\[\s\S]?)*(?:"|$)|'(?:[^']|'')*(?:'|$)|\[[^\]]*(?:\]|$))/g;
    const indented = text.replace(value, (lines) => lines.replaceAll('\n', `\n${' '.repeat(40)}`));
    return fieldsOf(parse(indented, options));
  }
}

async function readPlugin(text: string): Promise<JarIdentity> {
  const content = await parseLooseYaml(text.length > LONG_YAML ? text.replace(LONG_PARTS, '') : text);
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
const MANIFEST: Description = ['META-INF/MANIFEST.MF', readManifest];

/** Quilt also supports Fabric's metadata, but Fabric not Quilt's. */
const OF_MODS: readonly Description[] = [OF_FABRIC, OF_QUILT, ...OF_OTHER_MODS];
const DESCRIPTIONS = {
  mod: [...OF_MODS, ...OF_PLUGINS, MANIFEST],
  plugin: [...OF_PLUGINS, OF_QUILT, OF_FABRIC, ...OF_OTHER_MODS, MANIFEST],
  library: OF_MODS,
} as const;

/** How much may still be read of a jar and the jars inside it: a crafted one could contain further ones without end. */
interface Remaining {
  jars: number;
  bytes: number;
  /** The length of the descriptions, which take longer to parse than to unpack. */
  text: number;
}

const MOST_READ: Readonly<Remaining> = { jars: 500, bytes: 128 * 1024 * 1024, text: LONGEST_DESCRIPTION };
const LARGEST_LIBRARY = 64 * 1024 * 1024;

async function readDescriptions(
  zip: ZipReader,
  kind: keyof typeof DESCRIPTIONS,
  remaining: Remaining,
): Promise<JarIdentity> {
  const identities: JarIdentity[] = [];
  for (const [path, read] of DESCRIPTIONS[kind]) {
    const entry = zip.entries.find((candidate) => candidate.path.replace(/^\.\//, '') === path);
    if (!entry || entry.size > remaining.text) continue;
    remaining.text -= entry.size;
    try {
      identities.push(await read((await zip.read(entry)).toString('utf8').replace(/^\uFEFF/, '')));
    } catch {} // another description may be valid
    if (identities.some(({ name }) => name) && identities.some(({ version }) => version)) break;
  }
  const named = identities.find(({ name }) => name);
  return { ...named, version: named?.version ?? identities.find((one) => one.version)?.version };
}

/** The file name of a jar inside a jar, without loader and version. */
const LIBRARY = /^(.+?)(?:-(?:common|fabric|forge|neoforge|quilt))?(?:-(?:mc)?\d.*)?\.jar$/s;

async function readLibraries(zip: ZipReader, remaining: Remaining): Promise<readonly string[]> {
  const ids: string[] = [];
  for (const entry of zip.entries) {
    const fileName = entry.path.endsWith('.jar') ? LIBRARY.exec(basename(entry.path))?.[1] : undefined;
    if (fileName === undefined) continue;
    let names: readonly string[] = [];
    if (remaining.jars > 0 && entry.size <= remaining.bytes) {
      remaining.jars -= 1;
      remaining.bytes -= entry.size;
      names = await zip
        .read(entry, LARGEST_LIBRARY)
        .then((jar) => readLibrary(jar, remaining))
        .catch(() => []);
    }
    ids.push(...(names.length > 0 ? names : [fileName]));
  }
  return ids;
}

async function readLibrary(jar: Buffer, remaining: Remaining): Promise<readonly string[]> {
  const zip = await ZipReader.of(jar, { skipsUnsafeNames: true });
  const { name, provides = [] } = await readDescriptions(zip, 'library', remaining);
  return [...(name === undefined ? [] : [name, ...provides]), ...(await readLibraries(zip, remaining))];
}

/**
 * Reads a jar's metadata; empty for a file that is neither a mod nor a plugin. Some jars are both: `kind` decides
 * which description counts. Only mods have libraries.
 */
export async function readJarIdentity(jar: string, kind: 'mod' | 'plugin' = 'plugin'): Promise<JarIdentity> {
  const zip = await ZipReader.open(jar, { skipsUnsafeNames: true }).catch(() => undefined);
  if (!zip) return {};
  try {
    const remaining = { ...MOST_READ };
    const identity = await readDescriptions(zip, kind, remaining);
    if (kind === 'plugin') return identity;
    return { ...identity, libraries: await readLibraries(zip, remaining) };
  } finally {
    await zip.close();
  }
}

/** Throws for a file that has the name of a jar but is none: a server would fail to start or ignore the file. */
export async function checkJar(path: string): Promise<void> {
  try {
    await (await ZipReader.open(path, { skipsUnsafeNames: true })).close();
  } catch (cause) {
    throw new FailureError('jarNotReadable', { file: basename(path) }, { cause });
  }
}

/** All ids under which a loader finds the mods in a jar. */
export async function readModIds(jar: string): Promise<readonly string[]> {
  const { name, provides = [] } = await readJarIdentity(jar);
  return name === undefined ? [] : [name, ...provides];
}
