import { create } from 'zustand';
import type { PropertyValue } from '#shared/rules/server-properties';
import { isSameData } from '../lib/same-data';

export type ServerProperties = Readonly<Record<string, PropertyValue>>;

interface ServerPropertiesState {
  /** The `server.properties` of each server as last read by the host, by server id. */
  readonly byServer: ReadonlyMap<string, ServerProperties>;
  readonly setProperties: (serverId: string, properties: ServerProperties) => void;
  /** Removes one server, or all of them. */
  readonly clear: (serverId?: string) => void;
}

export const useServerPropertiesStore = create<ServerPropertiesState>()((set) => ({
  byServer: new Map(),
  setProperties: (serverId, properties) =>
    set((state) =>
      isSameData(state.byServer.get(serverId), properties)
        ? state
        : { byServer: new Map(state.byServer).set(serverId, properties) },
    ),
  clear: (serverId) =>
    set(({ byServer }) => ({
      byServer: new Map(serverId === undefined ? [] : [...byServer].filter(([id]) => id !== serverId)),
    })),
}));
