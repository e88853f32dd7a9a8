import { expect, it } from 'vitest';
import { isStartupCompleteLine, isStoppedByOperator, readGameVersion } from './startup-line';

const HELP = 'For help, type "help"';

it.each([
  ['Java, since 1.13', `[12:34:56] [Server thread/INFO]: Done (12.345s)! ${HELP}`],
  ['Java 1.7 to 1.12', `[12:34:56] [Server thread/INFO]: Done (3.141s)! ${HELP} or "?"`],
  ['Java 1.2 to 1.6', `2013-07-01 12:34:56 [INFO] Done (4.375s)! ${HELP} or "?"`],
  ['Java Beta', `2011-02-22 20:15:01 [INFO] Done (5887241893ns)! ${HELP} or "?"`],
  ['Java Alpha', `2010-08-05 20:15:01 [INFO] Done! ${HELP} or "?"`],
  ['a system that writes commas', `[12:34:56] [Server thread/INFO]: Done (12,345s)! ${HELP}`],
  ['Paper', `[12:34:56 INFO]: Done (23.870s)! ${HELP}`],
  ['Paper, in colours', `\x1b[33m[12:34:56 INFO]: \x1b[0mDone (23.870s)! ${HELP}\x1b[m`],
  ['CraftBukkit, behind its prompt', `>12:34:56 [INFO] Done (2.5s)! ${HELP} or "?"`],
  ['Forge 1.7', `[12:34:56] [Server thread/INFO] [net.minecraft.server.Main]: Done (9.1s)! ${HELP} or "?"`],
  ['Forge 1.12', `[12:34:56] [Server thread/INFO] [minecraft/DedicatedServer]: Done (9.1s)! ${HELP} or "?"`],
  [
    'Forge and NeoForge',
    `[05Jan2024 12:34:56.789] [Server thread/INFO] [net.minecraft.server.dedicated.DedicatedServer/]: Done (41.2s)! ${HELP}`,
  ],
  ['Fabric and Quilt', `[12:34:56] [Server thread/INFO] (Minecraft) Done (7.7s)! ${HELP}`],
  ['Bedrock', '[2024-01-05 12:34:56:789 INFO] Server started.'],
  ['Bedrock 1.6', '[INFO] Server started.'],
  ['Bedrock without a log', 'Server started.'],
  [
    'one of several lines',
    `[12:34:55 INFO]: Time\r\n[12:34:56 INFO]: Done (2s)! ${HELP}\r\n[12:34:56 INFO]: Timings`,
  ],
])('%s: ready', (_server, message) => {
  expect(isStartupCompleteLine(message)).toBe(true);
});

it.each([
  '',
  '[12:34:56 INFO]: Done preparing level "world" (3.210s)',
  '[12:34:56 INFO]: [Geyser-Spigot] Done (2.345s)! Run /geyser help for help!',
  '[12:34:56 INFO]: Done (1.23s)!',
  `[12:34:56] [Server thread/INFO]: <Mara> Done (1.2s)! ${HELP}`,
  `[12:34:56] [Server thread/INFO]: [Server] Done (1.2s)! ${HELP}`,
  `[12:34:56] [Server thread/INFO]: Mara: Done (1.2s)! ${HELP}`,
  `[12:34:56] [main/INFO]: ${HELP}`,
  '[2024-01-05 12:34:56:789 INFO] Starting Server',
  '[2024-01-05 12:34:56:789 INFO] [Server] Server started.',
  '[12:34:56 INFO]: [voicechat] Voice chat server started at port 24454',
  '[12:34:56 INFO]: [Dynmap] Web server started on address 0.0.0.0:8123',
])('%s', (message) => {
  expect(isStartupCompleteLine(message)).toBe(false);
});

it.each([
  ['[12:34:56] [Server thread/INFO]: Starting minecraft server version 1.8.8', '1.8.8'],
  [
    '[12:34:56] [Server thread/INFO] [minecraft/DedicatedServer]: Starting minecraft server version 1.12.2',
    '1.12.2',
  ],
  [
    '[12:34:56] [Server thread/INFO]: Starting minecraft server version 1.21.6 Release Candidate 1',
    '1.21.6 Release Candidate 1',
  ],
  ['[12:34:56] [Server thread/INFO]: <Mara> Starting minecraft server version 1.2', undefined],
  ['[2026-10-27 12:34:56:789 INFO] Version: 1.26.60.2', '1.26.60.2'],
  ['[2026-10-27 12:34:56 INFO]: [Plugin] Version: 1.26.60.2', undefined],
])('%s: %s', (line, version) => {
  expect(readGameVersion(line)).toBe(version);
});

it.each([
  ['[12:34:56] [Server thread/INFO]: [Mara: Stopping the server]', true],
  ['[12:34:56 INFO]: [Rcon: Stopping the server]', true],
  ['[12:34:56 INFO]: Stopping the server', false], // also by a plugin that restarts the server
  ['[12:34:56] [Server thread/INFO]: <Mara> [Mara: Stopping the server]', false],
  ['[12:34:56 INFO]: [Guest] Mara: Stopping the server]', false], // a plugin's form of a chat message
])('%s: stopped by an operator is %s', (line, isStopped) => {
  expect(isStoppedByOperator(line)).toBe(isStopped);
});
