/*
 * Runs the outbox against a real file, with a clock and a sender that the tests control. Events go
 * in through `enqueue`, are sent by `drain`, and stay stored until `ack` confirms them; opening a
 * second outbox on the same path plays a restart. The variables `now`, `takes` and `sent` are read
 * on each call, so a test can change the time or the acceptance midway.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { eventUuid, uuidV5 } from './event-id';
import { AnalyticsOutbox, type OutboxEntry } from './outbox';

const DAY = 24 * 60 * 60 * 1000;
let folder: string;
let filePath: string;
let now: number;
let sent: string[];
let takes: (uuid: string) => boolean;

const entry = (uuid: string, timestamp = now): OutboxEntry => ({
  uuid,
  event: 'e',
  timestamp,
  properties: {},
});
/**
 * Accepted events are noted in `sent`; `push` returns the new length, so the result is then true.
 */
const open = (maxEvents = 5000): AnalyticsOutbox => {
  const outbox = new AnalyticsOutbox({
    filePath,
    maxEvents,
    ttlMs: 14 * DAY,
    maxInflight: 100,
    now: () => now,
    send: async ({ uuid }) => takes(uuid) && sent.push(uuid) > 0,
  });
  outbox.load();
  return outbox;
};
/**
 * Each line ends with a line break, so a file with entries yields a final empty string.
 */
const stored = async () =>
  existsSync(filePath)
    ? (await readFile(filePath, 'utf8')).split('\n').map((line) => line && JSON.parse(line).uuid)
    : 'no file';
const fill = (outbox: AnalyticsOutbox, count: number) => {
  for (let index = 0; index < count; index++) outbox.enqueue(entry(`${index}`));
};

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'outbox-'));
  filePath = join(folder, 'not-there-yet', 'outbox.jsonl');
  now = 100 * DAY;
  sent = [];
  takes = () => true;
});
afterEach(() => rm(folder, { recursive: true, force: true }));

it('creates the same id for an event in every release', () => {
  // The example in the UUID standard, with the namespace for host names.
  const dns = '6ba7b810-9dad-11d1-80b4-00c04fd430c8';
  expect(uuidV5('www.example.com', dns)).toBe('2ed6657d-e927-568b-95e1-2665a8aea6a2');
  // Fails if the namespace or the way the name is built changes.
  expect(eventUuid('screen_view_ended', 'a')).toBe('6975cb92-7454-58b8-8972-6aa7502eb55e');
});

it('stores each event at once, and sends it again after a crash', async () => {
  const crashed = open();
  for (const uuid of ['a', 'b', 'a']) crashed.enqueue(entry(uuid));
  expect(await stored()).toEqual(['a', 'b', '']);
  // Sent but never confirmed, so both events are still in the file for the next outbox.
  await crashed.drain();
  await open().drain();
  expect(sent).toEqual(['a', 'b', 'a', 'b']);
});

it('loads the valid lines of a damaged file', async () => {
  open().enqueue(entry('a'));
  // Only "a" and "b" count: "b" is exactly 14 days old and stays, "old" is one millisecond older
  // and goes.
  const lines = [
    entry('a', now - 1),
    entry('a'),
    { event: 'no id' },
    null,
    entry('old', now - 14 * DAY - 1),
    { uuid: 'no time' },
    entry('b', now - 14 * DAY),
  ];
  await writeFile(filePath, `${lines.map((line) => JSON.stringify(line)).join('\n \n')}\n{"uuid":"cut`);
  expect(open().size).toBe(2);
  expect(await stored()).toEqual(['a', 'b', '']);
});

it('drops the oldest when there are too many', async () => {
  const outbox = open(3);
  fill(outbox, 5);
  outbox.compact();
  expect(await stored()).toEqual(['2', '3', '4', '']);
  // The lower limit applies on loading too.
  expect(open(2).size).toBe(2);
});

it('sends a hundred events at a time, and repeats an unconfirmed one after a minute', async () => {
  const outbox = open();
  fill(outbox, 150);
  await Promise.all([outbox.drain(), outbox.drain()]);
  expect(sent.length).toBe(100);
  // Of the 100 in flight 60 remain, which makes room for 40 more: 100 to 139.
  outbox.ack(sent.slice(0, 40));
  await outbox.drain();
  expect(sent.slice(100)).toEqual(Array.from({ length: 40 }, (_, index) => `${100 + index}`));

  sent = [];
  // Exactly a minute is not enough; one more millisecond is.
  now += 60_000;
  await outbox.drain();
  expect(sent).toEqual([]);
  now += 1;
  await outbox.drain();
  expect(sent.slice(0, 2)).toEqual(['40', '41']);
});

it('stops at the first event that is not accepted', async () => {
  const outbox = open();
  fill(outbox, 4);
  takes = (uuid) => uuid !== '2';
  await outbox.drain();
  // "3" would have been accepted, so its absence shows that it was not tried.
  expect(sent).toEqual(['0', '1']);
});

it('deletes confirmed events from the file, and all events on request', async () => {
  const outbox = open();
  fill(outbox, 3);
  outbox.ack(['1', 'unknown']);
  outbox.compact();
  expect(await stored()).toEqual(['0', '2', '']);
  outbox.ack(['0', '2']);
  outbox.compact();
  expect(await stored()).toBe('no file');

  // Deleted while an event is being sent: the others are not sent.
  fill(outbox, 3);
  takes = () => {
    outbox.purge();
    return true;
  };
  await outbox.drain();
  expect(sent).toEqual(['0']);
  expect(await stored()).toBe('no file');
});

it('keeps events that could not be written until they can be', async () => {
  const outbox = open();
  // A file where the folder should be makes writing fail, without an error reaching the caller.
  await writeFile(join(folder, 'not-there-yet'), 'in the way');
  outbox.enqueue(entry('a'));
  outbox.compact();
  await rm(join(folder, 'not-there-yet'));
  outbox.compact();
  expect(await stored()).toEqual(['a', '']);
});
