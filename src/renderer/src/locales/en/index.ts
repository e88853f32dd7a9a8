import { CAUSES } from '#shared/texts/causes';
import { enCommon } from './common';
import { enDashboard } from './dashboard';
import { enFailures } from './failures';
import { enSettings } from './settings';
import { enSetup } from './setup';
import { enStages } from './stages';

export const tables = {
  common: enCommon,
  settings: enSettings,
  setup: enSetup,
  dashboard: enDashboard,
  causes: CAUSES,
  failures: enFailures,
  stages: enStages,
};
