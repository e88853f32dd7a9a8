interface Named {
  readonly uuid?: string | null;
  readonly name?: string | null;
}

interface MinecraftId {
  readonly uuid: string;
  readonly name?: string;
}

/** Some services write UUIDs with dashes, others without. */
const bare = (uuid: string): string => uuid.replaceAll('-', '').trim().toLowerCase();

/** Each account once, in the first spelling of its id and with the first known name. */
export function distinctMinecraftIds(accounts: readonly Named[]): readonly MinecraftId[] {
  const ids = new Map<string, MinecraftId>();
  for (const { uuid, name } of accounts) {
    const key = bare(uuid ?? '');
    if (!uuid || !key) continue;
    const before = ids.get(key);
    ids.set(key, { uuid: before?.uuid ?? uuid, name: before?.name || name || undefined });
  }
  return [...ids.values()];
}
