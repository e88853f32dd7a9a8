/*
 * Gives the app's name, description and joined title, and the version from package.json.
 */
import { version } from '../../../../package.json';

const NAME = 'VezorIvarive';
const DESCRIPTION = 'Simple Local Minecraft Server Hosting';

export const APP_BRANDING = { NAME, DESCRIPTION, FULL_TITLE: `${NAME} - ${DESCRIPTION}` } as const;

export const appVersion = version;
