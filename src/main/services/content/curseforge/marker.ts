/** The error prefix of the control service for modpack files that require a browser. */
const CF_REQUIRES_BROWSER_PREFIX = 'CF_REQUIRES_BROWSER_RESOLUTION:';

function messagesOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.cause === undefined ? error.message : `${error.message}\n${messagesOf(error.cause)}`;
}

export const isCfRequiresBrowserError = (error: unknown): boolean =>
  messagesOf(error).includes(CF_REQUIRES_BROWSER_PREFIX);

/** The file ids in such an error, or an empty list. */
export function parseCfRequiresBrowserFileIds(error: unknown): readonly number[] {
  const [, list = ''] = /fileIds=([\d,\s]+)/i.exec(messagesOf(error)) ?? [];
  const ids = list.split(/[,\s]+/).map(Number);
  return [...new Set(ids.filter((id) => Number.isSafeInteger(id) && id > 0))];
}
