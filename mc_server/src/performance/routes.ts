/*
 * Offers the measurements as a single answer for a chosen scale and as a stream, which sends the
 * five-minute history once and then each new point.
 */
import type { FastifyInstance } from 'fastify';
import { WebSocket } from 'ws';
import { route } from '../route';
import { getLatestPerformancePoint, getPerformanceHistory, isPerformanceScale } from './history';
import { addPerformanceListener } from './sampler';

export function registerPerformanceRoutes(app: FastifyInstance): void {
  route(app, 'GET /performance', ({ query }) => {
    const scale = isPerformanceScale(query.scale) ? query.scale : '5m';
    return { scale, latest: getLatestPerformancePoint(), history: getPerformanceHistory(scale) };
  });

  app.get('/performance/stream', { websocket: true }, (connection) => {
    const send = (message: object) => {
      // A point may arrive while the connection is closing.
      if (connection.readyState === WebSocket.OPEN) connection.send(JSON.stringify(message), () => {});
    };
    const history = getPerformanceHistory();
    if (history.length > 0) send({ type: 'history', history });
    // The listener is added at once, and the function that removes it runs on close. Nothing is
    // awaited after the history is read, so no point is missed in between.
    connection.once(
      'close',
      addPerformanceListener((point) => send({ type: 'update', point })),
    );
  });
}
