import { create } from 'zustand';

const useReturns = create<ReadonlyMap<string, number>>()(() => new Map());

export const noteFolderReturn = ({ serverId }: { readonly serverId: string }): void =>
  useReturns.setState((before) => new Map(before).set(serverId, (before.get(serverId) ?? 0) + 1), true);

/**
 * How often the missing folder of a server has come back, for example because its drive was connected. An effect that
 * reads from the folder depends on this number, to read again.
 */
export const useFolderReturns = (serverId: string): number =>
  useReturns((returns) => returns.get(serverId) ?? 0);
