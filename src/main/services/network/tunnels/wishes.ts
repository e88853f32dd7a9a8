/** How often something was wanted of each tunnel. */
const wishes = new Map<string, number>();

/**
 * Notes that somebody wants something of a tunnel. The returned function tells whether that is still the last wish:
 * what was wanted before, and waits or is tried again, is void.
 */
export function wishFor(tunnelId: string): () => boolean {
  const number = (wishes.get(tunnelId) ?? 0) + 1;
  wishes.set(tunnelId, number);
  return () => wishes.get(tunnelId) === number;
}
