import { enCommon } from './common';
import { enDashboard } from './dashboard';
import { enSettings } from './settings';
import { enSetup } from './setup';

export const tables = { common: enCommon, settings: enSettings, setup: enSetup, dashboard: enDashboard };
