import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { exists } from '#node/places';
import { SCHEDULED_TASKS_FILES, type ScheduledTask } from '#shared/rules/scheduled-tasks';

/** Switches the tasks of a copied server off. They would start the copy beside its original. */
export async function switchTasksOff(serverPath: string): Promise<void> {
  for (const name of SCHEDULED_TASKS_FILES) {
    const path = join(serverPath, name);
    if (!(await exists(path))) continue;
    const file = new JsonFile<readonly Partial<ScheduledTask>[]>(path, {
      parse: (read) => (Array.isArray(read) ? read : undefined),
      initial: () => [],
      space: 2,
    });
    await file.update((tasks) => tasks.map((task) => ({ ...task, enabled: false })));
  }
}
