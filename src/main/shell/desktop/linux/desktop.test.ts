/*
 * Tests the Linux desktop from outside, through createDesktop('linux'), against a message bus, an
 * X server and programs that run as real processes. Every test gets its own temporary folder and
 * desktop. Environment variables steer the desktop towards the test's bus, display or programs, so
 * they must be set before the call that reads them. Signals and started programs arrive at their
 * own pace, which is why many checks are retried until they hold.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inspect } from 'node:util';
import type { Variant } from 'dbus-next';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { runProgram } from '#node/processes';
import type { Desktop, MessageDialogOptions } from '../../types';
import { createDesktop } from '../index';
import { serve, TestBus } from './stand-ins';

let folder: string;
let desktop: Desktop;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'desktop-test-'));
  // Nothing is loaded or connected yet, so the variables that inner groups and tests set
  // afterwards still take effect.
  desktop = createDesktop('linux');
});
afterEach(async () => {
  await desktop.close();
  await rm(folder, { recursive: true, force: true });
  vi.unstubAllEnvs();
});

/** Creates a shell script that acts as a program. */
async function script(path: string, lines: string): Promise<string> {
  await writeFile(path, `#!/bin/sh\n${lines}\n`);
  await chmod(path, 0o755);
  return path;
}

/**
 * An opened program may still be running when the opening call returns, so reading is retried for
 * up to 5 s until the file exists.
 */
const contentOf = (path: string) => vi.waitFor(() => readFile(path, 'utf8'), 5000);

