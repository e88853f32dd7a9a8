interface ParsedJavaVersion {
  /** The major version is first: 21, 0, 5 for "21.0.5+11" and 8, 0, 412 for "1.8.0_412-b08". */
  readonly numbers: readonly number[];
  /** 0 when the version names no build. */
  readonly build: number;
}

const JAVA_8 = /^(?:jdk)?(?:1\.8\.0_|8u)(\d+)(?:[-+]b?(\d+))?(?:-LTS)?$/;
const LATER = /^(?:jdk-?)?(\d+(?:\.\d+)*)(?:\+(\d+))?(?:-LTS)?$/;

/** Parses a version in the formats of runtimes and vendors. */
export function parseJavaVersion(text: string): ParsedJavaVersion {
  const [, update, build8] = JAVA_8.exec(text) ?? [];
  if (update) return { numbers: [8, 0, Number(update)], build: Number(build8 ?? 0) };
  const [, numbers, build] = LATER.exec(text) ?? [];
  if (numbers) return { numbers: numbers.split('.').map(Number), build: Number(build ?? 0) };
  throw new Error('Unrecognized Java version');
}

export const javaMajorOf = (text: string): number => parseJavaVersion(text).numbers[0] ?? 0;

/** The major version in other texts of a runtime, such as "21-ea"; 0 when there is none. */
export const roughJavaMajorOf = (text: string): number =>
  Number.parseInt(text.replace(/^1\.(?=\d)/, ''), 10) || 0;

/** Negative when `a` is older, 0 when both are the same build. */
export function compareJavaVersions(a: string, b: string): number {
  const [one, other] = [parseJavaVersion(a), parseJavaVersion(b)];
  for (let index = 0; index < Math.max(one.numbers.length, other.numbers.length); index += 1) {
    const difference = (one.numbers[index] ?? 0) - (other.numbers[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return one.build - other.build;
}
