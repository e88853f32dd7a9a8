/*
 * Tests DesktopHelper through its public methods against helper programs with scripted answers. A
 * test passes its script to `play`, sends requests with `ask` or `keep`, and compares the results
 * with what `setup` logged about starts and received requests. `setup` and `helper` are shared
 * variables: each test must assign `helper`, because the cleanup closes it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DesktopHelper, type HelperLimits } from './desktop-helper';
import { type Exchange, Setup } from './testing/setup';

let setup: Setup;
let helper: DesktopHelper;

beforeEach(async () => {
  setup = await Setup.set();
  // Restarts, unexpected lines and refused repeats all print warnings, which these tests provoke
  // on purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(async () => {
  // Closing comes first, so that the process has ended before its setup is removed. After a test
  // that already closed the helper, this returns at once.
  await helper.close();
  await setup.remove();
  vi.restoreAllMocks();
});

async function play(limits: Partial<HelperLimits>, ...exchanges: readonly Exchange[]): Promise<void> {
  const program = await setup.helper(...exchanges);
  helper = new DesktopHelper(() => program, { pauseMs: 10, ...limits });
}

test('matches answers to requests, emits events and ignores invalid lines', async () => {
  await play(
    {},
    {
      slow: [{ pauseMs: 100 }, { ok: true, value: 'Größe 📁' }],
      quick: [
        'PowerShell says something',
        '[1]',
        '{"id":999,"ok":true}',
        { event: 'power', state: 'resume' },
        { ok: true, value: 2 },
      ],
      refused: [{ ok: false, error: 'The window is gone' }],
    },
  );
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard: unknown[] = [];
  // Registered first, so that the second listener gets the event only if the error is caught for
  // each listener separately.
  helper.listen('power', () => {
    throw new Error('one listener fails');
  });
  helper.listen('power', ({ state }) => heard.push(state));
  // Creating the object and adding listeners start no process; the first request does.
  expect(helper.runs).toBe(false);

  const order: string[] = [];
  const slow = helper.ask('slow', { text: 'Müller & "Söhne"\n%PATH%' }).finally(() => order.push('slow'));
  const quick = helper.ask('quick').finally(() => order.push('quick'));
  await expect(helper.ask('refused')).rejects.toThrow('The window is gone');
  expect(await Promise.all([slow, quick])).toEqual(['Größe 📁', 2]);
  // `slow` was sent first but is answered 100 ms later, so only the id can match the answers.
  expect(order).toEqual(['quick', 'slow']);
  expect(heard).toEqual(['resume']);
  expect(await setup.requests('slow')).toEqual([{ do: 'slow', text: 'Müller & "Söhne"\n%PATH%' }]);
  expect((await setup.log()).filter((entry) => entry.started)).toHaveLength(1);
});

test('reports why the helper has crashed, restarts it and repeats lasting requests', async () => {
  const choose = [{ dies: 'Out of memory' }];
  await play({}, { choose }, { choose, icon: [{ ok: false, error: 'The window is gone' }] }, {});
  await helper.keep('tray', 'tray', { menu: 1 });
  await helper.keep('icon', 'icon');
  await helper.keep('forgotten', 'forgotten');
  // Using the key again replaces the request but keeps its place in the map, so `tray` is still
  // repeated before `icon`.
  await helper.keep('tray', 'tray', { menu: 2 });
  helper.forget('forgotten');

  /** Crashes the helper and returns the requests to the next one. */
  const dieAndRestore = async (count: number) => {
    await expect(helper.ask('choose', {}, { waitsForUser: true })).rejects.toThrow('Out of memory');
    // The restart follows after a pause, so the log is read again until the repeated requests are
    // in it.
    return vi.waitFor(async () => {
      const log = await setup.log();
      const restored = log.slice(log.findLastIndex((entry) => entry.started) + 1);
      expect(restored).toHaveLength(count);
      return restored;
    });
  };
  expect(await dieAndRestore(2)).toEqual([{ do: 'tray', menu: 2 }, { do: 'icon' }]);
  await helper.ask('later'); // the refusal has arrived by then
  // The second helper refused `icon`, which removes it from the lasting requests. The third gets
  // only the tray.
  expect(await dieAndRestore(1)).toEqual([{ do: 'tray', menu: 2 }]);
});

test('replaces a helper that does not answer, but waits for the user', async () => {
  const never: Exchange = {
    tray: [{ ok: true }],
    hang: [{ pauseMs: 60_000 }],
    choose: [{ pauseMs: 500 }, { ok: true }],
  };
  await play({ answerMs: 200 }, never);
  await helper.keep('tray', 'tray');
  // The answer takes 500 ms, well over the limit of 200 ms, and must still arrive.
  await helper.ask('choose', {}, { waitsForUser: true });
  await expect(helper.ask('hang')).rejects.toMatchObject({ code: 'ETIMEDOUT' });
  // One request comes from `keep`, the other from the restart after the hanging helper was ended.
  await vi.waitFor(async () => expect(await setup.requests('tray')).toHaveLength(2));
});

test('throws when the program cannot be started, and does not retry by itself', async () => {
  const program = vi.fn(() => ({ command: '/nowhere/powershell.exe', args: [] }));
  helper = new DesktopHelper(program, { pauseMs: 10 });
  await expect(helper.keep('tray', 'tray')).rejects.toThrow('ENOENT');
  // Ten times the restart pause: a second start would have happened by now.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(program).toHaveBeenCalledTimes(1);
});

test('the helper exits when it is closed', async () => {
  await play({}, {});
  await helper.keep('tray', 'tray');
  await helper.close();
  expect(helper.runs).toBe(false);
  expect((await setup.log()).at(-1)).toEqual({ ended: true });
});
