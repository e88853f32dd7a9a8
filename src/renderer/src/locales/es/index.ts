/*
 * Joins the seven Spanish text groups into one object, whose keys are the group names under which
 * texts are found.
 */
import { esCauses } from './causes';
import { esCommon } from './common';
import { esDashboard } from './dashboard';
import { esFailures } from './failures';
import { esSettings } from './settings';
import { esSetup } from './setup';
import { esStages } from './stages';

export const tables = {
  common: esCommon,
  settings: esSettings,
  setup: esSetup,
  dashboard: esDashboard,
  causes: esCauses,
  failures: esFailures,
  stages: esStages,
};
