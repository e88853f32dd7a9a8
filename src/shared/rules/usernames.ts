const SHORTEST = 3;
const LONGEST = 25;

/** The reason why an account name is invalid. */
type UsernameFault = 'tooShort' | 'tooLong' | 'characters';

export const usernameFaults = (name: string): readonly UsernameFault[] =>
  [
    name.length < SHORTEST && ('tooShort' as const),
    name.length > LONGEST && ('tooLong' as const),
    /[^\w.*]/.test(name) && ('characters' as const),
  ].filter((fault) => fault !== false);
