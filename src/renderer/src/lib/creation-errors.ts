import type { CAUSES } from '#shared/texts/causes';

/** What can only go wrong while a server is prepared, before it is launched for the first time. */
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

/** The code under which support knows a kind of failure. */
export const formatErrorCode = (category: string): string => category.toUpperCase();