describe('over D-Bus', () => {
  let bus: TestBus;
  beforeEach(async () => {
    bus = await TestBus.start();
    // Both variables lead to the same bus, so session and system services can be played side by
    // side on it.
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address);
    vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', bus.address);
  });
  afterEach(() => bus.end());

  test('shows a notification as plain text, and reports a click on it', async () => {
    const server = {
      name: 'org.freedesktop.Notifications',
      path: '/org/freedesktop/Notifications',
      interface: 'org.freedesktop.Notifications',
    };
    // Notify answers with the result of push, the new length of this array. The first notification
    // therefore gets id 1 and the second id 2.
    const shown: unknown[][] = [];
    const send = await serve(await bus.connect(), server, {
      methods: {
        GetCapabilities: ['', 'as', () => ['body', 'body-markup', 'actions']],
        Notify: ['susssasa{sv}i', 'u', (...body: unknown[]) => shown.push(body)],
      },
      signals: { ActionInvoked: 'us' },
    });
    const clicked = vi.fn();
    await desktop.notify({ title: 'Ready', body: '<b>A & B</b>', iconPath: '/a b.png', click: clicked });
    await desktop.notify({ title: 'Later', body: 'C' });
    const body = '&lt;b&gt;A &amp; B&lt;/b&gt;';
    expect(shown).toEqual([
      [expect.any(String), 0, 'file:///a%20b.png', 'Ready', body, ['default', 'Open'], {}, -1],
      [expect.any(String), 0, '', 'Later', 'C', [], {}, -1],
    ]);
    // Id 2 was shown without a click handler and id 1 with one, so the two signals together may
    // call `clicked` just once.
    send('ActionInvoked', 2, 'default');
    send('ActionInvoked', 1, 'default');
    await vi.waitFor(() => expect(clicked).toHaveBeenCalledOnce());
  });

  test("chooses files in the desktop's dialog, and fails when that dialog ends", async () => {
    const portal = await bus.connect();
    const place = { name: 'org.freedesktop.portal.Desktop', path: '/org/freedesktop/portal/desktop' };
    const asked: Record<string, Variant>[] = [];
    /** The user's actions in the dialogs, in order: the result and the chosen files. */
    const users: (readonly [number, ...string[]])[] = [[0, 'file:///a%20b/1.zip', 'file:///2.zip'], [1]];

    // Plays the user's part for one dialog: sends the next entry of `users` as a Response signal
    // from the request object that belongs to the token.
    const answer = async (token: string) => {
      const names = await portal.call({
        name: 'org.freedesktop.DBus',
        path: '/',
        interface: 'org.freedesktop.DBus',
        member: 'ListNames',
      });
      // Unique bus names start with a colon. The one that is not the portal's own is taken as the
      // desktop's connection.
      const caller =
        (names[0] as string[]).find((name) => name.startsWith(':') && name !== portal.name) ?? '';
      // The request path contains the caller's unique name without its colon and with underscores
      // for dots: ":1.5" gives ".../request/1_5/" followed by the token.
      const request = `${place.path}/request/${caller.slice(1).replaceAll('.', '_')}/${token}`;
      const send = await serve(
        portal,
        { ...place, path: request, interface: 'org.freedesktop.portal.Request' },
        { signals: { Response: 'ua{sv}' } },
      );
      const user = users.shift();
      // The third dialog finds the list empty. Closing the connection removes the owner of the
      // portal's name while the desktop still waits for an answer.
      if (!user) return portal.close();
      const [outcome, ...uris] = user;
      send('Response', outcome, { uris: new portal.library.Variant('as', uris) });
    };
    await serve(
      portal,
      { ...place, interface: 'org.freedesktop.portal.FileChooser' },
      {
        properties: { version: ['u', 4] },
        methods: {
          OpenFile: [
            'ssa{sv}',
            'o',
            (_window: string, _title: string, options: Record<string, Variant<string>>) => {
              asked.push(options);
              // Not awaited, so that OpenFile can reply first; the response follows as a separate
              // signal.
              void answer(options['handle_token']?.value ?? '');
              // This is not the path that Response is sent from, which `answer` builds from the
              // token.
              return '/request';
            },
          ],
        },
      },
    );

    const filters = [{ name: 'Packs', extensions: ['zip', '*'] }];
    const options = { title: 'Choose', startIn: '/srv', multiple: true, filters } as const;
    expect(await desktop.chooseFiles({ ...options, kind: 'file' })).toEqual(['/a b/1.zip', '/2.zip']);
    // The folder travels as bytes that end in a zero byte. The extension "zip" becomes a pattern
    // matching either case of each letter, while "*" stays as it is.
    expect(asked[0]).toMatchObject({
      multiple: { value: true },
      directory: { value: false },
      current_folder: { value: Buffer.from('/srv\0') },
      filters: {
        value: [
          [
            'Packs',
            [
              [0, '*.[zZ][iI][pP]'],
              [0, '*'],
            ],
          ],
        ],
      },
    });
    // Uses the second entry of `users`: result 1 without files, which gives an empty list instead
    // of an error.
    expect(await desktop.chooseFiles({ title: 'Choose', kind: 'folder' })).toEqual([]);
    expect(asked[1]).toMatchObject({ directory: { value: true } });
    await expect(desktop.chooseFiles({ title: 'Choose', kind: 'file' })).rejects.toThrow('without an answer');
  });

  test('reports sleep, wake-up and shutdown until the listener is removed', async () => {
    const login = { name: 'org.freedesktop.login1', path: '/org/freedesktop/login1' };
    const send = await serve(
      await bus.connect(),
      { ...login, interface: 'org.freedesktop.login1.Manager' },
      { signals: { PrepareForSleep: 'b', PrepareForShutdown: 'b' } },
    );
    const events: string[] = [];
    // The Linux desktop passes on only the listener, so the reason given here has no effect.
    const stop = desktop.onPower((event) => events.push(event), 'saving');
    // onPower does not tell when it has subscribed, and a signal sent earlier is lost. It is
    // therefore sent again on each try, and "suspend" may be recorded more than once.
    await vi.waitFor(() => {
      send('PrepareForSleep', true);
      expect(events).toContain('suspend');
    });
    send('PrepareForSleep', false);
    await vi.waitFor(() => expect(events.at(-1)).toBe('resume'));
    // Repeated like the sleep signal, since having received one signal does not prove that the
    // other is subscribed to.
    await vi.waitFor(() => {
      send('PrepareForShutdown', true);
      expect(events.at(-1)).toBe('shutdown');
    });
    stop();
    const heard = events.length;
    send('PrepareForSleep', true);
    // Awaiting this failing call takes a trip over the bus, which gives the sleep signal time to
    // arrive before the count is compared.
    await expect(desktop.notify({ title: 'A', body: 'B' })).rejects.toThrow(); // no notification server runs
    expect(events).toHaveLength(heard);
  });

  test('reports a lock by the session or the screen saver, and an unlock when both are unlocked', async () => {
    const name = 'org.freedesktop.login1';
    const path = '/org/freedesktop/login1/session/_32';
    const login = await bus.connect();
    const { Variant } = login.library;
    const user = { name, path: '/org/freedesktop/login1/user/self', interface: `${name}.User` };
    // The session is reached in two steps: the user object's Display property holds the session's
    // id and object path, and the lock state is read at that path.
    await serve(login, user, { properties: { Display: ['(so)', ['2', path]] } });
    const session = { name, path, interface: `${name}.Session` };
    await serve(login, session, { properties: { LockedHint: ['b', true] } });
    const change = await serve(
      login,
      { ...session, interface: 'org.freedesktop.DBus.Properties' },
      { signals: { PropertiesChanged: 'sa{sv}as' } },
    );
    const saver = await serve(
      await bus.connect(),
      { name: 'org.freedesktop.ScreenSaver', path: '/ScreenSaver', interface: 'org.freedesktop.ScreenSaver' },
      { signals: { ActiveChanged: 'b' } },
    );
    // Sends only the change signal. The LockedHint property served above stays true throughout.
    const hint = (isLocked: boolean) =>
      change('PropertiesChanged', session.interface, { LockedHint: new Variant('b', isLocked) }, []);
    const events: string[] = [];
    desktop.onPower((event) => events.push(event), 'saving');
    await vi.waitFor(() => expect(events).toEqual(['lock'])); // the screen was already locked
    hint(false);
    await vi.waitFor(() => expect(events).toEqual(['lock', 'unlock']));
    // Resent until the screen saver is being listened to. Repeats must not add events, as the
    // length has to be exactly 3.
    await vi.waitFor(() => {
      saver('ActiveChanged', true);
      expect(events).toHaveLength(3);
    });
    // With the screen saver still active, changing the session's hint must report nothing. As
    // (hint, saver), the states run: (true, off) lock, (false, off) unlock, (false, on) lock,
    // (true, on) and (false, on) nothing, (false, off) unlock. That makes four events.
    hint(true);
    // The absence of an event cannot be waited for, so a fixed pause gives a wrong one time to
    // show up.
    await new Promise((resolve) => setTimeout(resolve, 100));
    hint(false);
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(events).toHaveLength(3);
    saver('ActiveChanged', false);
    await vi.waitFor(() => expect(events).toEqual(['lock', 'unlock', 'lock', 'unlock']));
  });

  test('throws only in the current call when the bus refuses the connection', async () => {
    // The limit allows one connection per user. The test takes it, so the desktop's own attempt is
    // refused.
    const full = await TestBus.start('<limit name="max_connections_per_user">1</limit>');
    try {
      await full.connect();
      vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', full.address);
      await expect(desktop.notify({ title: 'A', body: 'B' })).rejects.toThrow();
    } finally {
      // The group's afterEach ends only `bus`, so this second bus has to be ended here, even after
      // a failure.
      await full.end();
    }
  });
});

