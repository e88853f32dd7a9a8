import { version } from '../../../../package.json';

const NAME = 'VezorIvarive';
const DESCRIPTION = 'Simple Local Minecraft Server Hosting';

export const APP_BRANDING = { NAME, DESCRIPTION, FULL_TITLE: `${NAME} - ${DESCRIPTION}` } as const;

/** The version that this window was built with. */
export const appVersion = version;
