/**
 * The picture format of the application itself. The size of a PNG picture is at its start and therefore easy to
 * check.
 */
export const isPng = (address: string): boolean => /^data:image\/png;base64,/i.test(address);
