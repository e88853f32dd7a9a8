/*
 * Drives the application's page in a browser window and checks what passes between page, host and
 * web. Tests run scripts in the page with setup.evaluate and imitate the user with setup.command.
 * What the page says through its bridge arrives as lines in setup.log, as do opened links, while
 * messages from setup.window.post end up in bridge.heard. All tests except the one about menus and
 * shortcuts share one window, so both lists keep earlier entries until a test empties them.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { services } from '#node/services';
import { startStandIns } from '../../../../sandbox/services-file';
import { StandIn } from '../../../../sandbox/stand-in';
import { writeClipboard } from './index';
import { ORIGIN } from './page-server';
import { preambleSource } from './preamble';
import { openTestWindow, until } from './testing/setup';

/**
 * The title has to give way to the window's title, and the inline script must not run, because the
 * policy allows only scripts from the page's own files. The tests reach the elements by their ids,
 * which browsers offer as global variables.
 */
const PAGE = `<!doctype html><title>Loading...</title>
  <input type="file" id="picker" multiple><div id="zone" style="height: 100px">Drop here</div>
  <a id="link" href="https://example.com/link">away</a>
  <a id="blank" href="https://example.com/blank" target="_blank">new</a>
  <form id="form" action="https://example.com/form"></form>
  <script>window.inline = true</script><script src="/app.js"></script>`;

/**
 * The policy also forbids eval, which then throws. Without the catch, the script would end there
 * and 'hello 1' would not be logged.
 */
const APP = `window.ran = 'yes';
  try { (0, eval)('window.evil = true') } catch {}
  bridge.say('hello', 1)`;

const SMALL_PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
/** The real size follows a fill byte and a smaller size in a comment. */
const LARGE_JPEG = 'ffd8fffe000dffc0000b0800200020010111ffffc0000b0859d859d801011100ffd9';
const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
/**
 * Browsers ignore bytes after the end of a PNG, so the added zeros change the length but not the
 * picture. 'long.png' and 'endless.png' differ only in the number of zeros, so length alone
 * explains why just the first is shown.
 */
const PICTURES: Readonly<Record<string, Buffer>> = {
  'small.png': Buffer.from(SMALL_PNG, 'base64'),
  // Larger than one piece of a stream.
  'long.png': Buffer.concat([Buffer.from(SMALL_PNG, 'base64'), Buffer.alloc(3_000_000)]),
  'endless.png': Buffer.concat([Buffer.from(SMALL_PNG, 'base64'), Buffer.alloc(35_000_000)]),
  'large.jpg': Buffer.from(LARGE_JPEG, 'hex'),
  'drawing.svg': Buffer.from(DRAWING),
};

let setup: Awaited<ReturnType<typeof openTestWindow>>;
const pictures = new StandIn(
  'pictures',
  {
    'GET /moved/:name': (_request, { name }) => ({ status: 302, headers: { location: `/${name}` } }),
    'GET /:name': (_request, { name = '' }) => ({
      status: name.startsWith('missing') ? 404 : 200,
      headers: { 'content-type': name.endsWith('svg') ? 'image/svg+xml' : 'image/png' },
      body: PICTURES[name.replace('missing-', '')],
    }),
  },
  (url) => ({ webApi: url }),
);
beforeAll(() => startStandIns(pictures));
beforeAll(async () => {
  setup = await openTestWindow({ 'index.html': PAGE, 'app.js': APP, 'own.svg': DRAWING });
});
afterAll(() => setup.end());

/** The position of an element. */
async function placeOf(id: string): Promise<{ x: number; y: number }> {
  const { x, y } = await setup.evaluate<{ x: number; y: number }>(`${id}.getBoundingClientRect().toJSON()`);
  // Three pixels inside the corner, so that the pointer meets the element and not its edge.
  return { x: x + 3, y: y + 3 };
}

async function drag(what: object, event: object): Promise<void> {
  const data = { items: [], dragOperationsMask: 1, ...what };
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await setup.command('Input.dispatchDragEvent', { type, data, ...event });
  }
}

