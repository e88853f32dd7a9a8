import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { ScheduledTask } from '#shared/rules/scheduled-tasks';
import { setUpServers } from '../running/testing/setup';

vi.setConfig({ testTimeout: 120_000 });

let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers();
  // Imported only now, because a static import would load the module before the setup has run.
  (await import('.')).registerTaskHandlers();
});
afterAll(() => setup.leave());

const ask = (channel: string, ...args: readonly unknown[]) => setup.page.ask(channel, ...args);
const tasksOf = (serverId: string) => ask('get-scheduled-tasks', serverId) as Promise<ScheduledTask[]>;
/**
 * The given fields come last and replace the defaults. The result is the new id, or a text that
 * starts with "refused:" if the host rejects the task.
 */
const add = (serverId: string, task: Partial<ScheduledTask>) =>
  ask('add-scheduled-task', {
    serverId,
    task: { name: 'Task', enabled: true, repeatType: 'on_start', time: '00:00:00', ...task },
  }) as Promise<string>;
const file = (folder: string) => join(folder, 'vezorivarive', 'scheduled-tasks.json');
const stored = (folder: string) => JSON.parse(readFileSync(file(folder), 'utf8')) as ScheduledTask[];
/**
 * Keeps only what follows "[Server] ", so "[Server] hi" becomes "hi" and other lines vanish. Tests
 * compare whole entries: "more one" does not count as "one".
 */
const consoleOf = (id: string) =>
  setup.runtime.getLogCacheForServer(id).flatMap((line) => /\[Server\] (.*)/.exec(line)?.[1] ?? []);

/** The date and time in a number of seconds. */
function soon(seconds: number): Pick<ScheduledTask, 'time' | 'date'> {
  // Fractions of a second are cut off, so the time can be up to a second nearer than asked:
  // soon(2) at 10:00:00.900 gives 10:00:02, which is 1.1 seconds away.
  const at = new Date(Date.now() + seconds * 1000);
  const pad = (value: number) => String(value).padStart(2, '0');
  return {
    date: `${at.getFullYear()}-${pad(at.getMonth() + 1)}-${pad(at.getDate())}`,
    time: [at.getHours(), at.getMinutes(), at.getSeconds()].map(pad).join(':'),
  };
}

it('a task sends a message and restarts its server once, with the "on stop" and "on start" tasks', async () => {
  const folder = await setup.addServer('busy');
  await add('busy', { repeatType: 'on_start', commands: 'say started; !restart' });
  // The restart and stop steps are not allowed while the server stops, so only "ending" may have
  // an effect; otherwise the statuses below would show another round.
  await add('busy', { repeatType: 'on_stop', commands: 'say ending; !restart; /stop' });
  await setup.runtime.startExistingServer('busy');
  const heard: string[] = [];
  setup.runtime.addLogLineListener('busy', (line) => {
    const text = /\[Server\] (.*)/.exec(line)?.[1];
    if (text) heard.push(text);
  });
  const id = await add('busy', { repeatType: 'once', commands: '!say hi; !wait 1; /RESTART', ...soon(2) });
  await vi.waitFor(async () => {
    const task = (await tasksOf('busy')).find((each) => each.id === id);
    expect(task).toMatchObject({ enabled: false, lastRun: expect.any(String) });
  }, 60_000);
  // The task is saved as disabled before its first step, so the wait above can end before the
  // restart. The second "started" shows that the restart is complete.
  await vi.waitFor(() => expect(heard.filter((text) => text === 'started')).toHaveLength(2), 20_000);
  expect(heard).toEqual([
    'VezorIvarive Setup Complete',
    'started',
    'hi',
    'ending',
    'VezorIvarive Setup Complete',
    'started',
  ]);
  // A restart goes from "stopping" directly to "starting", without "offline" between them.
  expect(setup.page.statuses('busy')).toEqual(['starting', 'online', 'stopping', 'starting', 'online']);
  expect(stored(folder).find((task) => task.id === id)).toMatchObject({
    commands: '/say hi; !wait 1; !RESTART',
    enabled: false,
  });
});

