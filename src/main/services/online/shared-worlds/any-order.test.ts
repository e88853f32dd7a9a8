import { createHash } from 'node:crypto';
import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { HostedBackend, userIdOf } from '../../../../../sandbox/backend';
import { writeServicesFile } from '../../../../../sandbox/services-file';
import type { Behaviour } from '../../../../../sandbox/stand-in';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { buildMember, Member, Refusal } from './testing/members';

/** SHARED_WORLD_STEPS and SHARED_WORLD_SEED play longer, and play one order again. */
const STEPS = Number(process.env.SHARED_WORLD_STEPS ?? 120);
const SEED = Number(process.env.SHARED_WORLD_SEED ?? 1);

const place = mkdtempSync(join(tmpdir(), 'shared-worlds-'));
const objects = join(place, 'objects');
const cloud = new HostedBackend();
const web = webApi(undefined, cloud, objects);
const standIns = [cloud, web, connectivity()];
const EMAILS = ['mara@example.org', 'ilja@example.org', 'noor@example.org'];
let program = '';

beforeAll(async () => {
  await Promise.all(standIns.map((standIn) => standIn.start()));
  writeServicesFile(standIns, join(place, 'services.json'));
  vi.stubEnv('VEZORIVARIVE_SERVICES', join(place, 'services.json'));
  program = await buildMember(place);
}, 60_000);
const everybody: Member[] = [];
afterAll(async () => {
  await Promise.all(everybody.map((member) => member.kill()));
  await Promise.all(standIns.map((standIn) => standIn.stop()));
  vi.unstubAllEnvs();
  rmSync(place, { recursive: true, force: true });
}, 60_000);

async function createWorld(emails: readonly string[]): Promise<string> {
  const [owner = ''] = emails;
  for (const email of emails) await cloud.accounts.open(email);
  const [row] = await cloud.query<{ readonly id: string }>(
    `insert into servers (server_name, owner) values ('Cove', $1) returning id`,
    [userIdOf(owner)],
  );
  const id = row?.id ?? '';
  await cloud.query('insert into multihost_servers (id) values ($1)', [id]);
  for (const email of emails) {
    await cloud.query('insert into multihost_server_users values ($1, $2, $3)', [
      id,
      userIdOf(email),
      email === owner ? 'owner' : 'member',
    ]);
  }
  return id;
}

const partsOf = (text: string) => text.split(' ').filter(Boolean);

/** What the world holds in the cloud at a time, or now. */
async function versionIn(world: string, at?: string): Promise<readonly string[]> {
  const [row] = await cloud.query<{ readonly ms: number }>(
    `select extract(epoch from last_uploaded) * 1000 as ms from files
      where server_id = $1 and file_name = 'world/level.dat'
      and case when $2::timestamptz is null then deleted_at is null else last_uploaded <= $2::timestamptz end
      order by last_uploaded desc limit 1`,
    [world, at ?? null],
  );
  if (!row) return [];
  const time = new Date(Math.round(Number(row.ms))).toISOString().replace('Z', '+00:00');
  const key = `${world}/${time}/world/level.dat.gz`;
  const packed = readFileSync(join(objects, createHash('sha1').update(key).digest('hex')));
  return partsOf(gunzipSync(packed).toString());
}

/** The same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

const ROLE = 'PATCH /rest/v1/:name';
const POST = 'POST /api/cloud/postsign-upload';
const ROLLBACK = 'POST /api/cloud/rollback-server';
const TROUBLES: readonly (readonly [HostedBackend | typeof web, Behaviour])[] = [
  [cloud, { route: ROLE, unanswered: 'done' }],
  [cloud, { route: ROLE, unanswered: 'done', times: 1 }],
  [cloud, { route: ROLE, unanswered: 'late', times: 2 }],
  [cloud, { refuse: 'connection' }],
  [cloud, { refuse: 503 }],
  [web, { route: POST, unanswered: 'done' }],
  [web, { route: POST, unanswered: 'late', times: 1 }],
  [web, { route: POST, unanswered: 'late' }],
  [web, { route: POST, refuse: 403 }],
  [web, { route: ROLLBACK, unanswered: 'late' }],
  [web, { route: 'PUT /objects/*', refuse: 403 }],
  [web, { refuse: 'connection' }],
];

/** What is done, as often as it stands here. */
const OFTEN = [
  ...['start', 'start', 'play', 'play', 'play', 'play', 'stop', 'stop', 'stop and send nothing'],
  ...[
    'settle',
    'settle',
    'settle',
    'look',
    'upload',
    'upload',
    'download',
    'restore',
    'restore',
    'new world',
    'back up here',
    'restore here',
    'kill',
    'evening',
    'evening',
    'evening',
    'evening',
  ],
];

