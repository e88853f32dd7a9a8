import { CAUSES } from '#shared/texts/causes';
import { FAILURES } from '#shared/texts/failures';
import { STAGES } from '#shared/texts/stages';
import { enCommon } from './common';
import { enDashboard } from './dashboard';
import { enSettings } from './settings';
import { enSetup } from './setup';

export const tables = {
  common: enCommon,
  settings: enSettings,
  setup: enSetup,
  dashboard: enDashboard,
  causes: CAUSES,
  failures: FAILURES,
  stages: STAGES,
};
