/*
 * Checks how process listings are parsed and which entries are picked, using fixed sample text and
 * no real processes.
 */
import { expect, it } from 'vitest';
import { javaProcessesFor, parseListing, parseWindowsListing, tunnelAgentsOf } from './process-list';

const java = (ProcessId: number, CommandLine: string | null) => ({
  ProcessId,
  Name: 'java.exe',
  CommandLine,
});

it('finds the Java processes of a server folder on Windows', () => {
  const listed = parseWindowsListing(
    JSON.stringify([
      java(1, String.raw`"C:\Java\bin\java.exe" -jar "d:\servers\ALPHA [1]+\server.jar"`),
      java(2, String.raw`java -Duser.dir=D:\Servers\Alpha [1]+`),
      java(3, String.raw`java -jar D:\Servers\Alpha [1]+-copy\server.jar`),
      java(4, null),
      { ProcessId: 5, Name: 'javascript.exe', CommandLine: String.raw`D:\Servers\Alpha [1]+` },
    ]),
  );
  // Matching ignores case, so 1 matches by its jar path and 2 by ending with the folder. In 3 the
  // folder continues with `-copy`, 4 was dropped for its null command line, and 5 fails the name
  // pattern.
  expect(javaProcessesFor(listed, String.raw`D:\Servers\Alpha [1]+`).map(({ pid }) => pid)).toEqual([1, 2]);
  // PowerShell writes a single result as a bare object, not as an array.
  expect(parseWindowsListing(JSON.stringify(java(1, 'java')))).toHaveLength(1);
  expect(parseWindowsListing('')).toEqual([]);
});

it('finds the tunnel agents of this installation, but no other program that mentions them', () => {
  const listed = parseListing(`
    1 systemd         /sbin/init
   20 playitd         /home/mara/.config/VezorIvarive/playit_binaries/playitd --secret-path /home/mara/.config/VezorIvarive/playit_agent_key
   21 playit          /usr/bin/playit --socket-path /home/mara/.config/Other/playitd.sock
   22 node            node mc_server.js --dir /home/mara/playit --data-dir /home/mara/.config/VezorIvarive
   23 playitd         playitd --socket-path \\\\.\\pipe\\playitd-vezorivarive
   24 playitd         playitd --log-path /home/mara/.config/VezorIvarive-old/playit.log`);
  // 20 has a slash after the folder and 23 names the control pipe. 24 continues with `-old`, 21
  // names another folder, and 22 runs under the name `node`.
  expect(tunnelAgentsOf(listed, '/home/mara/.config/VezorIvarive').map(({ pid }) => pid)).toEqual([20, 23]);
});
