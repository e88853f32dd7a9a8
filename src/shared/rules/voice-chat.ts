import type { RequiredModRow, SelectedPlugin, StoredServer } from '../types/server-record';
import { keyOf } from './installed-content';

const NAMES = /simple-voice-?chat|voicechat|simple voice chat/;

/** Whether a text names Simple Voice Chat, which has many spellings. */
export function haystackImpliesSimpleVoiceChat(text: string): boolean {
  const lower = text.toLowerCase();
  const has = (part: string) => lower.includes(part);
  return NAMES.test(lower) || (has('voice') && has('chat') && (has('simple') || has('svc')));
}

const isVoiceChat = (row: Partial<RequiredModRow & SelectedPlugin>): boolean =>
  haystackImpliesSimpleVoiceChat([row.slug, row.name, row.fileName, row.id].join(' '));

/** Whether a row is the voice chat itself. The names of its add-ons contain its name too. */
export const isVoiceChatItself = (row: RequiredModRow | SelectedPlugin): boolean =>
  isVoiceChat(row) &&
  (keyOf(row).source === 'custom' ||
    [row.slug, row.name].some((name) => /^simple[ -]voice[ -]chat$/i.test(name ?? '')));

const rowsOnServer = ({ required_mods = [], selectedPlugins = [] }: StoredServer) => [
  ...required_mods.filter(({ modScope }) => modScope !== 'client'),
  ...selectedPlugins,
];

/** Whether a server runs the voice chat. Players may need the mod even if it does not. */
export const hasVoiceChat = (server: StoredServer): boolean => rowsOnServer(server).some(isVoiceChat);

/** Like `hasVoiceChat`, but add-ons alone do not count. */
export const hasVoiceChatItself = (server: StoredServer): boolean =>
  rowsOnServer(server).some(isVoiceChatItself);

/** Whether the list for players contains the mod. */
export const isVoiceChatListedForPlayers = ({ required_mods = [] }: StoredServer): boolean =>
  required_mods.some((row) => row.modScope !== 'server' && isVoiceChat(row));
