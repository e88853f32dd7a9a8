/*
 * Shows either the live list of a server's scheduled tasks or the form for one task. Updates
 * arrive as host events, pass the server filter and reach TaskList through useLiveList.
 */
import { useState } from 'react';
import type { ScheduledTask } from '#shared/rules/scheduled-tasks';
import { useLiveList } from '../../../../hooks/useLiveList';
import type { TabProps } from '../../../../lib/dashboard-tabs';
import { host } from '../../../../lib/host';
import { TaskCreationForm } from './TaskCreationForm';
import { TaskList } from './TaskList';

const TASKS: Parameters<typeof useLiveList<ScheduledTask>>[1] = {
  subscribe: (serverId, take, refuse) =>
    host().ipc.on('SCHEDULER_TASKS_UPDATED', ({ failure, ...update }) => {
      if (update.serverId !== serverId) return;
      if (failure) refuse({ failure });
      else take(update.tasks);
    }),
  begin: async (serverId) => {
    host().ipc.send('SUBSCRIBE_SCHEDULER', { serverId });
    // The send brings no answer to wait for, so success is reported at once; a failure arrives
    // later through the update event.
    return { success: true };
  },
  end: (serverId) => host().ipc.send('UNSUBSCRIBE_SCHEDULER', { serverId }),
};

/** The Tasks tab: scheduled tasks of the server. */
export function SchedulerManagement({ server }: TabProps) {
  const tasks = useLiveList(server.id, TASKS);
  // Undefined shows the list, an empty object opens the form for a new task, and an object with a
  // task edits that one.
  const [form, setForm] = useState<{ readonly task?: ScheduledTask }>();
  return form ? (
    <TaskCreationForm serverId={server.id} task={form.task} onClose={() => setForm(undefined)} />
  ) : (
    <TaskList serverId={server.id} tasks={tasks} onEdit={(task) => setForm({ task })} />
  );
}
