/*
 * Plays scripted steps against a real settings session and compares what it wrote, told the user,
 * left unsaved and returned. The write function only records its call and hands back a promise
 * that a later 'written' or 'refused' step settles. A script can therefore edit, reset or save
 * again in the middle of a write. Each row of the table is one such script with its expected
 * outcome.
 */
import { expect, it } from 'vitest';
import type { RecordSettings } from './record-fields';
import type { Settings, Write } from './save';
import { createSettingsSession } from './settings-session';

/**
 * The cases depend on these values: setting ram to 512 and back to 2048 leaves no change, while
 * 'hardcore' is absent here, so a change to it stays unsaved whatever its value.
 */
const STORED: Settings = {
  properties: { pvp: 'true', difficulty: 'easy', motd: 'Hi' },
  record: {
    vezorivariveContentEnabled: false,
    enableNogui: true,
    startOnAppLaunch: false,
    autoRestartOnCrash: false,
    visibility: 'invite',
    jvmText: '',
    javaPath: '/java',
    ram: 2048,
    program: { version: '1.21.1', paperBuild: 40 },
  },
};

type Step =
  | 'save'
  | 'written'
  | 'refused'
  | 'reset'
  | { readonly set: Partial<RecordSettings & Record<'pvp' | 'difficulty' | 'motd' | 'hardcore', string>> }
  /** New values from the host, also after changes by other programs. */
  | { readonly updateStored: Readonly<Record<string, string>> };

interface Outcome {
  /** The writes and the messages to the user, in order. */
  readonly sent?: readonly string[];
  /** The fields still marked as unsaved at the end. */
  readonly left?: readonly string[];
  /** The result of each save. */
  readonly saves?: readonly boolean[];
}

const isRecordSetting = (key: string) => Object.hasOwn(STORED.record, key);
/**
 * Splits the flat values of a step into the two halves that a session expects. With `wanted` true
 * it keeps the record settings, with false the rest, which count as properties.
 */
const pick = (values: object, wanted: boolean) =>
  Object.fromEntries(Object.entries(values).filter(([key]) => isRecordSetting(key) === wanted));
/**
 * Properties come first, then the record, each in the order of insertion. So EVERYTHING is left as
 * pvp, ram, program, jvmText, although it names ram before pvp.
 */
const keysOf = ({ properties, record }: Write['changes']) => [
  ...Object.keys(properties),
  ...Object.keys(record),
];

async function play(steps: readonly Step[]): Promise<Outcome> {
  const sent: string[] = [];
  const saves: Promise<boolean>[] = [];
  // Holds the callbacks of the latest write only. That is enough because the session starts a
  // write only after the one before it has succeeded, or in a new save.
  let answer: { readonly resolve: () => void; readonly reject: (problem: Error) => void } | undefined;
  const session = createSettingsSession(STORED, {
    write: ({ name, changes }) => {
      sent.push(`${name}: ${keysOf(changes).join(' ')}`);
      return new Promise<void>((resolve, reject) => {
        answer = { resolve, reject };
      });
    },
    onSaved: () => sent.push('told: saved'),
    onFailed: ({ name }) => sent.push(`told: no ${name}`),
  });
  for (const step of steps) {
    // The save is not awaited here, since it can finish only when later steps answer its writes.
    if (step === 'save') saves.push(session.save());
    else if (step === 'written') answer?.resolve();
    else if (step === 'refused') answer?.reject(new Error('no'));
    else if (step === 'reset') session.reset();
    else if ('set' in step)
      session.change({ properties: pick(step.set, false), record: pick(step.set, true) });
    else session.updateStored({ ...STORED, properties: { ...STORED.properties, ...step.updateStored } });
    // Lets the pending promise callbacks run before the next step, so the session has started its
    // next write and replaced `answer`. Without this pause, a second 'written' would settle the
    // same promise again, and the save would never end.
    await new Promise(setImmediate);
  }
  // A script has to answer every write that its saves start, otherwise this waits until the test
  // times out.
  const outcomes = await Promise.all(saves);
  return { sent, left: keysOf(session.store.getState().changes), saves: outcomes };
}

/**
 * One change for each of the four writes, deliberately not in the order of writing, so the
 * expected order can come only from the session.
 */
const EVERYTHING = { set: { ram: 4096, pvp: 'false', program: { version: '1.21.4' }, jvmText: '-Xss4M' } };

it.each<readonly [string, readonly Step[], Outcome]>([
  ['succeeds without any changes', ['save'], { saves: [true] }],
  [
    'writes the file, the record, the memory and the version',
    [EVERYTHING, 'save', 'written', 'written', 'written', 'written'],
    {
      sent: ['properties: pvp', 'record: jvmText', 'memory: ram', 'version: program', 'told: saved'],
      saves: [true],
    },
  ],
  [
    'writes nothing else when the file cannot be written',
    [EVERYTHING, 'save', 'refused'],
    {
      sent: ['properties: pvp', 'told: no properties'],
      left: ['pvp', 'ram', 'program', 'jvmText'],
      saves: [false],
    },
  ],
  [
    'writes only the remaining changes after a failure',
    [EVERYTHING, 'save', 'written', 'refused', 'save', 'written', 'written', 'written'],
    {
      sent: [
        ...['properties: pvp', 'record: jvmText', 'told: no record'],
        ...['record: jvmText', 'memory: ram', 'version: program', 'told: saved'],
      ],
      saves: [false, true],
    },
  ],
  [
    'keeps changes that the user makes during the save',
    [
      { set: { motd: 'One', pvp: 'false' } },
      'save',
      { set: { motd: 'Two', difficulty: 'hard', ram: 512 } },
      'written',
    ],
    { sent: ['properties: motd pvp', 'told: saved'], left: ['motd', 'difficulty', 'ram'], saves: [true] },
  ],
  [
    'keeps a change back to the old value while the new one is written',
    [
      { set: { pvp: 'false' } },
      'save',
      { set: { pvp: 'true' } },
      { updateStored: { pvp: 'false' } },
      'written',
    ],
    { sent: ['properties: pvp', 'told: saved'], left: ['pvp'], saves: [true] },
  ],
  [
    'gives a second save during the first one the same result',
    [{ set: { ram: 512 } }, 'save', 'save', 'refused'],
    { sent: ['memory: ram', 'told: no memory'], left: ['ram'], saves: [false, false] },
  ],
  [
    'forgets a change back to the stored value',
    [{ set: { ram: 512 } }, { set: { ram: 2048 } }, 'save'],
    { saves: [true] },
  ],
  [
    'keeps a property that the file does not contain',
    [{ set: { hardcore: 'false' } }],
    { left: ['hardcore'] },
  ],
  [
    'drops a change that another program has also made',
    [{ set: { pvp: 'false', motd: 'New' } }, { updateStored: { pvp: 'false', motd: 'Other' } }],
    { left: ['motd'] },
  ],
  ['forgets everything on reset', [EVERYTHING, 'reset', 'save'], { saves: [true] }],
])('%s', async (_, steps, outcome) => {
  // Parts that a case leaves out are expected to be empty. A case without `sent` thus also checks
  // that nothing was written and no message was shown.
  expect(await play(steps)).toEqual({ sent: [], left: [], saves: [], ...outcome });
});
