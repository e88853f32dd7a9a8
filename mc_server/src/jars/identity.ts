import { parse as parseToml } from 'smol-toml';
import { parse as parseYaml } from 'yaml';
import { ZipReader } from '#node/zip-reader';

/** What a mod or plugin says about itself. */
export interface JarIdentity {
  /** The id of a mod, the name of a plugin. */
  readonly name?: string;
  readonly version?: string;
  /** Further ids under which loaders find it. */
  readonly provides?: readonly string[];
}

type Fields = Readonly<Record<string, unknown>>;

const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() || undefined : undefined;
const textsOf = (values: readonly unknown[]) => values.flatMap((value) => textOf(value) ?? []);

/** JSON as loaders accept it: with line breaks and tabs inside of texts. */
const parseLooseJson = (text: string): Fields =>
  fieldsOf(
    JSON.parse(
      text.replace(/"(?:[^"\\]|\\[\s\S])*"/g, (literal) =>
        literal.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1)),
      ),
    ),
  );

function readFabric(text: string): JarIdentity {
  const { id, version, provides } = parseLooseJson(text);
  return { name: textOf(id), version: textOf(version), provides: textsOf(listOf(provides)) };
}

function readQuilt(text: string): JarIdentity {
  const { id, version, provides } = fieldsOf(parseLooseJson(text)['quilt_loader']);
  const others = listOf(provides).map((other) => fieldsOf(other)['id'] ?? other);
  return { name: textOf(id), version: textOf(version), provides: textsOf(others) };
}

/** Forge and NeoForge. A version may stand in the jar's manifest instead. */
function readForge(text: string): JarIdentity {
  const mods = listOf(parseToml(text)['mods']).map(fieldsOf);
  const [name, ...provides] = textsOf(mods.map(({ modId }) => modId));
  const version = textOf(mods[0]?.['version']);
  return { name, version: version?.startsWith('${') ? undefined : version, provides };
}

function readPlugin(text: string): JarIdentity {
  const { name, version, provides } = fieldsOf(parseYaml(text, { schema: 'failsafe' })); // 1.10 is no number
  return { name: textOf(name), version: textOf(version), provides: textsOf(listOf(provides)) };
}

const readManifest = (text: string): JarIdentity => ({
  version: textOf(/^Implementation-Version:(.*)$/im.exec(text)?.[1]),
});

/** The descriptions that a jar may hold, the most telling first, and how each is read. */
const DESCRIPTIONS: readonly (readonly [path: string, read: (text: string) => JarIdentity])[] = [
  ['paper-plugin.yml', readPlugin],
  ['plugin.yml', readPlugin],
  ['quilt.mod.json', readQuilt],
  ['fabric.mod.json', readFabric],
  ['META-INF/neoforge.mods.toml', readForge],
  ['META-INF/mods.toml', readForge],
  ['META-INF/MANIFEST.MF', readManifest],
];

/** Reads what a jar says about itself. Of a file that is no mod and no plugin nothing is known. */
export async function readJarIdentity(jar: string): Promise<JarIdentity> {
  const zip = await ZipReader.open(jar).catch(() => undefined);
  if (!zip) return {};
  const found: JarIdentity[] = [];
  try {
    for (const [path, read] of DESCRIPTIONS) {
      const entry = zip.entries.find((candidate) => candidate.path.replace(/^\.\//, '') === path);
      if (!entry) continue;
      try {
        found.push(read((await zip.read(entry)).toString('utf8').replace(/^\uFEFF/, '')));
      } catch {} // another description may be whole
      if (found.some(({ name }) => name) && found.some(({ version }) => version)) break;
    }
  } finally {
    await zip.close();
  }
  const named = found.find(({ name }) => name);
  const version = named?.version ?? found.find((one) => one.version)?.version;
  return { ...named, version };
}

/** Every id under which a loader finds what is in a jar. */
export async function readModIds(jar: string): Promise<readonly string[]> {
  const { name, provides = [] } = await readJarIdentity(jar);
  return name === undefined ? [] : [name, ...provides];
}
