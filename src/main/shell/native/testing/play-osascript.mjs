// Acts as `osascript -l JavaScript SCRIPT`: `play-osascript.mjs LOG SCRIPT`. It runs the real script. In place of
// macOS there is one object that has every member, records its calls and knows some answers.
import { appendFileSync, readFileSync } from 'node:fs';
import { createContext, runInContext } from 'node:vm';

const [log, script] = process.argv.slice(2);
const note = (member, args) => appendFileSync(log, `${JSON.stringify({ member, args })}\n`);

/** Wraps texts and lists like the bridge does. */
const wrap = (js) => ({ js, isNil: () => js === undefined, dataUsingEncoding: () => js });
const ANSWERS = {
  isNil: () => false,
  size: { width: 512, height: 512 },
  URLs: wrap([{ path: wrap('/Users/größe/a.jar') }]),
  path: wrap('/Applications/Google Chrome.app'), // the user's default browser
  NSMakeSize: (width) => width,
  NSWorkspaceWillSleepNotification: wrap('sleep'),
  NSWorkspaceDidWakeNotification: wrap('wake'),
};
/** The user confirms the panel with "open", and the alert with its second button. */
const PRESSED = { NSOpenPanel: 1, NSAlert: 1001 };
/** Members that act when they are read. */
const VERBS = ['hide', 'unhide'];

const ASKS_TO_END = 'applicationShouldTerminate:';

let received = '';
let methods;

function anything(name, family = name) {
  return new Proxy(() => {}, {
    get(_, member) {
      if (typeof member === 'symbol' || member === 'js') return undefined;
      if (member === 'availableData') return received;
      if (member === 'runModal') return PRESSED[family];
      if (VERBS.includes(member)) note(member, []);
      return ANSWERS[member] ?? anything(member, family);
    },
    apply(_target, _self, args) {
      if (name === 'writeData') process.stdout.write(args[0]);
      else if (name === 'initWithDataEncoding') return wrap(args[0]);
      else
        note(
          name,
          args.map((argument) => argument?.js ?? (typeof argument === 'function' ? '…' : argument)),
        );
      // The user logs out.
      if (name === 'setDelegate') setImmediate(() => note('ends', [methods[ASKS_TO_END].implementation()]));
      return anything(name, family);
    },
  });
}

const $ = new Proxy(wrap, {
  get: (_, member) => (member === 'exit' ? process.exit : (ANSWERS[member] ?? anything(member))),
});
const ObjC = {
  import: () => {},
  unwrap: (value) => value.js,
  registerSubclass: (described) => {
    methods = described.methods;
  },
};
const Application = { currentApplication: () => anything('scripting') };
runInContext(readFileSync(script, 'utf8'), createContext({ $, ObjC, Application }));

const hear = (text) => {
  received = text;
  methods['inputArrived:'].implementation();
};
process.stdin
  .setEncoding('utf8')
  .on('data', hear)
  .on('end', () => hear(''));
