const SHORTEST = 3;
const LONGEST = 25;

/** What is wrong with a name, as keys of texts. */
export function validateUsername(typed: string) {
  const name = typed.trim();
  return [
    name.length < SHORTEST && ('account.profile.valMinLength' as const),
    name.length > LONGEST && ('account.profile.valMaxLength' as const),
    /[^\w.*]/.test(name) && ('account.profile.valChars' as const),
  ].filter((key) => key !== false);
}
