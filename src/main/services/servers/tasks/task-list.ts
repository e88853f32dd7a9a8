import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { withFullDriveName } from '#node/failure';
import { JsonFile } from '#node/json-file';
import { SerialQueue } from '#node/serial-queue';
import { planTask, type ScheduledTask } from '#shared/rules/scheduled-tasks';
import { checkFolderTakesChanges, getServerRecord } from '../list';
import { migrateScheduledTasksPathIfNeeded, SCHEDULED_TASKS_FILE } from '../live';

type Tasks = readonly ScheduledTask[];

const parse = (read: unknown): Tasks | undefined =>
  Array.isArray(read) ? read.filter((task) => typeof task === 'object' && task !== null) : undefined;

/** The tasks of one server, in memory and in its folder. Changes run one after another. */
export class TaskList {
  tasks: Tasks = [];
  readonly #queue = new SerialQueue();
  /** The ids of tasks whose last run is not saved yet, for example because the drive was full or disconnected. */
  readonly #unsaved = new Set<string>();
  #isRead = false;

  constructor(
    readonly serverId: string,
    private readonly changed: (list: TaskList) => void,
  ) {}

  /** Returns the tasks, and reads them from the folder the first time. */
  async read(): Promise<Tasks> {
    if (!this.#isRead) await this.reload();
    return this.tasks;
  }

  /** Reads the file again, and notifies the listener only after a change. */
  reload(): Promise<void> {
    return this.#queue.run(async () => {
      const storedTasks = this.#withUnsavedRuns((await this.#readFile()) ?? (await this.#writeBack()));
      this.#isRead = true;
      if (JSON.stringify(storedTasks) === JSON.stringify(this.tasks)) return;
      this.#take(storedTasks.map((task) => planTask(task, Date.now())));
    });
  }

  /** Plans all runs again after the system clock was set back. */
  replan(): void {
    this.#take(this.tasks.map((task) => planTask(task, Date.now())));
  }

  /** Saves the result of `change`. If saving fails, the tasks stay unchanged. */
  change(change: (tasks: Tasks) => Tasks): Promise<void> {
    return this.#queue.run(async () => this.#take(await this.#store(change)));
  }

  /** Records a run of a task, in memory even if it cannot be saved. */
  note(taskId: string, change: (task: ScheduledTask) => ScheduledTask): Promise<void> {
    const changeAll = (tasks: Tasks) => tasks.map((task) => (task.id === taskId ? change(task) : task));
    return this.#queue.run(async () => {
      const changed = await this.#store(changeAll).catch((error) => {
        console.error(`Failed to save scheduled tasks for ${this.serverId}:`, messageOf(error));
        this.#unsaved.add(taskId);
        return changeAll(this.tasks);
      });
      this.#take(changed);
    });
  }

  #take(tasks: Tasks): void {
    this.tasks = tasks;
    this.changed(this);
  }

  /** Otherwise a task that runs once would run again. */
  #withUnsavedRuns(tasks: Tasks): Tasks {
    return tasks.map((task) => {
      const ran = this.#unsaved.has(task.id) && this.tasks.find(({ id }) => id === task.id);
      return ran ? { ...task, enabled: task.enabled && ran.enabled, lastRun: ran.lastRun } : task;
    });
  }

  async #folder(): Promise<string> {
    const server = await getServerRecord(this.serverId);
    if (!server?.serverPath) throw new Error(`Server path not found for serverId: ${this.serverId}`);
    await checkFolderTakesChanges(server);
    return server.serverPath;
  }

  /** Undefined if the file is damaged. */
  async #readFile(): Promise<Tasks | undefined> {
    const folder = await this.#folder();
    await migrateScheduledTasksPathIfNeeded(folder);
    const text = await readFile(join(folder, SCHEDULED_TASKS_FILE), 'utf8').catch((error) => {
      if (codeOf(error) === 'ENOENT') return '[]';
      throw error;
    });
    try {
      const tasks = parse(JSON.parse(text));
      if (tasks) return tasks;
    } catch {}
    console.error(`[Scheduler] The tasks of ${this.serverId} cannot be read: ${SCHEDULED_TASKS_FILE}`);
    return undefined;
  }

  /** Replaces a damaged file by the tasks in memory. Without any, the file stays for the user to repair. */
  async #writeBack(): Promise<Tasks> {
    return this.tasks.length > 0 ? this.#store((tasks) => tasks) : [];
  }

  async #store(change: (tasks: Tasks) => Tasks): Promise<Tasks> {
    const folder = await this.#folder();
    await migrateScheduledTasksPathIfNeeded(folder);
    const file = new JsonFile<Tasks>(join(folder, SCHEDULED_TASKS_FILE), {
      parse,
      initial: () => this.tasks, // damaged or lost since it was read
      space: 2,
    });
    const stored = await file
      .update((tasks) => change(this.#withUnsavedRuns(tasks)))
      .catch(withFullDriveName(folder));
    this.#unsaved.clear();
    return stored;
  }
}
