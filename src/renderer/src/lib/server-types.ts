import type { ServerType } from '#shared/types/server-record';

const SERVER_TYPE_LABELS: Readonly<Record<ServerType, string>> = {
  vanilla: 'Vanilla',
  paper: 'Paper',
  fabric: 'Fabric',
  forge: 'Forge',
  neoforge: 'NeoForge',
  quilt: 'Quilt',
  bedrock: 'Bedrock',
};

/** How a server's type is called. A type that is not known here keeps its own name. */
export const formatServerTypeLabel = (serverType: string | undefined = ''): string =>
  (SERVER_TYPE_LABELS as Readonly<Record<string, string | undefined>>)[serverType] ?? serverType;
