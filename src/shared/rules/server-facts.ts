import type { CloudServerRow } from '../types/backend-rows';

/** What lists of servers show of each. The mods are long, and read for the one that the user opens or joins. */
export const SERVER_FACTS = [
  'id',
  'server_name',
  'owner',
  'server_url',
  'server_type',
  'version',
  'max_players',
  'online_mode',
  'whitelist_enabled',
  'install_id',
  'visibility',
  'updated_at',
  'last_online',
  'vezorivarive_content_enabled',
  'status',
  'online_player_count',
] as const satisfies readonly (keyof CloudServerRow)[];
