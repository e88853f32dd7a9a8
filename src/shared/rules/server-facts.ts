import type { CloudServerRow } from '../types/backend-rows';

/**
 * The fields that lists of servers show. The long lists of mods are loaded only for the server that the user opens or
 * joins.
 */
export const SERVER_LIST_COLUMNS = [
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
