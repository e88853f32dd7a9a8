import { esCommon } from './common';
import { esDashboard } from './dashboard';
import { esSettings } from './settings';
import { esSetup } from './setup';

export const tables = { common: esCommon, settings: esSettings, setup: esSetup, dashboard: esDashboard };
