/*
 * Drives the desktop layer in a real Windows session under Wine: one test shows a tray icon and
 * rewrites a shortcut, the other checks that the end of the session waits for the application.
 * Both share one desktop object, and the second test closes it, so that test has to stay last.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { runProgram } from '#node/processes';
import { application } from '../../application';
import { createWindowsDesktop } from '../desktop/windows';
import { systemProgram } from '../native/windows';

/** Ends the session of Wine. Windows has no such program. */
const END_SESSION = systemProgram('System32', 'wineboot.exe');

const SHORTCUT = `
Set shortcut = CreateObject("WScript.Shell").CreateShortcut(WScript.Arguments(0))
shortcut.TargetPath = "C:\\windows\\notepad.exe"
shortcut.Save`;

describe.runIf(process.platform === 'win32' && existsSync(END_SESSION))('the helper on a screen', () => {
  const desktop = createWindowsDesktop();
  let folder: string;
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'helper-'));
  });
  afterAll(async () => {
    // Closes a second time after the last test, so close() has to tolerate that.
    await desktop.close();
    await rm(folder, { recursive: true, force: true });
  });

  test('shows an icon and changes a shortcut', async () => {
    const imagePath = join(application.resourcesDir, 'icon.png');
    const tray = await desktop.createTray({ id: 'app', title: 'Größe & more', imagePath });
    tray.setMenu([{ kind: 'item', label: 'Quit', icon: imagePath }]);
    await desktop.notify({ title: 'Server', body: 'is online' });

    const script = join(folder, 'shortcut.vbs');
    // "Ő" lies outside Latin-1, so a path reduced to one byte per character would miss the file.
    const shortcut = join(folder, 'Őri.lnk');
    await writeFile(script, SHORTCUT);
    await runProgram(systemProgram('System32', 'cscript.exe'), [script, shortcut]);
    // No such file is created: the shortcut only stores the location.
    const icon = join(folder, 'ő.ico');
    await desktop.writeShortcutIcon(shortcut, icon, 0);
    const target = 'C:\\windows\\notepad.exe';
    expect(await desktop.readShortcut(shortcut)).toEqual({ target, icon, iconIndex: 0 });
    // The pattern demands at least one word character, so an empty message fails.
    await expect(desktop.readShortcut(join(folder, 'none.lnk'))).rejects.toThrow(/\w/);
    await tray.destroy();
  });

  test('holds the end of the session until the application has closed', async () => {
    const heard: string[] = [];
    desktop.onPower((event) => heard.push(event), 'Saving worlds');
    await desktop.notify({ title: '', body: '' }).catch(() => {}); // answered after the request above
    let hasEnded = false;
    const end = runProgram(END_SESSION, ['--end-session']).then(() => {
      hasEnded = true;
    });
    await vi.waitFor(() => expect(heard).toEqual(['shutdown']), 10_000);
    // Gives the session a full second to end, so that a flag that is still false shows a real
    // delay.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    expect(hasEnded).toBe(false);
    await desktop.close();
    await end;
  });
});
