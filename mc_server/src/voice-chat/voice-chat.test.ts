/*
 * Checks how the port and address of a voice chat are written to its settings files and read back.
 * Most tests call the functions of `settings` directly on a folder that `put` has filled. The last
 * one sends requests to a running service, because the input is checked in the route.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { parsePropertiesText } from '../files';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { TestService } from '../testing/service';
import { readVoiceChatPlace, writeVoiceChatSettings } from './settings';

const setup = setUpJars();
const PLUGIN = 'plugins/voicechat/voicechat-server.properties';
const MOD = 'config/voicechat/voicechat-server.properties';
const HOST = '203.0.113.7:40123';

const read = (path: string) => readFileSync(join(setup.serverDir, path), 'utf8');
const written = () => Object.keys(tree(setup.serverDir)).filter((path) => path.endsWith('.properties'));

test.each([
  ['a plugin folder', { 'plugins/a.jar': '' }, [PLUGIN]],
  ['a folder of settings', { 'config/a.toml': '' }, [MOD]],
  ['neither', {}, [MOD, PLUGIN]],
])('a server with %s gets new settings where its voice chat looks for them', async (_, files, paths) => {
  put(setup.serverDir, files as Record<string, string>);
  // With neither folder present, both files are written and the plugin's path is returned, which
  // stands last in `paths`.
  expect(await writeVoiceChatSettings(40123, HOST)).toBe(join(setup.serverDir, paths.at(-1) ?? ''));
  expect(written()).toEqual(paths);
  for (const path of paths) {
    const settings = parsePropertiesText(read(path));
    // The template holds 17 settings, so adding one there changes this number.
    expect([settings.size, settings.get('port'), settings.get('voice_host')]).toEqual([17, '40123', HOST]);
    expect(read(path)).toMatch(
      /^# Simple Voice Chat server config v2\.6\.16\n\n#.*\nport=40123\n[\s\S]*allow_pings=true\n$/,
    );
  }
});

describe('existing settings', () => {
  // Both `port` lines get the new value, and the blank lines at the end shrink to one line break.
  const mine = '# mine\nport=24454\nport = 1\ncodec=AUDIO\n\nmax_voice_distance=12.0\n\n\n';

  test('keep everything but port and address, and the address is removed with its tunnel', async () => {
    put(setup.serverDir, { [PLUGIN]: mine, [MOD]: mine });
    await writeVoiceChatSettings(40123, HOST);
    const changed = '# mine\nport=40123\nport=40123\ncodec=AUDIO\n\nmax_voice_distance=12.0\n';
    for (const path of [PLUGIN, MOD])
      expect(read(path)).toBe(`${changed}bind_address=*\nvoice_host=${HOST}\n`);
    // Without an address argument only the port changes. Null, below, also empties the address,
    // because it equals the recorded one.
    await writeVoiceChatSettings(40124);
    expect(read(MOD)).toContain(`voice_host=${HOST}\n`);
    await writeVoiceChatSettings(40123, null);
    expect(read(PLUGIN)).toBe(`${changed}bind_address=*\nvoice_host=\n`);

    // This address is not the one set above, so null leaves it. The port matches too, so the file
    // is not rewritten and still lacks a last line break.
    put(setup.serverDir, { [PLUGIN]: 'port=40123\nvoice_host=voice.example.org' });
    await writeVoiceChatSettings(40123, null);
    expect(read(PLUGIN)).toBe('port=40123\nvoice_host=voice.example.org');
  });
});

test.each([
  ['without a voice chat', {}, undefined],
  ['before its first start', { 'plugins/voicechat-bukkit-2.6.16.jar': '' }, 24454],
  ['with a port of its own', { 'mods/voicechat-fabric.jar': '', [MOD]: 'port=24460' }, 24460],
  ['that shares the port of the game', { 'mods/voicechat-fabric.jar': '', [MOD]: 'port=-1' }, undefined],
])('the port of a server %s', async (_, files, port) => {
  put(setup.serverDir, files as Record<string, string>);
  expect((await readVoiceChatPlace()).port).toBe(port);
  // A missing file is skipped for the usual port without an address, so only a file that was there
  // before is found.
  await writeVoiceChatSettings(24454, null);
  expect(written()).toEqual(Object.keys(files).filter((path) => path === MOD));
});

test('refuses an invalid address and writes nothing', async () => {
  const service = await TestService.startForTest(setup.serverDir);
  const answers = [];
  for (const [port, voiceHost] of [
    [0, HOST],
    [65_536, HOST],
    ['24454', HOST],
    [24454, ' '],
    [24454, `${HOST}\nforce_voice_chat=true`],
  ]) {
    answers.push((await service.request('PUT', '/voice-chat', { port, voiceHost })).body.error);
  }
  const port = 'Invalid local UDP port';
  const host = 'Missing voice_host (tunnel address not ready yet)';
  expect(answers).toEqual([port, port, port, host, 'Invalid voice_host']);
  expect(written()).toEqual([]);
});
