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

/** Comes from outside: anything may be missing, and whatever a route relies on it checks. */
type Received<Value> = Value extends Uint8Array ? unknown : Value extends object ? Partial<Value> : unknown;

interface RouteRequest<Name extends ControlRoute> {
  readonly body: Received<RouteBody<Name>>;
  readonly query: Received<RouteQuery<Name>>;
  readonly params: { readonly [Key in keyof RouteParams<Name>]: string };
  readonly log: FastifyRequest['log'];
}

/**
 * Answers a route as the host expects it. A handler throws to refuse, and answers through `reply` only what has a
 * status or a type of its own.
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
