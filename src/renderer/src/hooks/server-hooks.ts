import type { StoreApi, UseBoundStore } from 'zustand';
import type { PropertyValue } from '#shared/rules/server-properties';
import type { ServerRecord } from '#shared/types/server-record';
import { useServerListStore } from '../stores/useServerListStore';
import { type ServerProperties, useServerPropertiesStore } from '../stores/useServerPropertiesStore';
import { type ServerStatusEntry, useServerStatusStore } from '../stores/useServerStatusStore';
import { useUIStateStore } from '../stores/useUIStateStore';

/*
 * The data of one server. Without an id the hooks use the selected server; null means no server. The
 * component renders again when the selected value changes, so a selector should pick a member and create no
 * new object.
 */

function useDataOfServer<State, Data, Value>(
  useStore: UseBoundStore<StoreApi<State>>,
  find: (state: State, serverId: string) => Data | undefined,
  serverId: string | null | undefined,
  selector: ((data: Data) => Value) | undefined,
): Value | undefined {
  const id = useUIStateStore((state) => (serverId === undefined ? state.selectedServerId : serverId));
  return useStore((state) => {
    const data = id ? find(state, id) : undefined;
    if (data === undefined) return undefined;
    // Without a selector, the data itself is the value.
    return selector ? selector(data) : (data as unknown as Value);
  });
}

export const useServerInfo = <Value = ServerRecord>(
  serverId?: string | null,
  selector?: (server: ServerRecord) => Value,
): Value | undefined =>
  useDataOfServer(
    useServerListStore,
    ({ servers }, id) => servers.find((server) => server.id === id),
    serverId,
    selector,
  );

/** Undefined until the host has sent a status. Until then, the server counts as offline. */
export const useLiveStatus = <Value = ServerStatusEntry>(
  serverId?: string | null,
  selector?: (entry: ServerStatusEntry) => Value,
): Value | undefined =>
  useDataOfServer(useServerStatusStore, ({ statuses }, id) => statuses.get(id), serverId, selector);

/** The port on which the running game listens. The settings may name another port for the next start. */
export const portNow = ({ ports }: Pick<ServerStatusEntry, 'ports'>): number | undefined =>
  ports?.java ?? ports?.bedrock;

/** The version that the server runs, or will run at its next start. */
export const useVersionNow = ({ id, version }: Pick<ServerRecord, 'id' | 'version'>): string | undefined =>
  useLiveStatus(id, (live) => live.version) ?? version;

export const useServerProperties = <Value = ServerProperties>(
  serverId?: string | null,
  selector?: (properties: ServerProperties) => Value,
): Value | undefined =>
  useDataOfServer(useServerPropertiesStore, ({ byServer }, id) => byServer.get(id), serverId, selector);

/** One value of `server.properties`. The transform also runs for a missing value. */
export function useServerProperty<Value = PropertyValue | undefined>(
  key: string,
  serverId?: string | null,
  transform?: (value: PropertyValue | undefined) => Value,
): Value {
  const value = useServerProperties(serverId, (properties) => properties[key]);
  return transform ? transform(value) : (value as Value);
}
