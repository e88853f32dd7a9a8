import { type ComponentType, type LazyExoticComponent, lazy } from 'react';

/** A component whose code loads when it is first rendered. */
export const loadLater = <Props>(
  load: () => Promise<ComponentType<Props>>,
): LazyExoticComponent<ComponentType<Props>> => lazy(async () => ({ default: await load() }));
