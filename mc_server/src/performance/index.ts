/*
 * Ties sampling to the game's life: it begins at launch and ends with the game.
 */
import { watchGame } from '../game';
import { startPerformanceSampling, stopPerformanceSampling } from './sampler';

export { registerPerformanceRoutes } from './routes';

watchGame({ gameStarted: startPerformanceSampling, gameEnded: stopPerformanceSampling });
