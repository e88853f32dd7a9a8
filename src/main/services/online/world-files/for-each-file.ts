import { mapConcurrently } from '#node/map-concurrently';

const AT_ONCE = 32;

/** Works on several files at a time. After a failure no further file is started, and the error is thrown at the end. */
export const forEachFile = <File>(
  files: Iterable<File>,
  work: (file: File) => Promise<unknown>,
  signal = new AbortController().signal,
): Promise<unknown> => mapConcurrently([...files], AT_ONCE, signal, work);
