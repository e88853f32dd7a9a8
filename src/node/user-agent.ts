import packageJson from '../../package.json' with { type: 'json' };
import { services } from './services';

/** Who asks, and where somebody who has trouble with that finds us. Some services refuse programs that do not say so. */
export const userAgent = (): string =>
  `vezorivarive/${packageJson.version} (https://${services().webDomain})`;