/** A group that plays one world in a random order, and what must hold all the time. */
class Group {
  readonly members: readonly Member[];
  readonly story: string[] = [];
  readonly #played = new Set<string>();
  readonly #safe = new Set<string>();
  /** Somebody has chosen to play on without it. It is in a backup. */
  readonly #givenUp = new Set<string>();
  /** A restore has taken it back for everybody: only somebody who was asked brings it up again. */
  #takenBack: readonly string[] = [];
  #violation = '';
  readonly #roll: (sides: number) => number;

  constructor(
    readonly world: string,
    emails: readonly string[],
    seed: number,
  ) {
    this.#roll = dice(seed);
    this.members = emails.map(
      (email, index) =>
        new Member(program, join(place, `${seed}-${email}`), email, world, index === 0, () =>
          this.#countHosts(),
        ),
    );
    everybody.push(...this.members);
  }

  #countHosts(): void {
    const hosts = this.members.filter(({ isGameOn }) => isGameOn);
    if (hosts.length > 1) this.#violation ||= `two hosts: ${hosts.map(({ email }) => email)}`;
  }

  #newerThan = async (parts: readonly string[]): Promise<readonly string[]> =>
    (await versionIn(this.world)).filter((part) => !parts.includes(part));

  async #start(member: Member): Promise<void> {
    let choice: 'local' | 'cloud' | undefined;
    for (;;) {
      try {
        const holds = partsOf((await member.order('start', choice)) ?? '');
        const lost = (await this.#newerThan(holds)).filter((part) => !this.#givenUp.has(part));
        if (lost.length) this.#violation ||= `${member.email} plays on without ${lost}, and nobody was asked`;
        return;
      } catch (error) {
        if (choice || !(error instanceof Refusal) || error.code !== 'unsentPlay') throw error;
        choice = this.#roll(2) ? 'local' : 'cloud';
        this.story.push(`  chooses ${choice}`);
        if (choice === 'cloud') continue;
        this.#takenBack = [];
        for (const part of await this.#newerThan(partsOf(member.worlds().own))) this.#givenUp.add(part);
      }
    }
  }

  readonly deeds: Readonly<Record<string, (member: Member) => Promise<unknown>>> = {
    start: (member) => this.#start(member),
    play: async (member) => {
      const part = `${this.story.length}`;
      if (await member.order('play', part)) this.#played.add(part);
    },
    stop: (member) => member.order('stop'),
    'stop and send nothing': (member) => member.order('stop', false),
    settle: (member) => member.order('settle'),
    look: (member) => member.order('look'),
    upload: async (member) => {
      for (const part of partsOf((await member.order('upload')) ?? '')) this.#safe.add(part);
    },
    download: (member) => member.order('download'),
    restore: (member) => this.#restore(member),
    'new world': async (member) => {
      const part = `${this.story.length}`;
      const old = await member.order('renew', part);
      if (old === undefined) return;
      // Whoever throws away what was never sent means it.
      for (const thrownAway of partsOf(old)) this.#played.delete(thrownAway);
      this.#played.add(part);
    },
    'back up here': (member) => member.order('backUp'),
    'restore here': (member) => this.#restoreHere(member),
    kill: (member) => member.kill(),
    evening: async (member) => {
      await this.#start(member);
      await this.deeds.play?.(member);
      await member.order('stop', this.#roll(3) > 0);
      await member.order('settle');
    },
  };

  async #restore(member: Member): Promise<void> {
    if (member.isGameOn) await member.order('stop');
    if (this.#roll(2)) await member.order('keep');
    const backups = await cloud.query<{ readonly time: string }>(
      `select to_json("timestamp")#>>'{}' as time from backups where server_id = $1 order by 1`,
      [this.world],
    );
    const { time } = backups[this.#roll(Math.max(1, backups.length))] ?? {};
    if (!time) return;
    this.story.push(`  to ${time}`);
    const before = await versionIn(this.world);
    this.#takenBack = [];
    await member.order('restore', time);
    const after = await versionIn(this.world, time);
    this.#takenBack = before.filter((part) => !after.includes(part));
  }

  /** The member gives up what only this computer has. What the cloud has must stay, at least as a backup. */
  async #restoreHere(member: Member): Promise<void> {
    let replaced: string | undefined = member.worlds().own;
    try {
      replaced = await member.order('restoreBackup');
    } finally {
      if (replaced != null) {
        const newest = await versionIn(this.world);
        for (const part of partsOf(replaced)) {
          this.#givenUp.add(part);
          if (!newest.includes(part)) this.#played.delete(part);
        }
        for (const part of newest) this.#givenUp.add(part);
        this.#takenBack = [];
      }
    }
  }

  async #do(): Promise<void> {
    const member = this.members[this.#roll(this.members.length)] as Member;
    if (!member.isUp) {
      this.story.push(`${member.email} boots`);
      await member.boot();
      return;
    }
    const name = OFTEN[this.#roll(OFTEN.length)] ?? '';
    this.story.push(`${member.email}: ${name}`);
    const deed = this.deeds[name]?.(member).then(
      () => this.story.push(`  ${member.email} has done it`),
      (error: Error) => this.story.push(`  ${member.email} ${name}: ${error.message}`),
    );
    // Sometimes the next thing happens meanwhile.
    if (this.#roll(4) > 0) await deed;
    else this.#underWay.push(deed);
  }
  readonly #underWay: unknown[] = [];

  async step(): Promise<void> {
    const trouble = this.#roll(5) === 0 ? TROUBLES[this.#roll(TROUBLES.length)] : undefined;
    if (trouble) {
      const [standIn, behaviour] = trouble;
      this.story.push(`trouble: ${JSON.stringify(behaviour)}`);
      standIn.behave(behaviour);
    }
    await this.#do();
    if (trouble) {
      await Promise.all(this.#underWay.splice(0));
      cloud.behave();
      web.behave();
      this.story.push('calm');
    }
    if (this.#roll(8) === 0) {
      this.story.push('late requests land');
      await cloud.catchUp();
      await web.catchUp();
    }
    if (this.#roll(3) > 0) return;
    await Promise.all(this.#underWay.splice(0));
    await this.#check();
  }

  async #check(): Promise<void> {
    if (!this.#violation) {
      const copies = this.members.map((member) => member.worlds());
      const backups = await cloud.query<{ readonly timestamp: Date }>(
        'select "timestamp" from backups where server_id = $1',
        [this.world],
      );
      const kept = new Set(await versionIn(this.world));
      for (const { timestamp } of backups) {
        for (const part of await versionIn(this.world, new Date(timestamp).toISOString())) kept.add(part);
      }
      for (const { aside } of copies) for (const part of aside.flatMap(partsOf)) kept.add(part);
      const unsafe = [...this.#safe].filter((part) => !kept.has(part));
      for (const { own } of copies) for (const part of partsOf(own)) kept.add(part);
      const lost = [...this.#played].filter((part) => !kept.has(part));
      const newest = await versionIn(this.world);
      const undone = this.#takenBack.filter((part) => newest.includes(part));
      if (undone.length) this.#violation = `a restore is undone, and nobody was asked: ${undone}`;
      if (unsafe.length) this.#violation = `called safe, and gone: ${unsafe}`;
      if (lost.length) this.#violation = `played, and gone: ${lost}`;
    }
    if (this.#violation) throw new Error(`${this.#violation}\n${this.#lastWords()}`);
  }

  /** Everybody has the world. */
  async begin(): Promise<void> {
    for (const member of this.members) {
      await member.boot();
      await this.#start(member);
      await this.deeds.play?.(member);
      await member.order('stop');
      await member.order('settle');
    }
  }

  #lastWords = () => this.story.slice(-60).join('\n');

  /** All is well again, and everybody is there: each can host in turn. */
  async end(): Promise<void> {
    await Promise.all(this.#underWay.splice(0));
    cloud.behave();
    web.behave();
    await cloud.catchUp();
    await web.catchUp();
    for (const member of this.members) {
      if (!member.isUp) await member.boot();
      await member.order('stop');
    }
    for (const member of this.members) await this.#rest(member);
    for (const member of this.members) {
      await this.#start(member);
      expect(member.isGameOn).toBe(true);
      await this.deeds.play?.(member);
      await member.order('stop');
      await this.#rest(member);
      await this.#check();
    }
  }

  async #rest(member: Member): Promise<void> {
    await member.order('look');
    const isAway = async () => expect(await member.order('settle')).toBe('away');
    await vi.waitFor(isAway, { timeout: 20_000, interval: 50 }).catch(() => {
      throw new Error(`${member.email} keeps the role\n${this.#lastWords()}\n${member.output}`);
    });
  }
}

it.each([2, 3])(
  'no order of starts, crashes and lost answers makes two hosts out of %i, or loses what was played',
  async (count) => {
    const emails = EMAILS.slice(0, count);
    const group = new Group(await createWorld(emails), emails, SEED * 100 + count);
    await group.begin();
    for (let step = 0; step < STEPS; step++) await group.step();
    await group.end();
  },
  60_000 + STEPS * 2000,
);

const open = (email: string, computer: string, world: string): Promise<Member> => {
  const member = new Member(program, join(place, computer), email, world, email === EMAILS[0]);
  everybody.push(member);
  return member.boot();
};

it('a game starts without an answer only where the role was never given back', async () => {
  const [owner = '', friend = ''] = EMAILS;
  const world = await createWorld([owner, friend]);
  const [mara, ilja] = await Promise.all([open(owner, 'one', world), open(friend, 'two', world)]);
  await mara.order('start');
  await mara.order('play', 'a');
  await mara.kill();
  await mara.boot();
  cloud.behave({ route: ROLE, delayMs: 60_000 });
  const [again, other] = await Promise.allSettled([mara.order('start'), ilja.order('start')]);
  cloud.behave();
  expect(again).toMatchObject({ status: 'fulfilled', value: 'a ' });
  expect(other).toMatchObject({ status: 'rejected', reason: { code: 'serviceSilent' } });
  await mara.order('stop');
  await vi.waitFor(async () => expect(await mara.order('settle')).toBe('away'), { timeout: 20_000 });
  expect(await ilja.order('start')).toBe('a ');
}, 60_000);

it('another computer of the same account takes over only from one that is gone', async () => {
  const [owner = ''] = EMAILS;
  const world = await createWorld([owner]);
  const [desktop, laptop] = await Promise.all([open(owner, 'desktop', world), open(owner, 'laptop', world)]);
  await desktop.order('start');
  await desktop.order('play', 'a');
  await desktop.order('upload');
  const heardOf = async (member: Member, seconds: number) =>
    cloud.query(
      `insert into user_instances (user_id, install_id, last_seen) values ($1, $2, now() + $3 * interval '1 second')
        on conflict (user_id, install_id) do update set last_seen = excluded.last_seen`,
      [userIdOf(owner), await member.order('install'), seconds],
    );
  await heardOf(laptop, 60);
  await heardOf(desktop, 50);
  await expect(laptop.order('start')).rejects.toMatchObject({ code: 'hostedElsewhere' });
  await heardOf(desktop, 0);
  expect(await laptop.order('start')).toBe('a ');
  await expect(desktop.order('upload')).rejects.toMatchObject({ code: 'hostedElsewhere' });
  await vi.waitFor(() => expect(desktop.isGameOn).toBe(false));
}, 60_000);

it('user data that were copied to another computer do not bring the role along', async () => {
  const [owner = ''] = EMAILS;
  const world = await createWorld([owner]);
  const old = await open(owner, 'old', world);
  await old.order('start');
  await old.order('play', 'a');
  await old.order('stop');
  await vi.waitFor(async () => expect(await old.order('settle')).toBe('away'), { timeout: 20_000 });
  await old.kill();
  cpSync(join(place, 'old'), join(place, 'new'), { recursive: true, preserveTimestamps: true });
  await old.boot();
  const copy = await open(owner, 'new', world);
  expect(await old.order('start')).toBe('a ');
  await expect(copy.order('start')).rejects.toMatchObject({ code: 'hostedElsewhere' });
}, 60_000);
