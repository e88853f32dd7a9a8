import { abortable, abortableSleep, isAbort, throwIfAborted, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import {
  isStepAllowed,
  type ScheduledTask,
  type TaskEvent,
  type TaskStep,
  taskSteps,
} from '#shared/rules/scheduled-tasks';
import type { StartResult } from '#shared/types/contract/servers/running';
import { getCachedServerStatus, sendCommand } from '../live';
import { restartScheduled, startScheduled, stopExistingServer } from '../running';

const DAY_MS = 86_400_000;
/** A start may wait for an answer of the user, which must not block the following tasks forever. */
const START_MS = 30 * 60_000;

/** Waits in parts, because a timer is limited to 24 days. */
async function pause(seconds: number, signal?: AbortSignal): Promise<void> {
  for (let left = seconds * 1000; left > 0; left -= DAY_MS) {
    await abortableSleep(Math.min(left, DAY_MS), signal);
  }
}

const isOnline = (serverId: string): boolean => getCachedServerStatus(serverId)?.status === 'online';

async function start(started: Promise<StartResult>): Promise<void> {
  const result = await abortable(started, timeLimit(START_MS));
  if (!result.success) throw new Error(result.error);
}

async function runStep(serverId: string, step: TaskStep, signal?: AbortSignal): Promise<void> {
  if (step.kind === 'wait') return pause(step.seconds, signal);
  if (step.kind === 'command') {
    if (!(await sendCommand(serverId, step.command))) throw new Error('the server is not running');
    return;
  }
  if (step.kind === 'start') return isOnline(serverId) ? undefined : start(startScheduled(serverId));
  if (!isOnline(serverId)) return;
  if (step.kind === 'restart') return start(restartScheduled(serverId));
  // Skips the "on stop" tasks, which warn players: the task itself can contain a warning.
  const stopped = await stopExistingServer(serverId, { waitForFullState: true, withoutTasks: true });
  if (!stopped.success) throw new Error(stopped.error);
}

interface StepsOptions {
  /** The event that triggered the task; undefined for a timed task. */
  readonly event?: TaskEvent;
  readonly signal?: AbortSignal;
  /** Checked before each step; false after the task was deleted. */
  readonly goesOn: () => boolean;
}

/** Runs the steps of a task one after another, and continues after a failed step. */
export async function runTaskSteps(
  serverId: string,
  { name, commands }: ScheduledTask,
  { event, signal, goesOn }: StepsOptions,
): Promise<void> {
  for (const step of taskSteps(commands)) {
    throwIfAborted(signal);
    if (!goesOn()) return;
    if (!isStepAllowed(step, event)) {
      console.warn(
        `[Scheduler] "${name}" (${event}) must not ${step.kind} the server, so the step is skipped`,
      );
      continue;
    }
    try {
      await runStep(serverId, step, signal);
    } catch (error) {
      if (signal?.aborted && isAbort(error)) throw error;
      console.error(`Failed to execute a step (${step.kind}) of task ${name}:`, messageOf(error));
    }
  }
}