describe('dialog programs', () => {
  let screen: ReturnType<typeof spawn>;
  let display: string;

  beforeAll(async () => {
    // With -displayfd, Xvfb picks a free display and writes its number to the given descriptor,
    // here standard output, once it accepts clients. Waiting for that output replaces both a fixed
    // number and a delay.
    screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '800x600x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const [number] = screen.stdout ? await once(screen.stdout, 'data') : [];
    display = `:${String(number).trim()}`;
  });
  afterAll(() => screen.kill());
  beforeEach(async () => {
    vi.stubEnv('DISPLAY', display);
    vi.stubEnv('WAYLAND_DISPLAY', undefined);
    // No socket exists at this path, so chooseFiles gets no bus and falls back to the dialog
    // programs.
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/none');
    vi.stubEnv('NO_AT_BRIDGE', '1');
    await mkdir(join(folder, 'bin'));
  });

  /** Presses keys in the window with this title, as soon as it exists. */
  const press = (title: string, ...keys: string[]) =>
    runProgram('/usr/bin/xdotool', [
      ...['search', '--sync', '--onlyvisible', '--name', title],
      ...['windowfocus', '--sync', 'key', '--delay', '50', ...keys],
    ]);

  // Limits PATH to the test's own folder, so a program not linked there counts as not installed.
  // Links add up within a test, and without arguments just the existing content of the folder
  // remains. `press` is unaffected because it uses an absolute path.
  const only = async (...programs: string[]) => {
    for (const name of programs) await symlink(`/usr/bin/${name}`, join(folder, 'bin', name));
    vi.stubEnv('PATH', join(folder, 'bin'));
  };

  // The title and message look like options, and the texts hold characters with a meaning to some
  // program: markup, a backslash, an underscore, a comma and a colon.
  const message: MessageDialogOptions = {
    kind: 'warning',
    title: '--help <i>',
    message: '--version <b>\\n & "x"',
    buttons: ['Keep', 'Save_as', 'Drop, all: now'],
  };

  // In zenity, Escape prints no label, so the last button, 2, is reported; an extra button is
  // recognized by its printed label. xmessage exits with 100 plus the index, so 100 means button
  // 0.
  test.each([
    ['zenity', 'Return', 0],
    ['zenity', 'Escape', 2],
    ['zenity', 'Tab Return', 1],
    ['xmessage', 'Return', 0],
  ])('%s: %s presses button %i', async (program, keys, button) => {
    await only(program);
    // Both must run at once: showMessage settles only after the dialog closes, and xdotool waits
    // for the window to appear before it sends the keys.
    const [pressed] = await Promise.all([desktop.showMessage(message), press('help', ...keys.split(' '))]);
    expect(pressed).toBe(button);
  });

  test('zenity chooses a folder', async () => {
    await only('zenity');
    // A name with a leading dash and a space shows that the folder reaches zenity as one value.
    const startIn = join(folder, '-a b');
    await mkdir(startIn);
    const [chosen] = await Promise.all([
      desktop.chooseFiles({ title: 'Where', kind: 'folder', startIn }),
      press('Where', 'Return'),
    ]);
    expect(chosen).toEqual([startIn]);
  });

  // One button leads to a plain message, two to yes/no and three to yes/no/cancel. Exit codes
  // below the last index are the button itself; others mean the last one. With two buttons, code 1
  // gives 1; with three, code 1 gives 1 and code 2 gives 2.
  test.each<[number, Partial<MessageDialogOptions>, number, RegExp]>([
    [0, { buttons: ['OK'] }, 0, /^--sorry=<qt>--version &lt;b&gt;\\\\n &amp; "x"<\/qt>$/m],
    [1, { kind: 'question', buttons: ['Yes', 'No'] }, 1, /^--yesno=/m],
    [1, {}, 1, /^--warningyesnocancel=/m],
    [2, {}, 2, /^--cancel-label=Drop, all: now$/m],
  ])('kdialog: exit code %i with %o is button %i', async (code, options, button, argument) => {
    const said = join(folder, 'said');
    // This kdialog writes each argument on its own line, so the multiline patterns above can check
    // single arguments, and then exits with the code under test.
    await script(join(folder, 'bin', 'kdialog'), `printf '%s\\n' "$@" > '${said}'; exit ${code}`);
    await only();
    expect(await desktop.showMessage({ ...message, ...options })).toBe(button);
    expect(await readFile(said, 'utf8')).toMatch(argument);
  });

  test('throws without a program or a display', async () => {
    await only();
    await expect(desktop.showMessage(message)).rejects.toThrow('zenity, kdialog, xmessage');
    await expect(desktop.chooseFiles({ title: 'A', kind: 'file' })).rejects.toThrow('zenity, kdialog');
    await only('zenity');
    // An installed program that cannot reach its display is an error of its own. It neither counts
    // as a cancelled dialog nor leads to the next program.
    vi.stubEnv('DISPLAY', ':99999');
    await expect(desktop.chooseFiles({ title: 'A', kind: 'file' })).rejects.toThrow('could not show');
  });
});

