import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { exists } from '#node/paths';
import { SCHEDULED_TASKS_FILES, type ScheduledTask } from '#shared/rules/scheduled-tasks';

/** Disables the scheduled tasks of a copied server, which would start the copy together with the original. */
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
