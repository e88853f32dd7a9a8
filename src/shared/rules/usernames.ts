const SHORTEST = 3;
const LONGEST = 25;

/** What is wrong with the name of an account: others see it, so it has to be short and plain. */
type UsernameFault = 'tooShort' | 'tooLong' | 'characters';

export const usernameFaults = (name: string): readonly UsernameFault[] =>
  [
    name.length < SHORTEST && ('tooShort' as const),
    name.length > LONGEST && ('tooLong' as const),
    /[^\w.*]/.test(name) && ('characters' as const),
  ].filter((fault) => fault !== false);
