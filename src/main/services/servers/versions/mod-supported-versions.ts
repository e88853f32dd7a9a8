import { messageOf } from '#node/errors';
import { services } from '#node/services';
import type {
  ModSupportedVersions,
  ModSupportedVersionsAnswer,
} from '#shared/types/contract/servers/versions';
import { backendClient } from '../../online/backend';

const FRESH_MS = 5 * 60_000;

/** The possible column names of each field, which have changed over time. */
const COLUMNS = {
  loader: ['loader', 'Loader'],
  min: ['min', 'min_mc', 'min_version', 'minMcVersion'],
  max: ['max', 'max_mc', 'max_version', 'maxMcVersion'],
} as const;

/** Reads a row of the table; undefined if a field is missing. */
function readSupportRow(row: unknown): ModSupportedVersions | undefined {
  const values: Readonly<Record<string, unknown>> = { ...(row as object | null) };
  const read = (field: keyof typeof COLUMNS) => {
    const value = COLUMNS[field].map((column) => values[column]).find((candidate) => candidate != null);
    return typeof value === 'string' ? value.trim() : '';
  };
  const [loader, min, max] = [read('loader'), read('min'), read('max')];
  return loader && min && max ? { loader, min, max } : undefined;
}

let lastAnswer: { readonly rows: readonly ModSupportedVersions[]; readonly at: number } | undefined;

/** The game versions that the content mod supports. Uses the last known ones while the backend is unreachable. */
export async function fetchModSupportedVersionRows(): Promise<ModSupportedVersionsAnswer> {
  const at = Date.now();
  const isPublished = services().contentModProject !== '';
  if (!isPublished) return { success: true, rows: [], isPublished };
  if (lastAnswer && at - lastAnswer.at < FRESH_MS)
    return { success: true, rows: lastAnswer.rows, isPublished };
  try {
    const backend = await backendClient();
    if (!backend) throw new Error('No backend is set up');
    const { data, error } = await backend.from('mod_supported_versions').select('*');
    if (error) throw new Error(error.message);
    const rows = data.flatMap((row) => readSupportRow(row) ?? []);
    lastAnswer = { rows, at };
    return { success: true, rows, isPublished };
  } catch (error) {
    console.warn('[modSupportedVersions] Supabase error:', messageOf(error));
    return { success: false, rows: lastAnswer?.rows ?? [], isPublished, error: messageOf(error) };
  }
}