describe('links', () => {
  beforeEach(async () => {
    for (const name of ['DISPLAY', 'WAYLAND_DISPLAY', 'XDG_CURRENT_DESKTOP', 'DESKTOP_SESSION']) {
      vi.stubEnv(name, undefined);
    }
    // Home, data and config all point into the temporary folder, so registering a scheme does not
    // touch the settings of whoever runs the tests.
    vi.stubEnv('HOME', folder);
    vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
    vi.stubEnv('XDG_CONFIG_HOME', join(folder, 'config'));
    await mkdir(join(folder, 'config'));
  });

  test("opens web addresses, and only those, in the user's browser", async () => {
    const browser = await script(join(folder, 'browser'), `printf %s "$1" > '${folder}/opened'`);
    vi.stubEnv('BROWSER', browser);
    // The address contains characters that a shell would interpret. It must reach the browser as
    // one unchanged argument.
    await desktop.openLink('https://example.org/?a=1&b="c"$(id)');
    expect(await contentOf(join(folder, 'opened'))).toBe('https://example.org/?a=1&b="c"$(id)');

    await expect(desktop.openLink('--help')).rejects.toThrow('web addresses');
    await expect(desktop.openPath(join(folder, 'none'))).rejects.toThrow('none');
    // The browser does not exist, so opening fails. The rejection is turned into a value so that
    // both its message and its full printed form, including nested errors, can be searched for the
    // address.
    vi.stubEnv('BROWSER', join(folder, 'none'));
    // The address may sign its reader in.
    const failure = await desktop.openLink('https://example.org/signed-in/secret').catch((error) => error);
    expect(failure.message).toMatch(/program|failed/);
    expect(inspect(failure)).not.toContain('secret');
  });

  // The first folder name has quotes, a dollar sign, backticks and a backslash, the second a
  // letter outside ASCII. The program's path must survive being written to the desktop entry and
  // read back by the opener.
  test.each([
    ['a desktop, whatever its path', 'a "b" $HOME `c` \\d', ['gio', 'open']],
    ['a plain window manager', 'Übung', ['xdg-open']],
  ])('starts the program for links of its scheme on %s', async (_, name, [opener = '', ...args]) => {
    vi.stubEnv('DISPLAY', ':1');
    const place = join(folder, name);
    await mkdir(place);
    // The script records its argument next to itself, under its own path, so the file also proves
    // that exactly this program was started.
    const program = await script(join(place, 'start'), `printf %s "$1" > "$0.heard"`);
    await desktop.registerUrlScheme('vezorivarive', program);
    await runProgram(opener, [...args, 'vezorivarive://auth-callback?a=b%20c#d']);
    expect(await contentOf(`${program}.heard`)).toBe('vezorivarive://auth-callback?a=b%20c#d');

    const files = ['data/applications/vezorivarive-links.desktop', 'config/mimeapps.list'];
    // Modification times are read in nanoseconds as bigints, so that even a quick rewrite shows.
    // Registering the same program again must leave both files untouched.
    const written = () =>
      Promise.all(files.map(async (file) => (await stat(join(folder, file), { bigint: true })).mtimeNs));
    const before = await written();
    await desktop.registerUrlScheme('vezorivarive', program);
    expect(await written()).toEqual(before);
    expect(await readFile(join(folder, files[0] ?? ''), 'utf8')).toContain('\nNoDisplay=true\n');
  });
});
