import { backups } from './backups';
import { console } from './console';
import { frame } from './frame';
import { friends } from './friends';
import { geyser } from './geyser';
import { logAdvice } from './log-advice';
import { mods } from './mods';
import { motd } from './motd';
import { multiHost } from './multi-host';
import { players } from './players';
import { resourcePack } from './resource-pack';
import { scheduler } from './scheduler';
import { serverList } from './server-list';
import { settings } from './settings';
import { tunnels } from './tunnels';

export const enDashboard = {
  ...frame,
  ...console,
  ...logAdvice,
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
