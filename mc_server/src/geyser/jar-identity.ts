import { ZipReader } from '#node/zip-reader';

/** What a jar says about itself. */
export interface JarIdentity {
  readonly name?: string;
  readonly version?: string;
}

const unquoted = (text = ''): string | undefined => text.trim().replace(/^['"]|['"]$/g, '') || undefined;

/** The descriptions that a jar may hold, the most telling first, and how each is read. */
const DESCRIPTIONS: readonly (readonly [path: RegExp, read: (text: string) => JarIdentity])[] = [
  [
    /^(\.\/)?plugin\.yml$/,
    (text) => ({
      name: unquoted(/^\s*name\s*:(.*)$/im.exec(text)?.[1]),
      version: unquoted(/^\s*version\s*:(.*)$/im.exec(text)?.[1]),
    }),
  ],
  [
    /^(\.\/)?fabric\.mod\.json$/,
    (text) => {
      const { id, version } = JSON.parse(text);
      return { name: id, version: version === undefined ? undefined : String(version).trim() };
    },
  ],
  [
    /neoforge\.mods\.toml$/i,
    (text) => ({
      name: /^\s*modId\s*=\s*["']([^"']+)/m.exec(text)?.[1],
      version: /^\s*version\s*=\s*["'](?!\$\{)([^"']+)/m.exec(text)?.[1],
    }),
  ],
  [
    /^META-INF\/MANIFEST\.MF$/i,
    (text) => ({ version: /^Implementation-Version:(.*)$/im.exec(text)?.[1]?.trim() }),
  ],
];

/** Reads what a plugin or mod says about itself. Of a file that is no such jar nothing is known. */
export async function readJarIdentity(jar: string): Promise<JarIdentity> {
  const zip = await ZipReader.open(jar).catch(() => undefined);
  if (!zip) return {};
  try {
    let name: string | undefined;
    for (const [path, read] of DESCRIPTIONS) {
      const entry = zip.entries.find((candidate) => path.test(candidate.path));
      if (!entry) continue;
      const found = read((await zip.read(entry)).toString('utf8'));
      name ??= found.name;
      if (found.version) return { name, version: found.version };
    }
    return { name };
  } catch {
    return {};
  } finally {
    await zip.close();
  }
}
