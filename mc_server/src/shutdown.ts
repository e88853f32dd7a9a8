const tasks: (() => Promise<void>)[] = [];

/** Whoever must not be cut off when the service ends says here how to bring its work to an end. */
export function onShutdown(task: () => Promise<void>): void {
  tasks.push(task);
}

/** Ends all work, side by side. What fails is told and holds nobody up. */
export async function endAllWork(): Promise<void> {
  const ends = await Promise.allSettled(tasks.map((task) => task()));
  for (const end of ends) {
    if (end.status === 'rejected') console.error('[mc_server] Some work did not end in order:', end.reason);
  }
}
