/** What the application itself writes. The size of a PNG picture stands at its beginning, where nothing can hide it. */
export const isPng = (address: string): boolean => /^data:image\/png;base64,/i.test(address);
