/*
 * Serves jobs over HTTP. A POST starts a job and answers 202 with its id; the client then follows
 * the job's events on a stream or polls a status route. The routes share one PrepareJobs, which is
 * ended when the application begins to close.
 */
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import { formatStage } from '#shared/texts/stages';
import type { RouteAnswer } from '#shared/types/control/routes';
import { Refusal } from '../refusal';
import { route } from '../route';
import { type PrepareJob, PrepareJobs } from './jobs';

async function* eventTexts(job: PrepareJob): AsyncGenerator<string> {
  for await (const event of job.follow()) yield `data: ${JSON.stringify(event)}\n\n`;
}

export function registerJobRoutes(app: FastifyInstance): void {
  const jobs = new PrepareJobs();
  app.addHook('preClose', () => jobs.end());

  const jobOf = (jobId: string): PrepareJob => {
    const job = jobs.find(jobId);
    if (!job) throw new Refusal(404, 'Job not found');
    return job;
  };

  type JobRequest = FastifyRequest<{ Params: { jobId: string } }>;
  const stream = async ({ params: { jobId } }: JobRequest, reply: FastifyReply): Promise<void> => {
    const job = jobOf(jobId);
    // From here on Fastify sends no answer of its own, so the job must be looked up before this,
    // while a 404 is still possible.
    reply.hijack();
    reply.raw.writeHead(200, {
      'content-type': 'text/event-stream',
      'cache-control': 'no-cache',
      connection: 'keep-alive',
    });
    reply.raw.flushHeaders();
    try {
      // `end: false` leaves the response open, so the job is forgotten before the reader sees the
      // end.
      await pipeline(Readable.from(eventTexts(job)), reply.raw, { end: false });
    } catch {
      return; // the reader has disconnected; another one may read all events again
    }
    jobs.forget(jobId);
    reply.raw.end();
  };

  for (const kind of ['prepare', 'create'] as const) {
    route(app, `POST /${kind}`, ({ body }, reply) =>
      reply.code(202).send({ jobId: jobs.start(kind, body) } satisfies RouteAnswer<'POST /create'>),
    );
    app.get(`/${kind}/:jobId/stream`, stream);
  }
  // Finds "create" jobs as well, because the lookup goes by id alone.
  route(app, 'GET /prepare/:jobId/status', ({ params }) => {
    const { done, error = null, stages } = jobOf(params.jobId);
    return { done, error, events: stages.map(formatStage) };
  });
}
