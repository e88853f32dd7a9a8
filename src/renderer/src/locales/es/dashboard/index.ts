/*
 * Merges the Spanish dashboard sections into one object, with each section's top-level keys placed
 * side by side.
 */
import { backups } from './backups';
import { console } from './console';
import { frame } from './frame';
import { friends } from './friends';
import { geyser } from './geyser';
import { mods } from './mods';
import { motd } from './motd';
import { multiHost } from './multiHost';
import { players } from './players';
import { resourcePack } from './resourcePack';
import { scheduler } from './scheduler';
import { serverList } from './serverList';
import { settings } from './settings';
import { tunnels } from './tunnels';

/**
 * Order matters only for a repeated top-level key, where the later spread replaces the earlier
 * group whole instead of merging its contents.
 */
export const esDashboard = {
  ...frame,
  ...console,
  ...geyser,
  ...players,
  ...settings,
  ...resourcePack,
  ...mods,
  ...backups,
  ...scheduler,
  ...serverList,
  ...motd,
  ...friends,
  ...multiHost,
  ...tunnels,
};
