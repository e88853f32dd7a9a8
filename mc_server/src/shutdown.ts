const tasks: (() => Promise<void>)[] = [];

/** Registers work that must be finished before the service ends. */
export function onShutdown(task: () => Promise<void>): void {
  tasks.push(task);
}

/** Ends all registered work in parallel. Failures are logged and do not delay the rest. */
export async function endAllWork(): Promise<void> {
  const ends = await Promise.allSettled(tasks.map((task) => task()));
  for (const end of ends) {
    if (end.status === 'rejected') console.error('[mc_server] A shutdown task failed:', end.reason);
  }
}
