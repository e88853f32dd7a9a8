import type { ScheduledTask } from '#shared/rules/scheduled-tasks';

type Tasks = readonly ScheduledTask[];

/** What makes a task another one. Whoever has switched it on has seen this. */
const whatItDoes = ({
  name,
  commands,
  time,
  repeatType,
  cronExpression = '',
  intervalValue,
  intervalUnit,
}: ScheduledTask): string =>
  JSON.stringify([name, commands, time, repeatType, cronExpression, intervalValue, intervalUnit]);

/** Tasks come from other people's computers. */
const isTask = (value: unknown): value is ScheduledTask => {
  const { id, name, commands, repeatType } = Object(value) as Readonly<Record<string, unknown>>;
  return [id, name, commands, repeatType].every((field) => typeof field === 'string');
};

/**
 * Takes the named tasks over from a list of another member. Nothing that somebody else has written runs here by itself:
 * new and changed tasks come switched off. Whether an unchanged one runs is up to each computer.
 */
export function applyScheduledTasks(
  present: Tasks,
  incoming: readonly unknown[],
  names: ReadonlySet<string>,
): Tasks {
  const given = new Map(incoming.filter(isTask).map((task) => [task.id, task]));
  const take = (task: ScheduledTask, known?: ScheduledTask): ScheduledTask => {
    const { lastRun: _last, nextRun: _next, ...others } = task;
    const { lastRun, nextRun } = known ?? {};
    const isSame = known !== undefined && whatItDoes(known) === whatItDoes(task);
    return {
      ...others,
      enabled: isSame && known.enabled,
      ...(isSame && lastRun && { lastRun }),
      ...(isSame && nextRun && { nextRun }),
    };
  };
  const known = new Set(present.map(({ id }) => id));
  return [
    ...present.flatMap((task) => {
      if (!names.has(task.id)) return [task];
      const changed = given.get(task.id);
      return changed ? [take(changed, task)] : [];
    }),
    ...[...given.values()].filter(({ id }) => names.has(id) && !known.has(id)).map((task) => take(task)),
  ];
}
