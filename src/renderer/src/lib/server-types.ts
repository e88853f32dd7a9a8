import { serverKindOf } from '#shared/rules/server-kinds';

/** How a server's type is called. A type that is not known here keeps its own name. */
export const formatServerTypeLabel = (serverType = ''): string =>
  serverKindOf(serverType)?.label ?? serverType;
