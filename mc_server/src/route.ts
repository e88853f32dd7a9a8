import type { FastifyInstance, FastifyReply, FastifyRequest, HTTPMethods } from 'fastify';
import { readBudget } from '#node/budget';
import { withinBudget } from '#node/connection';
import type { Done } from '#shared/types/control/route';
import type {
  ControlRoute,
  RouteAnswer,
  RouteBody,
  RouteParams,
  RouteQuery,
} from '#shared/types/control/routes';

export const done: Done = { success: true };

/** External input: any field may be missing, so a route checks the fields that it uses. */
type Received<Value> = Value extends Uint8Array ? unknown : Value extends object ? Partial<Value> : unknown;

interface RouteRequest<Name extends ControlRoute> {
  readonly body: Received<RouteBody<Name>>;
  readonly query: Received<RouteQuery<Name>>;
  readonly params: { readonly [Key in keyof RouteParams<Name>]: string };
  readonly log: FastifyRequest['log'];
}

/**
 * Registers a typed route. A handler throws to refuse a request, and uses `reply` only for special statuses or
 * content types.
 */
export function route<Name extends ControlRoute>(
  app: FastifyInstance,
  name: Name,
  handler: (
    request: RouteRequest<Name>,
    reply: FastifyReply,
  ) => RouteAnswer<Name> | FastifyReply | Promise<RouteAnswer<Name> | FastifyReply>,
): void {
  const [method, url] = name.split(' ') as [HTTPMethods, string];
  app.route({
    method,
    url,
    handler: (request, reply) =>
      withinBudget(readBudget(request.headers), () =>
        handler(request as unknown as RouteRequest<Name>, reply),
      ),
  });
}