test('runs the page under its own address with the bridge, and hides the connection to the host', async () => {
  expect(setup.log.slice(0, 2)).toEqual(['hello 1', '(loaded)']);
  // The binding to the host is a global named after the page's secret, which begins with 'host'.
  // The filters would find it in the window and also in a new frame, where the bridge must be
  // absent too.
  expect(
    await setup.evaluate(`({
      origin, secure: isSecureContext, ran, foreign: window.inline ?? window.evil ?? 'none', title: document.title, on: bridge.on,
      globals: Object.getOwnPropertyNames(window).filter((name) => /host/i.test(name)),
      frame: (() => { const frame = document.body.appendChild(document.createElement('iframe'));
        return Object.getOwnPropertyNames(frame.contentWindow).filter((name) => /host|bridge/.test(name)) })(),
    })`),
  ).toEqual({
    origin: ORIGIN,
    secure: true,
    ran: 'yes',
    foreign: 'none',
    title: 'VezorIvarive v1',
    on: [process.platform, process.arch],
    globals: [],
    frame: [],
  });
});

test('delivers messages in order, even after the page has cleared the console', async () => {
  // The page handed over its receiver by logging it, and clearing the console releases logged
  // objects. Messages still arrive only because Page holds the receiver in a separate group.
  await setup.evaluate('console.clear()');
  for (const args of [[1], ['"é\u2028\0'], [{ deep: [null] }]]) {
    setup.window.post({ kind: 'event', channel: 'news', args });
  }
  const heard = await until(
    async () =>
      (await setup.evaluate<unknown[]>('bridge.heard')).length === 3 &&
      setup.evaluate('bridge.heard.map((message) => message.args[0])'),
  );
  expect(heard).toEqual([1, '"é\u2028\0', { deep: [null] }]);
});

test('survives a message that is too long for the browser', async () => {
  const post = (length: number) =>
    setup.window.post({ kind: 'event', channel: 'news', args: ['x'.repeat(length)] });
  await setup.evaluate('bridge.heard.length = 0');
  // The limit is 40,000,000 characters, so the event with 120e6 is dropped. Two events with 39e6
  // do not fit into one batch, so each further one first sends off the one before. The short one
  // fits beside the last, and since order is kept, its arrival shows that the others have arrived.
  for (const length of [39e6, 120e6, 39e6, 39e6, 1]) post(length);
  const lengths = 'bridge.heard.map((message) => message.args[0].length)';
  const heard = await until(async () => {
    const found = await setup.evaluate<readonly number[]>(lengths);
    return found.at(-1) === 1 && found;
  });
  expect(heard).toEqual([39e6, 39e6, 39e6, 1]);
  const answer = { kind: 'answer', id: 1, value: 'x'.repeat(120e6) } as const;
  // An answer throws instead of being dropped, so that the request it belongs to can be refused.
  expect(() => setup.window.post(answer)).toThrow('too large for the window');
  await setup.evaluate('bridge.heard.length = 0');
}, 120_000);

test('shows pictures of moderate size from the web, but no SVG files', async () => {
  const load = (name: string) =>
    setup.evaluate<number>(`new Promise((resolve) => {
      const picture = new Image();
      picture.onload = () => resolve(picture.naturalWidth);
      picture.onerror = () => resolve(0);
      picture.src = new URL('${name}', '${pictures.url}');
    })`);
  const names = [
    'small.png',
    'moved/small.png',
    'missing-small.png',
    'long.png',
    'endless.png',
    'large.jpg',
    'drawing.svg',
  ];
  const widths = await Promise.all(
    [...names, 'missing-drawing.svg', 'moved/drawing.svg', `${ORIGIN}/own.svg`].map(load),
  );
  // The PNG is shown after a redirect and even with status 404, as long as the body is a picture.
  // An SVG from the web is refused directly, with status 404 and after a redirect, while the
  // page's own 'own.svg' is shown with its width of 9.
  expect(widths).toEqual([1, 1, 1, 1, 0, 0, 0, 0, 0, 9]);
});

