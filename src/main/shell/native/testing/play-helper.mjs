// Acts as the helper of Windows or macOS: `play-helper.mjs EXCHANGE.json LOG [arguments]`. The exchange file
// contains, for each start of the helper (the last one for all later starts), the reactions to each kind of
// request: an answer, an event, a raw line, a pause or an exit.
import { appendFileSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';

const [exchangeFile, logFile, ...args] = process.argv.slice(2);
const log = (entry) => appendFileSync(logFile, `${JSON.stringify(entry)}\n`);
const say = (line) => process.stdout.write(`${line}\n`);

log({ started: args });
const starts = readFileSync(logFile, 'utf8')
  .split('\n')
  .filter((line) => line.startsWith('{"started"'));
const exchanges = JSON.parse(readFileSync(exchangeFile, 'utf8'));
const exchange = exchanges[Math.min(starts.length, exchanges.length) - 1];

say('{"event":"ready"}');
createInterface({ input: process.stdin })
  .on('line', async (line) => {
    const { id, ...request } = JSON.parse(line);
    log(request);
    for (const said of exchange[request.do] ?? [{ ok: true, value: null }]) {
      if (typeof said === 'string') say(said);
      else if (said.pauseMs) await pause(said.pauseMs);
      else if (said.dies) {
        process.stderr.write(said.dies, () => process.exit(1));
        return;
      } else say(JSON.stringify(said.event ? said : { id, ...said }));
    }
  })
  .on('close', () => {
    log({ ended: true });
    process.exit(0);
  });
