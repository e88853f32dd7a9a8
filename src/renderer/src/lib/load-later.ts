import { type ComponentType, type LazyExoticComponent, lazy } from 'react';

/** A part of the page could not be loaded, because the application was removed or replaced while it runs. */
export class CodeMissingError extends Error {}

/** A component whose code loads when it is first rendered. */
export const loadLater = <Props>(
  load: () => Promise<ComponentType<Props>>,
): LazyExoticComponent<ComponentType<Props>> =>
  lazy(async () => {
    try {
      return { default: await load() };
    } catch (cause) {
      throw new CodeMissingError('A part of the page could not be loaded', { cause });
    }
  });
