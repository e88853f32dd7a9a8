import { expect } from 'vitest';
import { TestService } from '../../testing/service';

/** Runs a job and returns its stages without download progress, followed by its result. */
export async function create(service: TestService, request: object): Promise<string[]> {
  const { jobId } = (await service.post('/create', request)).body;
  const answer = await fetch(`${service.url}/create/${jobId}/stream`, { headers: service.headers });
  const events = (await answer.text()).trim().split('\n\n');
  const texts = events.map((event) => {
    const { stage, error } = JSON.parse(event.replace('data: ', ''));
    return stage ?? error ?? 'done';
  });
  return texts.filter((text) => !/(%|MB\))$/.test(text));
}

/** Creates a server and starts it as a player would, without further questions. */
export async function createAndStart(folder: string, request: object, approval = {}): Promise<string[]> {
  const service = await TestService.start(folder);
  try {
    const stages = await create(service, { port: 0, ...request });
    expect(stages.slice(-2)).toEqual(['Preparation complete', 'done']);
    const watch = await service.watch();
    const started = await service.post('/start', { ramMB: 300, ...approval });
    expect(started).toMatchObject({ status: 200, body: { started: true } });
    await watch.until(/Done \(/);
    return stages;
  } finally {
    await service.end();
  }
}