it('"/stop" in a task does not count as a crash, and a forced stop does not wait for tasks', async () => {
  await setup.addServer('empty', { autoRestartOnCrash: true });
  await add('empty', { repeatType: 'on_empty', commands: '/stop' });
  // The wait of 600 seconds is longer than the test may take, so the second half passes only if
  // the forced stop cuts it short.
  await add('empty', { repeatType: 'on_stop', commands: 'say bye; !wait 600' });
  await setup.runtime.startExistingServer('empty');
  await setup.runtime.sendCommand('empty', 'join Mara');
  await vi.waitFor(() => expect(setup.runtime.getOnlinePlayersForServer('empty')).toEqual(['Mara']), 10_000);
  await setup.runtime.sendCommand('empty', 'leave Mara');
  await setup.page.until(() => setup.page.statuses('empty').at(-1) === 'offline');
  expect(setup.runtime.getCachedServerStatus('empty')?.lastEnd).toMatchObject({ how: 'stopped' });
  // A stop step skips the "on stop" tasks, unlike the normal stop below, which does say "bye".
  expect(consoleOf('empty')).not.toContain('bye');

  await setup.runtime.startExistingServer('empty');
  // Not awaited yet: this stop must still be busy with its tasks when the forced one arrives.
  const stopped = setup.runtime.stopExistingServer('empty');
  await vi.waitFor(() => expect(consoleOf('empty')).toContain('bye'), 10_000);
  void setup.runtime.stopExistingServer('empty', { force: true });
  expect(await stopped).toEqual({ success: true });
});

it('keeps a change made during a run, and stops a deleted task', async () => {
  const folder = await setup.addServer('changed');
  await setup.runtime.startExistingServer('changed');
  // With an interval of one day, the next run is far away, so each task runs once during the test.
  const every = { repeatType: 'interval', intervalValue: 1, intervalUnit: 'days' } as const;
  const commands = (text: string) => `say ${text}; !wait 3; say more ${text}`;
  const edited = await add('changed', { ...every, ...soon(1), commands: commands('one') });
  await vi.waitFor(() => expect(consoleOf('changed')).toContain('one'), 20_000);
  const updates = { name: 'Renamed', enabled: false };
  // Sent during the 3-second wait of the task. The run must plan the edited task when it ends, and
  // not put back the old name and flag.
  await ask('update-scheduled-task', { serverId: 'changed', taskId: edited, updates });
  await vi.waitFor(() => expect(stored(folder)[0]?.lastRun).toBeDefined(), 20_000);
  expect(stored(folder)).toMatchObject([{ id: edited, ...updates }]);

  const deleted = await add('changed', { ...every, ...soon(1), commands: commands('two') });
  // Timed tasks of a server share a queue, so "two" can appear only after the first task has
  // finished its wait.
  await vi.waitFor(() => expect(consoleOf('changed')).toContain('two'), 20_000);
  await ask('delete-scheduled-task', { serverId: 'changed', taskId: deleted });
  // Longer than the 3-second wait in the task, so "more two" would have appeared by now if the
  // deletion had not ended the run.
  await new Promise((resolve) => setTimeout(resolve, 3500));
  expect(consoleOf('changed')).not.toContain('more two');
  expect(stored(folder)).toHaveLength(1);
});

