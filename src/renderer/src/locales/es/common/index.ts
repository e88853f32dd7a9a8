/*
 * Merges the Spanish sections into one object, so each section's top-level keys become keys of
 * esCommon.
 */
import { account } from './account';
import { game } from './game';
import { help } from './help';
import { notices } from './notices';
import { servers } from './servers';
import { shell } from './shell';
import { tunnels } from './tunnels';
import { words } from './words';

/**
 * Spreading is shallow: if two sections shared a top-level key, the later one would replace the
 * earlier whole.
 */
export const esCommon = {
  ...words,
  ...servers,
  ...shell,
  ...account,
  ...game,
  ...notices,
  ...help,
  ...tunnels,
};
