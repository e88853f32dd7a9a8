import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { HostedBackend, userIdOf } from '../../../../../sandbox/backend';
import { addSharedWorld } from '../../../../../sandbox/backend/shared-world';
import { startStandIns } from '../../../../../sandbox/services-file';
import type { Behaviour } from '../../../../../sandbox/stand-in';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { Refusal } from '../../../testing/commands';
import { buildMember, Member } from './testing/members';

/** SHARED_WORLD_STEPS sets the length of the random run, SHARED_WORLD_SEED repeats a certain order. */
const STEPS = Number(process.env.SHARED_WORLD_STEPS ?? 120);
const SEED = Number(process.env.SHARED_WORLD_SEED ?? 1);

const place = mkdtempSync(join(tmpdir(), 'shared-worlds-'));
const objects = join(place, 'objects');
const cloud = new HostedBackend();
const web = webApi(undefined, cloud, objects);
const EMAILS = ['mara@example.org', 'ilja@example.org', 'noor@example.org'];
/**
 * Filled in beforeAll, so a Member can be created only while a test runs and not while the tests
 * are being declared.
 */
let program = '';

beforeAll(() => startStandIns(cloud, web, connectivity()));
beforeAll(async () => {
  program = await buildMember(place);
}, 60_000);
/**
 * Both Group and open add their members here, so that afterAll can also end those of a test that
 * failed halfway.
 */
const allMembers: Member[] = [];
// A test that fails skips its own resets, and its fault would otherwise reach into the next test.
afterEach(() => {
  cloud.behave();
  web.behave();
});
afterAll(async () => {
  // The members have to end first, because a running one could still use the folder that is
  // removed next.
  await Promise.all(allMembers.map((member) => member.kill()));
  rmSync(place, { recursive: true, force: true });
}, 60_000);

/**
 * The filter drops the empty piece after the last space: "a b " gives ["a", "b"], and an empty
 * text gives no parts.
 */
const partsOf = (text: string) => text.split(' ').filter(Boolean);

/** The contents of the world in the cloud, now or at an earlier time. */
async function versionIn(world: string, at?: string): Promise<readonly string[]> {
  // Without a time, the row that is not deleted counts. With a time, the newest row up to that
  // moment counts even if it has been deleted since, which is how the content of a backup is
  // found.
  const [row] = await cloud.query<{ readonly ms: number }>(
    `select extract(epoch from last_uploaded) * 1000 as ms from files
      where server_id = $1 and file_name = 'world/level.dat'
      and case when $2::timestamptz is null then deleted_at is null else last_uploaded <= $2::timestamptz end
      order by last_uploaded desc limit 1`,
    [world, at ?? null],
  );
  if (!row) return [];
  // The name of the stored object is a hash of this key, so the time must match to the character:
  // whole milliseconds, and "+00:00" in place of "Z". Another spelling gives another hash and a
  // file that does not exist.
  const time = new Date(Math.round(Number(row.ms))).toISOString().replace('Z', '+00:00');
  const key = `${world}/${time}/world/level.dat.gz`;
  const packed = readFileSync(join(objects, createHash('sha1').update(key).digest('hex')));
  return partsOf(gunzipSync(packed).toString());
}

