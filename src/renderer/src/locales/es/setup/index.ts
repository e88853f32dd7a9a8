/*
 * Merges the Spanish setup texts into one object by spreading each module's top-level groups.
 */
import { content } from './content';
import { firstLaunch } from './firstLaunch';
import { localSetup } from './localSetup';
import { performance } from './performance';
import { startup } from './startup';
import { versions } from './versions';
import { wizard } from './wizard';

/**
 * The spread is shallow: if two modules shared a top-level key, the later one would replace the
 * whole group.
 */
export const esSetup = {
  ...wizard,
  ...versions,
  ...performance,
  ...content,
  ...startup,
  ...firstLaunch,
  ...localSetup,
};
