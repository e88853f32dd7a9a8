import { t } from '../../../locales/i18n';

const NAMES = {
  operational: 'common:help.states.operational',
  degraded: 'common:help.states.degraded',
  offline: 'common:help.states.offline',
  online: 'common:help.states.online',
} as const;

/** The translated name of a common state, or the service's own name for any other. */
export function stateName(state: string): string {
  const entry = Object.entries(NAMES).find(([name]) => name === state.toLowerCase());
  return entry ? t(entry[1]) : state;
}
