/** What the game needs to run with an account. */
export interface MinecraftSession {
  /** The player's id, with dashes. */
  readonly uuid: string;
  readonly name: string;
  readonly accessToken: string;
  /** Milliseconds since the epoch. */
  readonly expiresAt: number;
}

/** The session that one launch of the game uses. */
export interface LaunchSession {
  readonly accountId: string;
  readonly username: string;
  readonly uuid: string;
  readonly accessToken: string;
  /** The game's name for Microsoft accounts. */
  readonly userType: 'msa';
  readonly expiresAt: number;
}

/** A player id in lower case with dashes. Any other text is only trimmed. */
export function normalizeUuid(value: unknown): string {
  const text = String(value ?? '').trim();
  const plain = text.replaceAll('-', '').toLowerCase();
  return plain.length === 32 ? plain.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-') : text;
}

/** The player's Xbox id in the game's access token; empty when it has none. The signature is not checked. */
export function extractMinecraftJwtXuid(accessToken: string): string {
  try {
    const payload = Buffer.from(accessToken.split('.')[1] ?? '', 'base64url').toString('utf8');
    return String((JSON.parse(payload) as { readonly xuid?: unknown }).xuid ?? '');
  } catch {
    return '';
  }
}
