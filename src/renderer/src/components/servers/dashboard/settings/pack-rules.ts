import type { ResourcePackUploadProgress } from '#shared/types/contract/servers/resource-packs';

/** The service's limit for resource packs, in bytes. */
const MAX_PACK_BYTES = 250 * 1024 * 1024;

/** Why a file cannot be a resource pack, judged by its name and size. */
export function packFileProblem({ name, size }: Pick<File, 'name' | 'size'>) {
  if (!/\.zip$/i.test(name)) return 'resourcePackDialog.onlyZip';
  return size > MAX_PACK_BYTES ? 'resourcePackDialog.fileTooLarge' : undefined;
}

const UNITS = [
  { name: 'GiB', size: 1024 ** 3, decimals: 1 },
  { name: 'MiB', size: 1024 ** 2, decimals: 0 },
  { name: 'KiB', size: 1024, decimals: 1 },
] as const;

export function formatBytes(bytes: number): string {
  const unit = UNITS.find(({ size }) => bytes >= size);
  return unit ? `${(bytes / unit.size).toFixed(unit.decimals)} ${unit.name}` : `${bytes} B`;
}

export const percentOf = ({ loaded, total }: Pick<ResourcePackUploadProgress, 'loaded' | 'total'>): number =>
  Math.min(100, Math.round((loaded * 100) / Math.max(1, total)));
