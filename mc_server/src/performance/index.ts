import { watchGame } from '../game';
import { startPerformanceSampling, stopPerformanceSampling } from './sampler';

export type { PerformancePoint, PerformanceScale } from './history';
export { registerPerformanceRoutes } from './routes';

watchGame({ gameStarted: startPerformanceSampling, gameEnded: stopPerformanceSampling });
