import type { Failure } from '#shared/texts/failures';

/** Tells players that a server has a new port. */
export type PortNotice = Extract<
  Failure,
  { readonly code: 'portMoved' | 'bedrockPortMoved' | 'voiceChatPortMoved' }
>;

export const isPortNotice = (note: Failure): note is PortNotice =>
  note.code === 'portMoved' || note.code === 'bedrockPortMoved' || note.code === 'voiceChatPortMoved';

/** Adds the notices of starts that have failed since. A port that has moved twice gets one notice with its old port. */
export function withEarlierNotices(
  notes: readonly Failure[],
  earlier: readonly PortNotice[],
): readonly Failure[] {
  const notices = earlier.map((notice): PortNotice => {
    const later = notes.filter(isPortNotice).find(({ code }) => code === notice.code);
    return later ? { ...later, values: { ...later.values, taken: notice.values.taken } } : notice;
  });
  return [...notices, ...notes.filter(({ code }) => notices.every((notice) => notice.code !== code))];
}
