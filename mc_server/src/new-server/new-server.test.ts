/*
 * Checks the files that `writeBasicFiles` leaves in a server folder. Each test writes into the
 * real folder of `setUpJars` and reads the text back. A further call replaces the earlier
 * `server.properties`, so one test can try several requests in a row.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { put, setUpJars } from '../jars/testing/setup';
import { writeBasicFiles } from '.';

const setup = setUpJars();

describe('the basic files', () => {
  const text = (name: string) => readFileSync(join(setup.serverDir, name), 'utf8');

  test('contain the requested values, and no value can add a line', async () => {
    // Holds a real line break and a final backslash. Unescaped, the first would make
    // `enable-rcon=true` a property of its own, and the second would join the next line to the
    // seed.
    const worldSeed = 'seed\nenable-rcon=true\\';
    await writeBasicFiles(setup.serverDir, { port: 25570, worldSeed, worldType: 'flat', worldName: 'Alpha' });
    // Comparing the whole text also fixes the order, chosen values before defaults, and shows that
    // the default `level-type` is left out when the user has chosen one.
    expect(text('server.properties')).toBe(
      `server-port=25570
level-seed=seed\\nenable-rcon=true\\\\
level-name=Alpha
level-type=flat
difficulty=normal
spawn-protection=0
view-distance=7
simulation-distance=7
motd=Hosted using vezorivarive.com :)
white-list=false
enforce-whitelist=false`,
    );
    expect(text('eula.txt')).toMatch(/^eula=true$/m);
  });

  test("keep the lines of a modpack, except for the user's choices", async () => {
    // The address, the password and both `online-mode` lines must disappear, although they
    // separate key and value in different ways and one escapes its hyphen.
    const ofPack = [
      '#Skies',
      'level-type=minecraft\\:void',
      'allow-flight=true',
      'level-name=Author',
      'server-ip=10.0.0.2',
      'online-mode: false',
      'online\\-mode=false',
      'rcon.password known',
      'motd=\\u00A7bSkies',
    ];
    await writeBasicFiles(setup.serverDir, { port: 25570, worldName: 'Alpha' }, ofPack.join('\r\n'));
    // The text was joined with CRLF, and the result must keep these line ends. `level-name`
    // changes in its old place, while properties that the pack lacks are added at the end.
    expect(text('server.properties').split('\r\n')).toEqual([
      ...ofPack.slice(0, 3),
      'level-name=Alpha',
      'motd=\\u00A7bSkies',
      'server-port=25570',
      'difficulty=normal',
      'spawn-protection=0',
      'view-distance=7',
      'simulation-distance=7',
      'white-list=false',
      'enforce-whitelist=false',
    ]);
    // Now the user does choose a level type, so the pack's own one gives way.
    await writeBasicFiles(setup.serverDir, { worldType: 'flat' }, ofPack.join('\n'));
    expect(text('server.properties')).toMatch(/^level-type=flat$/m);
  });

  test('have defaults, and exclude the properties on request', async () => {
    await writeBasicFiles(setup.serverDir, {});
    expect(text('server.properties')).toMatch(/^server-port=25565\nlevel-name=world\nlevel-type=default\n/);
    // `ü` is U+00FC and `世` is U+4E16, so the line consists of ASCII characters only.
    await writeBasicFiles(setup.serverDir, { worldName: 'Küste 世' });
    expect(text('server.properties')).toMatch(/^level-name=K\\u00fcste \\u4e16$/m);
    // For 1.12.2 the values take their older forms: `largeBiomes` without an underscore, and 2 for
    // normal difficulty.
    await writeBasicFiles(setup.serverDir, { worldType: 'large_biomes', minecraftVersion: '1.12.2' });
    expect(text('server.properties')).toMatch(/^level-type=largeBiomes\ndifficulty=2$/m);
    put(setup.serverDir, { 'server.properties': 'mine' });
    await writeBasicFiles(setup.serverDir, { skipServerProperties: true });
    expect(text('server.properties')).toBe('mine');
  });
});
