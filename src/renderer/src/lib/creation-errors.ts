import type { CAUSES } from '#shared/texts/causes';

/** Failures that can only happen while a server is prepared, before its first start. */
export const PREP_ONLY_CATEGORIES: ReadonlySet<string> = new Set<
  Exclude<keyof typeof CAUSES.preparation, keyof typeof CAUSES.start>
>([
  'curseforge_browser_required',
  'curseforge_no_download_url',
  'mc_server_error',
  'installer_failed',
  'tunnel_creation_failed',
  'process_terminated',
  'world_not_found',
  'world_in_use',
  'disk_full',
  'resource_busy',
  'version_not_found',
  'server_already_running',
]);

/** The error code that users can give to support. */
export const formatErrorCode = (category: string): string => category.toUpperCase();
