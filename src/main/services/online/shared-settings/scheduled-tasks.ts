import type { ScheduledTask } from '#shared/rules/scheduled-tasks';

type Tasks = readonly ScheduledTask[];

/** The fields that a user has checked before switching the task on. */
const definitionOf = ({
  name,
  commands,
  time,
  repeatType,
  cronExpression = '',
  intervalValue,
  intervalUnit,
}: ScheduledTask): string =>
  JSON.stringify([name, commands, time, repeatType, cronExpression, intervalValue, intervalUnit]);

/** Other members' computers send the tasks, so their format is not certain. */
const isTask = (value: unknown): value is ScheduledTask => {
  const { id, name, commands, repeatType } = Object(value) as Readonly<Record<string, unknown>>;
  return [id, name, commands, repeatType].every((field) => typeof field === 'string');
};

/**
 * Copies the tasks with these ids from another member's list. New and changed tasks are switched off, so that no other
 * member's commands run here without the user's consent. An unchanged task stays on or off as on this computer.
 */
export function applyScheduledTasks(
  present: Tasks,
  incoming: readonly unknown[],
  ids: ReadonlySet<string>,
): Tasks {
  const given = new Map(incoming.filter(isTask).map((task) => [task.id, task]));
  const withLocalState = (task: ScheduledTask, localTask?: ScheduledTask): ScheduledTask => {
    const { lastRun: _last, nextRun: _next, ...others } = task;
    const { lastRun, nextRun } = localTask ?? {};
    const isSame = localTask !== undefined && definitionOf(localTask) === definitionOf(task);
    return {
      ...others,
      enabled: isSame && localTask.enabled,
      ...(isSame && lastRun && { lastRun }),
      ...(isSame && nextRun && { nextRun }),
    };
  };
  const presentIds = new Set(present.map(({ id }) => id));
  return [
    ...present.flatMap((task) => {
      if (!ids.has(task.id)) return [task];
      const changed = given.get(task.id);
      return changed ? [withLocalState(changed, task)] : [];
    }),
    ...[...given.values()]
      .filter(({ id }) => ids.has(id) && !presentIds.has(id))
      .map((task) => withLocalState(task)),
  ];
}