test("prevents navigation and new windows, and opens links in the user's browser", async () => {
  const file = join(setup.home, 'dropped.html');
  await writeFile(file, 'dropped');
  const nowhere = { x: 300, y: 400 };
  const click = async (id: string, modifiers = 0) => {
    const event = { ...(await placeOf(id)), button: 'left', clickCount: 1, modifiers };
    for (const type of ['mousePressed', 'mouseReleased']) {
      await setup.command('Input.dispatchMouseEvent', { type, ...event });
    }
  };
  // This mark lives in the current document, so it would be undefined if an attempt replaced the
  // document.
  await setup.evaluate('window.stayed = true');
  setup.log.length = 0;
  // Page can stop a navigation at two points: it declines the unload dialog for anything but a
  // reload, and it aborts document requests outside ORIGIN. The address of app.js lies within
  // ORIGIN and would be answered, so there only the dialog helps.
  const attempts: (string | (() => Promise<unknown>))[] = [
    `location.href = 'https://example.com/script'`,
    `location.href = 'about:blank'`,
    `location.href = URL.createObjectURL(new Blob(['<p>'], { type: 'text/html' }))`,
    `location.href = 'file:///etc/hostname'`,
    `location.replace('http://vezorivarive.localhost/app.js')`,
    `history.back()`,
    `form.submit()`,
    `document.head.insertAdjacentHTML('beforeend', '<meta http-equiv="refresh" content="0; url=https://example.com/meta">')`,
    `link.click()`,
    () => click('link'),
    () => click('blank'),
    () => click('link', 2), // with the control key
    `window.open('https://example.com/open')`,
    `window.open('file:///etc/hostname')`,
    () => drag({ files: [file] }, nowhere),
    () => drag({ items: [{ mimeType: 'text/uri-list', data: 'https://example.com/dropped' }] }, nowhere),
  ];
  for (const attempt of attempts) {
    if (typeof attempt === 'string') await setup.evaluate(`void (${attempt})`);
    else await attempt();
    // Navigation can begin after the script has returned, so a check made at once could pass too
    // early.
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect([await setup.evaluate('window.stayed'), await setup.pages()], String(attempt)).toEqual([
      true,
      [`${ORIGIN}/`],
    ]);
  }
  // Only http and https addresses outside ORIGIN are handed on, so window.open with a file address
  // leaves no line. Neither do the location changes, the form or the drops.
  expect(setup.log).toEqual([
    '(link) https://example.com/link',
    '(link) https://example.com/blank',
    '(link) https://example.com/link',
    '(link) https://example.com/open',
  ]);
});

test('provides the paths of files that the user chooses or drops, but not of files that a script creates', async () => {
  const files = ['one.jar', 'zwei ü.jar'].map((name) => join(setup.home, name));
  for (const file of files) await writeFile(file, 'content');
  // The listeners read the paths without waiting, although Page fetches them asynchronously, so
  // the paths must be known before the listeners run. The zone gets a drop event only because
  // dragover is cancelled.
  await setup.evaluate(`{
    const note = (event) => bridge.say(event.type, ...Array.from((event.dataTransfer ?? event.target).files, bridge.path));
    picker.addEventListener('input', note);
    picker.addEventListener('change', note);
    zone.addEventListener('dragover', (event) => event.preventDefault());
    zone.addEventListener('drop', (event) => { note(event); bridge.say('at', event.clientX, event.shiftKey) });
  }`);
  setup.log.length = 0;
  const { root } = await setup.command<{ root: { nodeId: number } }>('DOM.getDocument');
  const picker = await setup.command<object>('DOM.querySelector', {
    nodeId: root.nodeId,
    selector: '#picker',
  });
  await setup.command('DOM.setFileInputFiles', { ...picker, files });
  await until(() => setup.log.length === 2);

  const picked = (type: string) => `${type} ${files.join(' ')}`;
  expect(setup.log).toEqual([picked('input'), picked('change')]);

  const zone = await placeOf('zone');
  // Modifier 8 is the shift key. The event that reaches the page must still carry the position and
  // keys of the real drop.
  await drag({ files }, { ...zone, modifiers: 8 });
  await until(() => setup.log.length === 4);
  expect(setup.log.slice(2)).toEqual([picked('drop'), `at ${zone.x} true`]);

  await setup.evaluate(`void (picker.value = '')`);
  await drag({ files }, await placeOf('picker'));
  await until(() => setup.log.length === 6);
  expect(setup.log.slice(4)).toEqual([picked('input'), picked('change')]);
  expect(await setup.evaluate(`bridge.path(new File(['x'], 'one.jar'))`)).toBe('');
});

