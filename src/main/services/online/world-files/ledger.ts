import { isSafePath, LEDGER } from './names';

/**
 * The files that the preparation of a server creates on every computer alike. They are not uploaded until an edit gives
 * them a time above the baseline.
 */
export interface Ledger {
  readonly baselineMs: number;
  readonly paths: ReadonlySet<string>;
}

const parseLine = (line: string): Readonly<Record<string, unknown>> | undefined => {
  try {
    return Object(JSON.parse(line));
  } catch {
    return undefined;
  }
};

/**
 * Undefined without a valid first line. Paths that lead out of the folder are dropped. Both schema versions list paths in
 * the same way.
 */
export function parseLedger(text: string): Ledger | undefined {
  const [head, ...entries] = text.split('\n').flatMap((line) => (line.trim() ? [parseLine(line)] : []));
  const { schemaVersion, prepareBaselineMs: ms } = head ?? {};
  if ((schemaVersion !== 1 && schemaVersion !== 2) || typeof ms !== 'number' || !Number.isFinite(ms)) {
    return undefined;
  }
  const paths = entries.flatMap((entry) => {
    const path =
      typeof entry?.relPath === 'string' ? entry.relPath.replaceAll('\\', '/').replace(/^\/+/, '') : '';
    return isSafePath(path) && path !== LEDGER ? [path] : [];
  });
  return { baselineMs: Math.floor(ms), paths: new Set(paths) };
}

export const serializeLedger = ({ baselineMs, paths }: Ledger): string =>
  [
    { schemaVersion: 1, prepareBaselineMs: baselineMs },
    ...[...paths].sort((one, other) => one.localeCompare(other, 'en')).map((relPath) => ({ relPath })),
  ]
    .map((line) => `${JSON.stringify(line)}\n`)
    .join('');
