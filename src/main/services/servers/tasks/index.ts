/* The scheduled tasks of servers, which run at a time, at a start or stop, or when the last player leaves. */
import { messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { changedTask, normalizeCommands, planTask, type ScheduledTask } from '#shared/rules/scheduled-tasks';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, listen, sendToWindow } from '../../../channels';
import { isServerListComplete, onServerListChange } from '../list';
import {
  onServerFileChange,
  onServerFilesWatched,
  SCHEDULED_TASKS_FILE,
  setOnServerEmptiedHandler,
  WindowSubscriptions,
} from '../live';
import { forgetServersExcept, onTasksChange, runTasksOn, taskListOf } from './scheduler';

export { runTasksOn } from './scheduler';

/** Changes and saves the tasks of a server, and notifies subscribers. */
export const changeScheduledTasks = (
  serverId: string,
  change: (tasks: readonly ScheduledTask[]) => readonly ScheduledTask[],
): Promise<void> => taskListOf(serverId).change(change);

const subscribers = new WindowSubscriptions();

function sendTasks(serverId: string): void {
  const { tasks } = taskListOf(serverId);
  for (const window of subscribers.windows(serverId)) {
    sendToWindow(window, 'SCHEDULER_TASKS_UPDATED', { serverId, tasks });
  }
}

/**
 * Never rejects, so callers may ignore the promise. After a failed read, the tasks in memory stay
 * as they were.
 */
const reload = (serverId: string): Promise<void> =>
  taskListOf(serverId)
    .reload()
    .catch((error) => console.error(`[Scheduler] The tasks of ${serverId} were not read:`, messageOf(error)));

/** The ending has at least one character, even if the random number is 0. */
const createTaskId = (): string =>
  `task-${Date.now()}-${Math.random().toString(36).slice(2, 11).padEnd(1, '0')}`;

/** Changes and saves one task, and plans its next run. */
const changeTask = (
  serverId: string,
  taskId: string,
  change: (task: ScheduledTask) => ScheduledTask,
): Promise<void> =>
  taskListOf(serverId).change((tasks) => {
    // Thrown inside the queued change, so an unknown id rejects before anything reaches the
    // memory. Without it, the map below would change nothing and still report success.
    if (!tasks.some(({ id }) => id === taskId)) throw new FailureError('taskNotFound', { taskId });
    return tasks.map((task) => (task.id === taskId ? planTask(change(task), Date.now()) : task));
  });

/**
 * Returns the same object if commands are absent, so an update of only the name does not add a
 * commands key. Otherwise the text gets a uniform spelling: "!say hi; !wait 1; /RESTART" is stored
 * as "/say hi; !wait 1; !RESTART".
 */
const withNormalizedCommands = <Part extends Partial<ScheduledTask>>(given: Part): Part =>
  given.commands === undefined ? given : { ...given, commands: normalizeCommands(given.commands) };

/** Logs a failure and throws it again for the window. */
async function logFailure<Value>(what: string, work: Promise<Value>): Promise<Value> {
  try {
    // The await keeps a rejection inside this try; a plain return would skip the catch and its
    // log.
    return await work;
  } catch (error) {
    console.error(`Failed to ${what}:`, messageOf(error));
    throw error;
  }
}

export function registerTaskHandlers(): void {
  handle(IPC_CHANNELS.GET_SCHEDULED_TASKS, async ({ window }, serverId) => {
    // A failed read is logged and then answered with an empty list, so this request is not
    // refused. The subscription below reports the failure to the window instead.
    const tasks = await logFailure('get scheduled tasks', taskListOf(serverId).read()).catch(() => []);
    sendToWindow(window, 'SCHEDULER_TASKS_UPDATED', { serverId, tasks });
    return tasks;
  });
  handle(IPC_CHANNELS.ADD_SCHEDULED_TASK, async (_event, { serverId, task }) => {
    // The id comes after the spread, so it replaces an id that the window may have sent.
    const added = planTask({ ...withNormalizedCommands(task), id: createTaskId() }, Date.now());
    await logFailure(
      'add scheduled task',
      taskListOf(serverId).change((tasks) => [...tasks, added]),
    );
    return added.id;
  });
  handle(IPC_CHANNELS.UPDATE_SCHEDULED_TASK, (_event, { serverId, taskId, updates }) => {
    const change = (task: ScheduledTask) => changedTask(task, withNormalizedCommands(updates));
    return logFailure('update scheduled task', changeTask(serverId, taskId, change));
  });
  handle(IPC_CHANNELS.DELETE_SCHEDULED_TASK, (_event, { serverId, taskId }) =>
    logFailure(
      'delete scheduled task',
      taskListOf(serverId).change((tasks) => tasks.filter(({ id }) => id !== taskId)),
    ),
  );
  handle(IPC_CHANNELS.TOGGLE_TASK_ENABLED, (_event, { serverId, taskId }) => {
    // Reads the flag inside the queued change, so two quick toggles turn true into false and back
    // into true, instead of both writing false.
    const change = (task: ScheduledTask) => ({ ...task, enabled: !task.enabled });
    return logFailure('toggle task enabled', changeTask(serverId, taskId, change));
  });

  listen('SUBSCRIBE_SCHEDULER', async ({ window }, { serverId }) => {
    if (!serverId) return;
    // Subscribed before the read, so a change that arrives while the file is being read also
    // reaches this window.
    subscribers.add(serverId, window);
    try {
      await taskListOf(serverId).read();
      // Needed although changes are sent anyway: a list that is already in memory, or a first read
      // without tasks, causes no change notice.
      sendTasks(serverId);
    } catch (error) {
      sendToWindow(window, 'SCHEDULER_TASKS_UPDATED', { serverId, tasks: [], failure: failureOf(error) });
    }
  });
  listen('UNSUBSCRIBE_SCHEDULER', ({ window }, { serverId }) => {
    if (serverId) subscribers.remove(serverId, window);
  });

  onTasksChange(sendTasks);
  onServerFilesWatched(reload);
  onServerFileChange(({ serverId, file }) => {
    if (file === SCHEDULED_TASKS_FILE) void reload(serverId);
  });
  onServerListChange((servers) => {
    // An incomplete list may lack servers that still exist; forgetting those would drop their
    // tasks from the clock.
    if (isServerListComplete()) forgetServersExcept(new Set(servers.map(({ id }) => id)));
  });
  setOnServerEmptiedHandler((serverId) => runTasksOn(serverId, 'on_empty'));
}
