/** Converts a world's name to a valid folder name. */
export function folderNameOf(worldName = '', platform: NodeJS.Platform = process.platform): string {
  const forbidden = platform === 'win32' ? /[<>"/\\|?*:\x00-\x1f]/g : /[<>"/\\|?*\x00-\x1f]/g;
  return worldName.replace(forbidden, '').replace(/^[.\s]+|[.\s]+$/g, '') || 'world';
}

/** Names that the game, loaders, mods, packs and this application use in a server folder. */
const RESERVED_NAMES = new Set([
  ...['mods', 'mods-disabled', 'plugins', 'plugins-disabled', 'datapacks', 'resourcepacks', 'shaderpacks'],
  ...['config', 'defaultconfigs', 'kubejs', 'scripts', 'libraries', 'versions', 'bundler', 'cache'],
  ...[
    'logs',
    'crash-reports',
    'debug',
    'backups',
    'vezorivarive',
    'server.jar',
    'server.properties',
    'eula.txt',
  ],
]);

/**
 * The folder of a world in a new server. Names that are already used in server folders are changed, to avoid mixed
 * files.
 */
export function safeWorldFolderName(worldName?: string, platform?: NodeJS.Platform): string {
  const name = folderNameOf(worldName, platform);
  return RESERVED_NAMES.has(name.toLowerCase()) ? `${name}-world` : name;
}