it('runs a task once, after a restore or although its drive was disconnected', async () => {
  const folder = await setup.addServer('once');
  const taskId = await add('once', { repeatType: 'once', commands: '!start', ...soon(2), date: '' });
  // The task is due while the folder is locked.
  const untilDue = () => new Promise((resolve) => setTimeout(resolve, 2500));
  // The lock lasts 2.5 seconds and the task is due within 2, so the run has to wait for the unlock
  // instead of being lost.
  await setup.list.withFolderLock(await setup.list.findServer('once'), untilDue, 'serverBeingRestored');
  await setup.page.until(() => setup.page.statuses('once').at(-1) === 'online');
  await setup.runtime.stopExistingServer('once', { waitForFullState: true });

  const updates = { ...soon(2), date: '', enabled: true };
  await ask('update-scheduled-task', { serverId: 'once', taskId, updates });
  renameSync(folder, `${folder}-away`);
  // The list was read before, so this answer comes from memory, where the run is recorded although
  // it could not be saved.
  await vi.waitFor(async () => expect(await tasksOf('once')).toMatchObject([{ enabled: false }]), 10_000);
  renameSync(`${folder}-away`, folder);
  expect(stored(folder)).toMatchObject([{ enabled: true }]);
  // Any later save also writes the missed run: the file says enabled, the memory says disabled,
  // and the two combined give disabled. Without this, the task could run again after the file is
  // read.
  await add('once', { name: 'Second', commands: 'say hi' });
  expect(stored(folder)).toMatchObject([{ enabled: false }, { name: 'Second' }]);
});

it('says that the tasks are unknown while the folder of a server is missing', async () => {
  const folder = await setup.addServer('away');
  renameSync(folder, `${folder}-away`);
  const { receiveFromPage } = await import('../../../channels');
  const args = [{ serverId: 'away' }];
  // Subscribing is a message without an answer, so the result is looked up among the events that
  // the window received.
  await receiveFromPage(setup.page.window, { kind: 'message', channel: 'SUBSCRIBE_SCHEDULER', args });
  const heard = () => setup.page.received<{ serverId: string }>('SCHEDULER_TASKS_UPDATED').at(-1);
  await vi.waitFor(() => expect(heard()).toMatchObject({ failure: { code: 'serverFolderMissing' } }));
});

it('loads external changes, and saves a damaged file under another name before writing', async () => {
  const folder = await setup.addServer('file');
  mkdirSync(join(folder, 'vezorivarive'));
  writeFileSync(file(folder), '[{"id": "cut of');
  await setup.runtime.startWatchers('file');
  // Without tasks in memory there is nothing to replace the damaged text with, so reading gives an
  // empty list and leaves the file alone.
  expect([await tasksOf('file'), readFileSync(file(folder), 'utf8')]).toEqual([[], '[{"id": "cut of']);
  const taskId = await add('file', { repeatType: 'daily', time: '03:00:00', commands: 'say hi' });
  const aside = readdirSync(join(folder, 'vezorivarive')).find((name) => name.includes('damaged'));
  expect(readFileSync(join(folder, 'vezorivarive', aside ?? ''), 'utf8')).toBe('[{"id": "cut of');

  setup.page.window.post({ kind: 'event', channel: 'mark', args: [] });
  // The program does not know the field "color"; it stands for additions by hand, which later
  // saves must keep.
  writeFileSync(file(folder), JSON.stringify([{ ...stored(folder)[0], name: 'By hand', color: 'red' }]));
  // The list is in memory already, so the new name can appear only after the file watcher has
  // caused a reload.
  await vi.waitFor(
    async () => expect(await tasksOf('file')).toMatchObject([{ name: 'By hand', id: taskId }]),
    10_000,
  );
  await ask('toggle-task-enabled', { serverId: 'file', taskId });
  expect(stored(folder)).toMatchObject([{ enabled: false, color: 'red' }]);

  const whole = readFileSync(file(folder), 'utf8');
  // Half of the text is not valid JSON. This time there are tasks in memory, and they replace the
  // damaged content, including "color", before "Second" is added.
  writeFileSync(file(folder), whole.slice(0, whole.length / 2));
  await add('file', { name: 'Second', commands: 'say hi' });
  expect(stored(folder)).toMatchObject([{ name: 'By hand', color: 'red' }, { name: 'Second' }]);
  expect(await ask('toggle-task-enabled', { serverId: 'file', taskId: 'x' })).toBe(
    'refused: Task x not found',
  );
  expect(await add('nobody', { commands: 'say hi' })).toBe(
    'refused: Server path not found for serverId: nobody',
  );
});
