/** The `NODE_OPTIONS` of a process that loads this module, after the ones of the present process, before its program. */
export const preload = (module: string | URL): string =>
  `${process.env.NODE_OPTIONS ?? ''} --import=${module}`;
