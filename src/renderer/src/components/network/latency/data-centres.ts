import type { PlayitPingSummary } from '#shared/types/contract/network/latency';

/** The names of the data centres by the tunnel service's ids, because some answers contain only the id. */
const NAMES: Readonly<Record<number, string>> = {
  2: 'FremontCa',
  7: 'Atlanta',
  11: 'Stockholm2',
  16: 'Tokyo1',
  17: 'Seoul1',
  18: 'Singapore1',
  19: 'Sydney1',
  20: 'SaoPaulo1',
  22: 'Warsaw1',
  28: 'Mumbai2',
  34: 'Santiago1',
  36: 'Frankfurt2',
  37: 'Madrid2',
  38: 'London2',
  39: 'Bucharest1',
  40: 'LosAngeles2',
  41: 'NewYork2',
  42: 'Seattle2',
  43: 'Denver1',
  44: 'Dallas3',
  45: 'Miami3',
  46: 'Chicago2',
};

type Answer = Pick<PlayitPingSummary, 'dc' | 'dc_id' | 'region'>;

/** Empty for an unknown id. */
export const dataCentreOf = ({ dc, dc_id }: Omit<Answer, 'region'>): string => dc || NAMES[dc_id] || '';

/** The location that answered: "Frankfurt2 / Germany". */
export const answeringLocation = (summary: Answer): string =>
  `${dataCentreOf(summary) || '—'} / ${summary.region || '—'}`;