test('allows clipboard and notifications, but not camera and microphone', async () => {
  await writeClipboard('Grüße');
  // Permissions outside the granted list are denied without asking the user. NotFoundError is
  // accepted too, for computers that have no camera or microphone.
  expect(
    await setup.evaluate(`(async () => ({
      clipboard: await navigator.clipboard.readText(),
      states: await Promise.all(['notifications', 'clipboard-write', 'camera', 'microphone'].map(
        async (name) => (await navigator.permissions.query({ name })).state)),
      media: await navigator.mediaDevices.getUserMedia({ audio: true, video: true }).catch((error) => error.name),
    }))()`),
  ).toEqual({
    clipboard: 'Grüße',
    states: ['granted', 'granted', 'denied', 'denied'],
    media: expect.stringMatching(/NotAllowedError|NotFoundError/),
  });
});

test("shows its own menu in single-line fields, and disables the browser's shortcuts", async () => {
  const setup = await openTestWindow({
    'index.html': '<!doctype html><html lang="es"><input value="hello"><textarea>',
  });
  onTestFinished(() => setup.end());
  const labels = `Array.from(document.querySelectorAll('[role=menuitem]'), (each) => each.textContent)`;
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      await setup.command('Input.dispatchKeyEvent', { type: 'rawKeyDown', key });
      await setup.command('Input.dispatchKeyEvent', { type: 'keyUp', key });
    }
  };
  await setup.evaluate(`document.querySelector('input').select()`);
  const ask = `document.querySelector('input').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))`;
  expect(await setup.evaluate(ask)).toBe(false);
  expect(await setup.evaluate(labels)).toEqual(['Cortar', 'Copiar', 'Pegar', 'Seleccionar todo']);
  // Down to Copy and back up to Cut, so Enter removes the selected text and closes the menu.
  await press('ArrowDown', 'ArrowUp', 'Enter');
  expect(await setup.evaluate(`[document.querySelector('input').value, ${labels}.length]`)).toEqual(['', 0]);
  // The field is empty now, and Enter chooses Paste without an arrow key.
  await setup.evaluate(ask);
  await press('Enter'); // pastes the text that was cut
  await until(() => setup.evaluate(`document.querySelector('input').value === 'hello'`));
  await setup.evaluate(ask);
  await press('Escape');
  expect(await setup.evaluate(`[document.activeElement.tagName, ${labels}.length]`)).toEqual(['INPUT', 0]);

  // True if the page leaves the key to the browser, because dispatchEvent returns false once a
  // listener cancels the event. Events made by a script do not trigger the browser's shortcuts, so
  // F5 cannot reload the page here.
  const isLeft = (key: string, ctrlKey = false, shiftKey = false) =>
    setup.evaluate(
      `document.body.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', ctrlKey: ${ctrlKey}, shiftKey: ${shiftKey}, bubbles: true, cancelable: true }))`,
    );
  const keys = [
    isLeft('F3'),
    isLeft('F5'),
    isLeft('F7'),
    isLeft('f', true),
    isLeft('r', true),
    isLeft('Delete', true, true),
    isLeft('Delete', true),
    isLeft('c', true),
  ];
  expect(await Promise.all(keys)).toEqual([false, false, false, false, false, false, true, true]);

  const onMac = { secret: 'mac', origin: ORIGIN, title: '', platform: 'darwin', arch: 'arm64' };
  const preamble = preambleSource({ ...onMac, developerTools: false, addresses: services() }, '');
  // The preamble runs a second time, now as on a Mac. The global function 'mac' takes the place of
  // the binding that Page adds under the name of its secret.
  await setup.evaluate(`mac = () => {}; ${preamble}`);
  const isLeftOnMac = (key: string) =>
    setup.evaluate(
      `document.body.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', metaKey: true, bubbles: true, cancelable: true }))`,
    );
  const macKeys = [isLeftOnMac('n'), isLeftOnMac('f'), isLeftOnMac('h'), isLeftOnMac('m')];
  // Command with H or M hides or minimises the window on a Mac, so these two stay with the system.
  expect(await Promise.all(macKeys)).toEqual([false, false, true, true]);
});
