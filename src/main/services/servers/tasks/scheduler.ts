import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { WallClock } from '#node/wall-clock';
import { dueTime, planTask, type ScheduledTask, type TaskEvent } from '#shared/rules/scheduled-tasks';
import { application } from '../../../application';
import { getServerRecord } from '../list';
import { takeSteps } from './steps';
import { TaskList } from './task-list';

/** More than a clock is put back by its own corrections. */
const PUT_BACK_MS = 60_000;

interface ServerTasks {
  readonly list: TaskList;
  /** Timed tasks of a server run one after another. */
  readonly queue: SerialQueue;
  /** Those that wait for their turn, or have it. */
  readonly underWay: Set<string>;
}

const servers = new Map<string, ServerTasks>();
let tellChange: (serverId: string) => void = () => {};
let lastLook = 0;

const clock = new WallClock((now) => {
  const wasPutBack = now < lastLook - PUT_BACK_MS;
  lastLook = now;
  let next = Number.POSITIVE_INFINITY;
  if (application.isQuiting) return next;
  for (const server of servers.values()) {
    if (wasPutBack) server.list.replan();
    for (const task of server.list.tasks) {
      if (server.underWay.has(task.id)) continue;
      const due = dueTime(task);
      if (due > now) next = Math.min(next, due);
      else if (due <= now) void run(server, task.id, due);
    }
  }
  return next;
});

function changed({ serverId }: TaskList): void {
  tellChange(serverId);
  setImmediate(clock.wake); // not while it looks
}

function tasksOf(serverId: string): ServerTasks {
  const known = servers.get(serverId);
  if (known) return known;
  const server = {
    list: new TaskList(serverId, changed),
    queue: new SerialQueue(),
    underWay: new Set<string>(),
  };
  servers.set(serverId, server);
  return server;
}

/** Hears whose tasks have changed. */
export function onTasksChange(listener: (serverId: string) => void): void {
  tellChange = listener;
}

export const taskListOf = (serverId: string): TaskList => tasksOf(serverId).list;

/** Nothing runs any more for servers that are no longer there. */
export function forgetServersExcept(serverIds: ReadonlySet<string>): void {
  for (const serverId of servers.keys()) if (!serverIds.has(serverId)) servers.delete(serverId);
}

async function run(server: ServerTasks, taskId: string, due: number): Promise<void> {
  const { list, queue, underWay } = server;
  underWay.add(taskId);
  try {
    await queue.run(() => execute(list, taskId, { due }));
  } catch (error) {
    console.error(`[Scheduler] Error in queued execution for ${list.serverId}:`, messageOf(error));
  } finally {
    underWay.delete(taskId);
    clock.wake();
  }
}

interface Occasion {
  /** When a timed task was to run. */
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
  const find = (): ScheduledTask | undefined =>
    servers.get(serverId)?.list.tasks.find(({ id }) => id === taskId);
  const task = find();
  if (!task?.enabled || !(await getServerRecord(serverId))) return;
  // Noted before: if the application ends meanwhile, the task does not run again.
  await list.note(taskId, (current) => ({
    ...current,
    enabled: current.enabled && current.repeatType !== 'once',
    lastRun: new Date(due).toISOString(),
  }));
  try {
    await takeSteps(serverId, task, { event, signal, goesOn: () => find() !== undefined });
  } finally {
    if (find()) {
      await list.note(taskId, (current) => planTask(current, Math.max(Date.now(), due)));
    }
  }
}

/** Runs the tasks of a server that belong to an event, one after another. Never fails. */
export async function runTasksOn(serverId: string, event: TaskEvent, signal?: AbortSignal): Promise<void> {
  try {
    const list = taskListOf(serverId);
    for (const { id, name, enabled, repeatType } of await list.read()) {
      if (!enabled || repeatType !== event || signal?.aborted) continue;
      console.log(`[Scheduler] Triggering lifecycle task "${name}" (${event}) for ${serverId}`);
      await execute(list, id, { event, signal });
    }
  } catch (error) {
    if (!signal?.aborted) console.error(`[Scheduler] Tasks of ${serverId} (${event}):`, messageOf(error));
  }
}
