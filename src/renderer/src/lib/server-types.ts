import { serverKindOf } from '#shared/rules/server-kinds';

/** The display name of a server type. Unknown types are shown as they are. */
export const formatServerTypeLabel = (serverType = ''): string =>
  serverKindOf(serverType)?.label ?? serverType;
