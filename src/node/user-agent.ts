import packageJson from '../../package.json' with { type: 'json' };
import { services } from './services';

/** Names this program and an address for contact. Some services refuse requests without them. */
export const userAgent = (): string =>
  `vezorivarive/${packageJson.version} (https://${services().webDomain})`;
