/*
 * Runs the tasks of servers when their time comes or when an event such as a start or stop occurs.
 * One clock looks through the lists in memory, starts what is due and returns when to look next; a
 * changed list or a finished timed run wakes it again. Timed runs of a server wait in its queue
 * and event runs do not, but both use the same function, which saves the run, performs the steps
 * and plans the next time.
 */
import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { WallClock } from '#node/wall-clock';
import { dueTime, planTask, type ScheduledTask, type TaskEvent } from '#shared/rules/scheduled-tasks';
import { application } from '../../../application';
import { getServerRecord, isServerFolderLocked } from '../list';
import { runTaskSteps } from './steps';
import { TaskList } from './task-list';

/** Smaller changes of the system clock are automatic corrections. */
const CLOCK_SET_BACK_MS = 60_000;
const CHECK_MS = 250;

interface ServerTasks {
  readonly list: TaskList;
  /** Makes the timed tasks of a server run one after another. */
  readonly queue: SerialQueue;
  /** The ids of waiting and running tasks. */
  readonly underWay: Set<string>;
}

const servers = new Map<string, ServerTasks>();
let notifyChange: (serverId: string) => void = () => {};
let lastCheck = 0;

const clock = new WallClock((now) => {
  // With a last check at 100,000 ms, a clock at 39,000 counts as put back, because it is below
  // 40,000; one at 50,000 does not.
  const wasPutBack = now < lastCheck - CLOCK_SET_BACK_MS;
  lastCheck = now;
  let next = Number.POSITIVE_INFINITY;
  if (application.isQuiting) return next;
  for (const server of servers.values()) {
    if (wasPutBack) server.list.replan();
    for (const task of server.list.tasks) {
      if (server.underWay.has(task.id)) continue;
      const due = dueTime(task);
      // A due time of NaN fails both comparisons, so such a task neither runs nor sets the next
      // check.
      if (due > now) next = Math.min(next, due);
      else if (due <= now) void run(server, task.id, due);
    }
  }
  return next;
});

function onListChange({ serverId }: TaskList): void {
  notifyChange(serverId);
  setImmediate(clock.wake); // after the current check of the clock
}

function tasksOf(serverId: string): ServerTasks {
  const tasks = servers.get(serverId);
  if (tasks) return tasks;
  const server = {
    list: new TaskList(serverId, onListChange),
    queue: new SerialQueue(),
    underWay: new Set<string>(),
  };
  servers.set(serverId, server);
  return server;
}

export function onTasksChange(listener: (serverId: string) => void): void {
  notifyChange = listener;
}

export const taskListOf = (serverId: string): TaskList => tasksOf(serverId).list;

/** Stops the tasks of removed servers. */
export function forgetServersExcept(serverIds: ReadonlySet<string>): void {
  for (const serverId of servers.keys()) if (!serverIds.has(serverId)) servers.delete(serverId);
}

async function run(server: ServerTasks, taskId: string, due: number): Promise<void> {
  const { list, queue, underWay } = server;
  // Set before the first await, so the next check of the clock does not queue the same due task
  // again.
  underWay.add(taskId);
  try {
    await queue.run(async () => {
      // The server cannot start during a move or a restore.
      while (isServerFolderLocked(list.serverId)) await abortableSleep(CHECK_MS);
      await execute(list, taskId, { due });
    });
  } catch (error) {
    console.error(`[Scheduler] Error in queued execution for ${list.serverId}:`, messageOf(error));
  } finally {
    underWay.delete(taskId);
    // The clock skipped this task while its id was in the set, so its newly planned time counts
    // only from this check.
    clock.wake();
  }
}

interface Occasion {
  /** The planned time of a timed task. */
  readonly due?: number;
  readonly event?: TaskEvent;
  readonly signal?: AbortSignal;
}

async function execute(
  list: TaskList,
  taskId: string,
  { due = Date.now(), event, signal }: Occasion,
): Promise<void> {
  const { serverId } = list;
  // Looks in the map each time, so it sees edits, and gives undefined after the task or its server
  // was removed.
  const find = (): ScheduledTask | undefined =>
    servers.get(serverId)?.list.tasks.find(({ id }) => id === taskId);
  const task = find();
  if (!task?.enabled || !(await getServerRecord(serverId))) return;
  // Saved before the run, so that an interrupted task does not run again.
  await list.note(taskId, (current) => ({
    ...current,
    enabled: current.enabled && current.repeatType !== 'once',
    lastRun: new Date(due).toISOString(),
  }));
  try {
    await runTaskSteps(serverId, task, { event, signal, goesOn: () => find() !== undefined });
  } finally {
    if (find()) {
      // Plans the current task, not the one read before the run, which keeps edits made meanwhile.
      // If the clock was corrected from a due time of 12:00:00 to 11:59:58, planning still starts
      // at 12:00:00.
      await list.note(taskId, (current) => planTask(current, Math.max(Date.now(), due)));
    }
  }
}

/** Runs the tasks for an event one after another. Never throws. */
export async function runTasksOn(serverId: string, event: TaskEvent, signal?: AbortSignal): Promise<void> {
  try {
    const list = taskListOf(serverId);
    for (const { id, name, enabled, repeatType } of await list.read()) {
      if (!enabled || repeatType !== event || signal?.aborted) continue;
      console.log(`[Scheduler] Triggering lifecycle task "${name}" (${event}) for ${serverId}`);
      // Does not use the server's queue, which a timed task still holds while its restart triggers
      // the "on stop" and "on start" tasks.
      await execute(list, id, { event, signal });
    }
  } catch (error) {
    if (!signal?.aborted)
      console.error(`[Scheduler] The tasks of ${serverId} failed (${event}):`, messageOf(error));
  }
}