/** Returns the same numbers for the same seed, so that a failure can be repeated. */
function seededRandom(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    // Math.imul keeps the low 32 bits of the product exact, and >>> 0 makes the sum an unsigned
    // number below 2 ** 32. The result therefore lies between 0 and sides - 1. A seed of 1 gives
    // the state 1015568748, about 0.236 of the range, so 5 sides yield 1 and 2 sides yield 0.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

const ROLE = 'PATCH /rest/v1/:name';
const POST = 'POST /api/cloud/postsign-upload';
const ROLLBACK = 'POST /api/cloud/rollback-server';
const FAULTS: readonly (readonly [HostedBackend | typeof web, Behaviour])[] = [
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

/** An action that is listed more often is chosen more often. */
const WEIGHTED_ACTIONS = [
  ...['start', 'start', 'play', 'play', 'play', 'play', 'stop', 'stop', 'stop and send nothing'],
  ...[
    'finish hosting',
    'finish hosting',
    'finish hosting',
    'release stale role',
    'upload',
    'upload',
    'download',
    'restore',
    'restore',
    'new world',
    'back up here',
    'restore here',
    'kill',
    'session',
    'session',
    'session',
    'session',
  ],
];

/** Members who play one world in a random order, and checks that must always hold. */
class Group {
  readonly members: readonly Member[];
  /**
   * The log that is printed with a violation. Its length also names new parts, so part "12" was
   * made when the story had 12 entries.
   */
  readonly story: string[] = [];
  /**
   * Parts that #check must find somewhere: in the cloud, in a backup, set aside, or in the world
   * of a member.
   */
  readonly #played = new Set<string>();
  /**
   * Parts that an upload has reported as sent. For these, a copy in the world of a member is not
   * enough.
   */
  readonly #uploaded = new Set<string>();
  /** Parts that a member has chosen to continue without. Backups still have them. */
  readonly #abandoned = new Set<string>();
  /** Parts that a restore has undone. They may return only after a member has chosen them. */
  #rolledBack: readonly string[] = [];
  /**
   * The first violation seen between two checks. It is kept here until #check throws it together
   * with the story.
   */
  #violation = '';
  readonly #random: (sides: number) => number;

  constructor(
    readonly world: string,
    emails: readonly string[],
    seed: number,
  ) {
    this.#random = seededRandom(seed);
    // The seed is part of the folder name, so groups with different seeds do not share user data.
    // The callback lets a member report a change, on which the whole group is looked at.
    this.members = emails.map(
      (email, index) =>
        new Member(program, join(place, `${seed}-${email}`), email, world, index === 0, () =>
          this.#checkSingleHost(),
        ),
    );
    allMembers.push(...this.members);
  }

  #checkSingleHost(): void {
    const hosts = this.members.filter(({ isGameOn }) => isGameOn);
    // ||= keeps the earliest finding, as later ones may only follow from it.
    if (hosts.length > 1) this.#violation ||= `two hosts: ${hosts.map(({ email }) => email)}`;
  }

  #newerThan = async (parts: readonly string[]): Promise<readonly string[]> =>
    (await versionIn(this.world)).filter((part) => !parts.includes(part));

  async #start(member: Member): Promise<void> {
    // Undefined on the first try. A refusal for unsent play sets it and leads to a second try, and
    // any error after that is thrown, so the loop cannot go on forever.
    let choice: 'local' | 'cloud' | undefined;
    for (;;) {
      try {
        const holds = partsOf((await member.command('start', choice)) ?? '');
        const missing = async () =>
          (await this.#newerThan(holds)).filter((part) => !this.#abandoned.has(part));
        // An upload that is already running may replace these parts, and keeps them as a backup.
        const hasNewest = async () => expect(await missing()).toEqual([]);
        // When waiting succeeds, nothing is lost. When it times out, missing is asked once more,
        // so the message names what is absent at that moment.
        const lost = await vi.waitFor(hasNewest).then(() => [], missing);
        if (lost.length) this.#violation ||= `${member.email} starts without ${lost} and was not asked`;
        return;
      } catch (error) {
        // Only the question about unsent play is answered here. Other refusals and failures go to
        // the caller, where a random run writes them into its story.
        if (choice || !(error instanceof Refusal) || error.code !== 'unsentPlay') throw error;
        choice = this.#random(2) ? 'local' : 'cloud';
        this.story.push(`  chooses ${choice}`);
        if (choice === 'cloud') continue;
        // By keeping the local world, the member accepts that parts undone by a restore may
        // return, and gives up the newer parts in the cloud. With "3 5" here and "3 4" in the
        // cloud, part 4 becomes abandoned.
        this.#rolledBack = [];
        for (const part of await this.#newerThan(partsOf(member.worlds().own))) this.#abandoned.add(part);
      }
    }
  }

  readonly actions: Readonly<Record<string, (member: Member) => Promise<unknown>>> = {
    start: (member) => this.#start(member),
    play: async (member) => {
      const part = `${this.story.length}`;
      // A part counts only if the command confirms it, otherwise #check would demand one that was
      // never written.
      if (await member.command('play', part)) this.#played.add(part);
    },
    stop: (member) => member.command('stop'),
    'stop and send nothing': (member) => member.command('stop', false),
    'finish hosting': (member) => member.command('finishHosting'),
    'release stale role': (member) => member.command('releaseStaleRole'),
    upload: async (member) => {
      // The answer lists what this upload contained, which may be less than the member has played
      // by now.
      for (const part of partsOf((await member.command('upload')) ?? '')) this.#uploaded.add(part);
    },
    download: (member) => member.command('download'),
    restore: (member) => this.#restore(member),
    'new world': async (member) => {
      const part = `${this.story.length}`;
      const old = await member.command('replaceWorld', part);
      // Undefined means that no world was replaced, so the new part must not be expected. An empty
      // old world still counts as replaced.
      if (old === undefined) return;
      // The member has deleted these unsent parts on purpose.
      for (const thrownAway of partsOf(old)) this.#played.delete(thrownAway);
      this.#played.add(part);
    },
    'back up here': (member) => member.command('backUp'),
    'restore here': (member) => this.#restoreHere(member),
    kill: (member) => member.kill(),
    // A whole evening in the right order, which single random actions seldom produce. The stop
    // sends nothing in one case of three.
    session: async (member) => {
      await this.#start(member);
      await this.actions.play?.(member);
      await member.command('stop', this.#random(3) > 0);
      await member.command('finishHosting');
    },
  };

  async #restore(member: Member): Promise<void> {
    if (member.isGameOn) await member.command('stop');
    if (this.#random(2)) await member.command('nameVersion');
    // Reading the time as text keeps digits below a millisecond, which a Date would cut off. The
    // operator #>>'{}' takes the JSON quotes away.
    const backups = await cloud.query<{ readonly time: string }>(
      `select to_json("timestamp")#>>'{}' as time from backups where server_id = $1 order by 1`,
      [this.world],
    );
    // Without backups the index is 0, the lookup finds nothing, and the empty object leaves time
    // undefined, so the restore ends here.
    const { time } = backups[this.#random(Math.max(1, backups.length))] ?? {};
    if (!time) return;
    this.story.push(`  to ${time}`);
    const before = await versionIn(this.world);
    // Cleared before the command, so a restore that fails leaves no expectation behind. After a
    // success, "3 7 9" before and "3 7" at the chosen time make 9 a part that must not come back
    // unasked.
    this.#rolledBack = [];
    await member.command('restore', time);
    const after = await versionIn(this.world, time);
    this.#rolledBack = before.filter((part) => !after.includes(part));
  }

  /** The member discards unsent changes. Parts from the cloud must remain, at least in a backup. */
  async #restoreHere(member: Member): Promise<void> {
    // Starts as the member's present world, because a command that fails may already have replaced
    // it. Only an answer of undefined or null says that nothing was replaced.
    let replaced: string | undefined = member.worlds().own;
    try {
      replaced = await member.command('restoreBackup');
    } finally {
      if (replaced != null) {
        const newest = await versionIn(this.world);
        for (const part of partsOf(replaced)) {
          this.#abandoned.add(part);
          // Parts that the cloud does not hold were unsent, and the member gave them up. With "4
          // 8" replaced and only 4 in the cloud, 8 is no longer expected, while 4 must still be
          // found.
          if (!newest.includes(part)) this.#played.delete(part);
        }
        // The restored world may lack parts of the newest version, so a later start without them
        // is no violation.
        for (const part of newest) this.#abandoned.add(part);
        this.#rolledBack = [];
      }
    }
  }

  async #runRandomAction(): Promise<void> {
    const member = this.members[this.#random(this.members.length)] as Member;
    if (!member.isUp) {
      this.story.push(`${member.email} boots`);
      await member.boot();
      return;
    }
    const name = WEIGHTED_ACTIONS[this.#random(WEIGHTED_ACTIONS.length)] ?? '';
    this.story.push(`${member.email}: ${name}`);
    // A failed action is only noted, since refusals are normal under faults. This also means that
    // a promise in #pending does not reject, and waiting for it is enough.
    const action = this.actions[name]?.(member).then(
      () => this.story.push(`  ${member.email}: done`),
      (error: Error) => this.story.push(`  ${member.email} ${name}: ${error.message}`),
    );
    // Some actions run at the same time as the next one.
    if (this.#random(4) > 0) await action;
    else this.#pending.push(action);
  }
  readonly #pending: unknown[] = [];

  async step(): Promise<void> {
    const fault = this.#random(5) === 0 ? FAULTS[this.#random(FAULTS.length)] : undefined;
    if (fault) {
      const [standIn, behaviour] = fault;
      this.story.push(`fault: ${JSON.stringify(behaviour)}`);
      standIn.behave(behaviour);
    }
    await this.#runRandomAction();
    if (fault) {
      // Actions left over from earlier steps have to end too, so that the fault covers them
      // completely and is gone before the next step.
      await Promise.all(this.#pending.splice(0));
      cloud.behave();
      web.behave();
      this.story.push('faults end');
    }
    if (this.#random(8) === 0) {
      this.story.push('late requests arrive');
      await cloud.catchUp();
      await web.catchUp();
    }
    // Two steps of three end without a check. Before the others, running actions must finish,
    // because #check compares folders and several queries that should not change in between.
    if (this.#random(3) > 0) return;
    await Promise.all(this.#pending.splice(0));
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
      // Taken before the members' own worlds are added to kept, and this order matters: an
      // uploaded part that survives only in a member's own world counts as lost from the cloud.
      // Lost play is judged afterwards, with those worlds included.
      const unsafe = [...this.#uploaded].filter((part) => !kept.has(part));
      for (const { own } of copies) for (const part of partsOf(own)) kept.add(part);
      const lost = [...this.#played].filter((part) => !kept.has(part));
      const newest = await versionIn(this.world);
      const undone = this.#rolledBack.filter((part) => newest.includes(part));
      if (undone.length) this.#violation = `a restore was undone without asking a member: ${undone}`;
      if (unsafe.length) this.#violation = `uploaded, but lost: ${unsafe}`;
      // The last assignment wins, so lost play is reported in preference to the two findings
      // above.
      if (lost.length) this.#violation = `played, but lost: ${lost}`;
    }
    if (this.#violation) throw new Error(`${this.#violation}\n${this.#recentStory()}`);
  }

  /** Each member downloads the world and plays once. */
  async begin(): Promise<void> {
    // One after the other, as a world has a single host and the next member should start from what
    // the previous one has sent.
    for (const member of this.members) {
      await member.boot();
      await this.#start(member);
      await this.actions.play?.(member);
      await member.command('stop');
      await member.command('finishHosting');
    }
  }

  #recentStory = () => this.story.slice(-60).join('\n');

  /** After all faults are gone, each member must be able to host in turn. */
  async end(): Promise<void> {
    // The order counts: running actions end, faults are lifted, and held requests arrive before
    // anybody is asked to host. Otherwise a late request could disturb the final turns.
    await Promise.all(this.#pending.splice(0));
    cloud.behave();
    web.behave();
    await cloud.catchUp();
    await web.catchUp();
    for (const member of this.members) {
      if (!member.isUp) await member.boot();
      await member.command('stop');
    }
    // A loop of its own, because the first member may start only when none of the others still
    // holds the role.
    for (const member of this.members) await this.#waitUntilIdle(member);
    for (const member of this.members) {
      await this.#start(member);
      expect(member.isGameOn).toBe(true);
      await this.actions.play?.(member);
      await member.command('stop');
      await this.#waitUntilIdle(member);
      await this.#check();
    }
  }

  async #waitUntilIdle(member: Member): Promise<void> {
    await member.command('releaseStaleRole');
    // Each try sends finishHosting again, so the polling itself moves the work forward until the
    // answer is "idle".
    const isIdle = async () => expect(await member.command('finishHosting')).toBe('idle');
    await vi.waitFor(isIdle, { timeout: 20_000, interval: 50 }).catch(() => {
      throw new Error(
        `${member.email} does not release the host role\n${this.#recentStory()}\n${member.output}`,
      );
    });
  }
}

it.each([2, 3])(
  '%i members never host at the same time or lose changes, whatever crashes and answers are lost',
  async (count) => {
    const emails = EMAILS.slice(0, count);
    // The number of members goes into the seed, so the two runs differ in order and in folders: a
    // SEED of 1 gives 102 and 103.
    const group = new Group(await addSharedWorld(cloud, ...emails), emails, SEED * 100 + count);
    await group.begin();
    for (let step = 0; step < STEPS; step++) await group.step();
    await group.end();
  },
  60_000 + STEPS * 2000,
);

const open = (email: string, computer: string, world: string): Promise<Member> => {
  // The folder is named after the computer and not the account, so one account can be opened on
  // two computers. No callback is passed, as these tests check the host themselves.
  const member = new Member(program, join(place, computer), email, world, email === EMAILS[0]);
  allMembers.push(member);
  return member.boot();
};

/** The requests of an evening that change something or transfer files, by the routes of the stand-ins. */
const STEPS_OF_AN_EVENING: readonly (readonly [HostedBackend | typeof web, route: string, path: RegExp])[] = [
  [cloud, ROLE, /^PATCH /],
  [web, 'POST /api/cloud/presign-download', /presign-download$/],
  [web, 'GET /objects/*', /^GET .*objects/],
  [web, 'POST /api/cloud/presign-upload', /presign-upload$/],
  [web, 'PUT /objects/*', /^PUT /],
  [web, POST, /postsign-upload$/],
];

it.each(['is refused', 'gets no answer', 'is the last one of a crashing computer'])(
  'no evening is lost when any request of it %s',
  async (fault) => {
    const [owner = '', friend = ''] = EMAILS;
    const world = await addSharedWorld(cloud, owner, friend);
    // Hides the temporary folder of the same name within this test. It is only a prefix for the
    // computers, and open still uses the outer one.
    const place = fault.replaceAll(' ', '-');
    const members = await Promise.all([open(owner, `${place}-1`, world), open(friend, `${place}-2`, world)]);
    const evenings: string[] = [];
    const count = (standIn: HostedBackend | typeof web, path: RegExp) =>
      standIn.requests.filter((request) => path.test(`${request.method} ${request.path}`)).length;
    const finish = (member: Member) =>
      vi.waitFor(async () => expect(await member.command('finishHosting')).toBe('idle'), { timeout: 20_000 });
    /** Plays like a user who presses Start again after a failure. */
    const host = async (member: Member, evening: string) => {
      const start = () => member.command('start');
      // The expected text is the whole history in order: after two quiet evenings it is "quiet
      // quiet ". A second failure in a row is not caught.
      expect(await start().catch(start)).toBe(evenings.map((one) => `${one} `).join(''));
      await member.command('play', evening);
      // Noted only after play has answered, so an evening that broke off while starting is not
      // expected later.
      evenings.push(evening);
      await member.command('upload').catch(() => {}); // repeated after the game
      await member.command('stop');
      await finish(member);
    };
    for (const member of members) await host(member, 'quiet');
    // The members take turns, so an evening starts on the computer that did not play the one
    // before and depends on what was sent.
    let turn = 0;
    for (const [standIn, route, path] of STEPS_OF_AN_EVENING) {
      standIn.requests.length = 0;
      // An undisturbed evening shows how often the request occurs. If it occurs twice, two
      // disturbed evenings follow, with after at 0 and at 1.
      await host(members[turn++ % 2] as Member, `before ${route}`.replaceAll(' ', '-'));
      const requests = count(standIn, path);
      // Without this, a pattern that matches nothing would skip the loop below and the test would
      // pass without any fault.
      expect(requests).toBeGreaterThan(0);
      for (let after = 0; after < requests; after++) {
        const member = members[turn++ % 2] as Member;
        const evening = `${route}-${after}`.replaceAll(' ', '-');
        standIn.requests.length = 0;
        if (fault === 'is refused') standIn.behave({ route, after, times: 1, refuse: 403 });
        else if (fault === 'gets no answer') standIn.behave({ route, after, times: 1, unanswered: 'done' });
        else standIn.behave({ route, after, delayMs: 60_000 });
        // Not awaited yet, because the crash has to happen in the middle of it, while the chosen
        // request hangs for longer than the wait below.
        const hosting = host(member, evening);
        if (fault.includes('crashing')) {
          let hasEnded = false;
          const ended = hosting
            .catch(() => {})
            .finally(() => {
              hasEnded = true;
            });
          // After a crash, the next evening can need fewer requests.
          await vi.waitFor(() => expect(hasEnded || count(standIn, path) > after).toBe(true), {
            timeout: 20_000,
          });
          await member.kill();
          standIn.behave();
          // The broken evening has to settle before the reboot, or its remaining commands would
          // reach the new run of the member.
          await ended;
          await member.boot();
          await finish(member);
        } else await hosting;
        standIn.behave();
      }
    }
    // Both computers must read the complete history once more, including the evenings after the
    // last fault.
    for (const member of members) await host(member, 'last');
  },
  300_000,
);

it('a game starts without an answer only on the computer that never released the host role', async () => {
  const [owner = '', friend = ''] = EMAILS;
  const world = await addSharedWorld(cloud, owner, friend);
  const [mara, ilja] = await Promise.all([open(owner, 'one', world), open(friend, 'two', world)]);
  await mara.command('start');
  await mara.command('play', 'a');
  // Killed in the middle of the game, so the host role was never given back.
  await mara.kill();
  await mara.boot();
  cloud.behave({ route: ROLE, delayMs: 60_000 });
  // One of the two is meant to fail, and allSettled keeps both outcomes.
  const [again, other] = await Promise.allSettled([mara.command('start'), ilja.command('start')]);
  cloud.behave();
  expect(again).toMatchObject({ status: 'fulfilled', value: 'a ' });
  expect(other).toMatchObject({ status: 'rejected', reason: { code: 'serviceSilent' } });
  await mara.command('stop');
  await vi.waitFor(async () => expect(await mara.command('finishHosting')).toBe('idle'), { timeout: 20_000 });
  expect(await ilja.command('start')).toBe('a ');
}, 60_000);

it('another computer of the same account takes over only after the first one has gone offline', async () => {
  const [owner = ''] = EMAILS;
  const world = await addSharedWorld(cloud, owner);
  const [desktop, laptop] = await Promise.all([open(owner, 'desktop', world), open(owner, 'laptop', world)]);
  await desktop.command('start');
  await desktop.command('play', 'a');
  await desktop.command('upload');
  // Sets when an installation was last seen, in seconds from now. At 50 the desktop still counts
  // as online and the laptop is refused, at 0 the laptop may take over.
  const setLastSeen = async (member: Member, seconds: number) =>
    cloud.query(
      `insert into user_instances (user_id, install_id, last_seen) values ($1, $2, now() + $3 * interval '1 second')
        on conflict (user_id, install_id) do update set last_seen = excluded.last_seen`,
      [userIdOf(owner), await member.command('install'), seconds],
    );
  await setLastSeen(laptop, 60);
  await setLastSeen(desktop, 50);
  await expect(laptop.command('start')).rejects.toMatchObject({ code: 'hostedElsewhere' });
  await setLastSeen(desktop, 0);
  // The answer to the takeover is lost.
  cloud.requests.length = 0;
  // Slow reads hold the takeover up long enough to set the next fault while it is still under way.
  cloud.behave({ route: 'GET /rest/v1/:name', delayMs: 300 });
  const takeover = laptop.command('start');
  await vi.waitFor(() =>
    expect(cloud.requests.some(({ path }) => path.includes('user_instances'))).toBe(true),
  );
  cloud.behave({ route: ROLE, unanswered: 'done', times: 1 });
  expect(await takeover).toBe('a ');
  cloud.behave();
  // The desktop learns from this refusal that it has lost the role, and its game ends a little
  // later.
  await expect(desktop.command('upload')).rejects.toMatchObject({ code: 'hostedElsewhere' });
  await vi.waitFor(() => expect(desktop.isGameOn).toBe(false));
}, 60_000);

it('user data copied to another computer do not include the host role', async () => {
  const [owner = ''] = EMAILS;
  const world = await addSharedWorld(cloud, owner);
  const old = await open(owner, 'old', world);
  await old.command('start');
  await old.command('play', 'a');
  await old.command('stop');
  await vi.waitFor(async () => expect(await old.command('finishHosting')).toBe('idle'), { timeout: 20_000 });
  await old.kill();
  // Copied while the member is not running, so the files are at rest. The target is the folder
  // that open uses for the computer "new".
  cpSync(join(place, 'old'), join(place, 'new'), { recursive: true, preserveTimestamps: true });
  await old.boot();
  const copy = await open(owner, 'new', world);
  expect(await old.command('start')).toBe('a ');
  await expect(copy.command('start')).rejects.toMatchObject({ code: 'hostedElsewhere' });
}, 60_000);

it('the host role is released after an upload that ends later than its game', async () => {
  const [owner = ''] = EMAILS;
  const world = await addSharedWorld(cloud, owner);
  const mara = await open(owner, 'slow', world);
  await mara.command('start');
  await mara.command('play', 'a');
  web.behave({ route: 'PUT /objects/*', delayMs: 2000 });
  const upload = mara.command('upload');
  await mara.command('note'); // by now, the upload has begun
  // This stop sends nothing, which leaves the upload already running as the only one.
  await mara.command('stop', false);
  await upload;
  web.behave();
  const readHost = () => cloud.query('select host_user_id from multihost_servers where id = $1', [world]);
  // The test does not call finishHosting here, so the member has to release the role by itself.
  await vi.waitFor(async () => expect(await readHost()).toEqual([{ host_user_id: null }]), 10_000);
}, 60_000);

it('an upload that began before a game does not count as the upload of that game', async () => {
  const [owner = ''] = EMAILS;
  const world = await addSharedWorld(cloud, owner);
  const mara = await open(owner, 'quick', world);
  await mara.command('start');
  await mara.command('play', 'a');
  web.requests.length = 0;
  web.behave({ route: 'PUT /objects/*', delayMs: 3000 });
  await mara.command('stop');
  const upload = mara.command('upload');
  // Seeing the PUT proves that the upload began before the second game. The list was emptied
  // above, so an older request cannot satisfy this.
  await vi.waitFor(() => expect(web.requests.some(({ method }) => method === 'PUT')).toBe(true), 10_000);
  expect(await mara.command('start')).toBe('a ');
  await mara.command('play', 'b');
  await mara.command('stop');
  expect(await upload).toBe('a ');
  // Part b came after that upload, so the note must still say that there is something to send.
  expect(await mara.command('note')).toMatchObject({ isPlayed: true });
}, 60_000);

it('a link in a world keeps only its own user from hosting', async () => {
  const [owner = '', friend = ''] = EMAILS;
  const world = await addSharedWorld(cloud, owner, friend);
  const [mara, ilja] = await Promise.all([open(owner, 'linked', world), open(friend, 'unlinked', world)]);
  await mara.command('start');
  await mara.command('play', 'a');
  await mara.command('upload');
  const datapacks = join(mara.folder, 'world/datapacks');
  mkdirSync(datapacks);
  symlinkSync(place, join(datapacks, 'extra'));
  await mara.command('play', 'b');
  await mara.command('stop');
  await vi.waitFor(async () => expect(await mara.command('finishHosting')).toBe('idle'), { timeout: 10_000 });

  cloud.requests.length = 0;
  await expect(mara.command('start')).rejects.toMatchObject({ code: 'sharedWorldLinked' });
  // The refusal must come before the request for the host role, or the linked world would also
  // block the friend.
  expect(cloud.requests.filter(({ method }) => method === 'PATCH')).toEqual([]);
  symlinkSync(place, join(mara.folder, 'world/poi'));
  await expect(mara.command('upload')).rejects.toMatchObject({ code: 'sharedWorldLinked' });
  await vi.waitFor(async () => expect(await mara.command('finishHosting')).toBe('idle'), { timeout: 10_000 });
  // Both parts arrived, so the link on the other computer has cost the friend neither the role nor
  // any play.
  expect(await ilja.command('start')).toBe('a b ');
}, 60_000);
