import type { ScheduledTask } from '../../../rules/scheduled-tasks';
import type { Failure } from '../../../texts/failures';
import type { Request } from '../request';

interface OneTask {
  readonly serverId: string;
  readonly taskId: string;
}

export interface TaskRequests {
  GET_SCHEDULED_TASKS: Request<[serverId: string], readonly ScheduledTask[]>;
  /** Returns the id of the new task. */
  ADD_SCHEDULED_TASK: Request<
    [{ readonly serverId: string; readonly task: Omit<ScheduledTask, 'id'> }],
    string
  >;
  UPDATE_SCHEDULED_TASK: Request<[OneTask & { readonly updates: Partial<ScheduledTask> }], void>;
  DELETE_SCHEDULED_TASK: Request<[OneTask], void>;
  TOGGLE_TASK_ENABLED: Request<[OneTask], void>;
}

/** An event whose channel has no key in `IPC_CHANNELS`. */
export interface TaskPlainEvents {
  /** All tasks of a server, sent after each change and to each new subscriber. */
  SCHEDULER_TASKS_UPDATED: [
    update: {
      readonly serverId: string;
      readonly tasks: readonly ScheduledTask[];
      /** Why the tasks are unknown. */
      readonly failure?: Failure;
    },
  ];
}

/** Messages whose channels have no keys in `IPC_CHANNELS`. */
export interface TaskPlainMessages {
  SUBSCRIBE_SCHEDULER: [server: { readonly serverId: string }];
  UNSUBSCRIBE_SCHEDULER: [server: { readonly serverId: string }];
}
