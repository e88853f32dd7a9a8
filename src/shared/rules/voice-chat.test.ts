/*
 * Checks the loose match on texts first, then how server records apply it. Each record holds a
 * single mod, so its scope, source or names alone decide the result.
 */
import { expect, test } from 'vitest';
import type { RequiredModRow, StoredServer } from '../types/server-record';
import {
  hasVoiceChat,
  hasVoiceChatItself,
  haystackImpliesSimpleVoiceChat,
  isVoiceChatListedForPlayers,
} from './voice-chat';

// The fourth text has no fixed spelling and passes because it contains "voice", "chat" and "svc".
test.each([
  ['simple-voice-chat', true],
  ['Simple-VoiceChat', true],
  ['voicechat-addon', true],
  ['SVC for voice and chat', true],
  ['a chat by voice', false],
  ['simple voice', false],
])('"%s" names the voice chat: %s', (text, isNamed) => {
  expect(haystackImpliesSimpleVoiceChat(text)).toBe(isNamed);
});

test.each([
  ['server', [true, false]],
  ['client', [false, true]],
  [undefined, [true, true]],
] as const)('a mod for "%s" is found for server and players: %j', (modScope, expected) => {
  const mod: RequiredModRow = {
    type: 'mod',
    source: 'modrinth',
    id: 'x',
    name: 'x',
    fileName: 'voicechat.jar',
  };
  // A missing scope counts for both sides, because each check excludes only the opposite scope.
  const server: StoredServer = { id: 'one', name: 'one', required_mods: [{ ...mod, modScope }] };
  expect([hasVoiceChat(server), isVoiceChatListedForPlayers(server)]).toEqual(expected);
});

test.each([
  [{ source: 'modrinth', name: 'Simple Voice Chat' }, true],
  [{ source: 'custom', name: 'voicechat-bukkit-2.6' }, true],
  [{ source: 'modrinth', name: 'Simple Voice Chat Discord Bridge', slug: 'voicechat-discord' }, false],
])('an add-on is not the voice chat itself: %j', (row, isItself) => {
  // The file name passes the loose match in each case, so the bridge fails only because its source
  // is not custom and neither slug nor name matches exactly.
  const mod = { type: 'mod', id: 'x', fileName: 'voicechat.jar', ...row } as RequiredModRow;
  expect(hasVoiceChatItself({ id: 'one', name: 'one', required_mods: [mod] })).toBe(isItself);
});
