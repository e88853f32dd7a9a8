import { content } from './content';
import { firstLaunch } from './first-launch';
import { localSetup } from './local-setup';
import { performance } from './performance';
import { startup } from './startup';
import { versions } from './versions';
import { wizard } from './wizard';

export const enSetup = {
  ...wizard,
  ...versions,
  ...performance,
  ...content,
  ...startup,
  ...firstLaunch,
  ...localSetup,
};
