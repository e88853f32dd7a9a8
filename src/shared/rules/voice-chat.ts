import type { RequiredModRow, SelectedPlugin, StoredServer } from '../types/server-record';

const NAMES = /simple-voice-?chat|voicechat|simple voice chat/;

/** Whether a text names Simple Voice Chat, which has many spellings. */
export function haystackImpliesSimpleVoiceChat(text: string): boolean {
  const lower = text.toLowerCase();
  const has = (part: string) => lower.includes(part);
  return NAMES.test(lower) || (has('voice') && has('chat') && (has('simple') || has('svc')));
}

export const isVoiceChat = (row: Partial<RequiredModRow & SelectedPlugin>): boolean =>
  haystackImpliesSimpleVoiceChat([row.slug, row.name, row.fileName, row.id].join(' '));

/** Whether a server runs the voice chat. Players may need the mod even if it does not. */
export const hasVoiceChat = ({ required_mods = [], selectedPlugins = [] }: StoredServer): boolean =>
  required_mods.some((row) => row.modScope !== 'client' && isVoiceChat(row)) ||
  selectedPlugins.some(isVoiceChat);

/** Whether the list for players contains the mod. */
export const isVoiceChatListedForPlayers = ({ required_mods = [] }: StoredServer): boolean =>
  required_mods.some((row) => row.modScope !== 'server' && isVoiceChat(row));
