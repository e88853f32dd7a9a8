// Lets Java and the browser of Linux do the work of the programs for Windows in `programs`. If one of those is killed,
// its counterpart is killed too, without saving.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createServer } from 'node:net';
import { findBrowser } from '../setup.mjs';

/** Calls `begin` with the order of each caller, which is its first line, and with what the caller has sent after it. */
async function listen(begin) {
  const server = createServer((caller) => {
    let head = Buffer.alloc(0);
    caller.on('error', () => {});
    caller.on('data', function readOrder(chunk) {
      head = Buffer.concat([head, chunk]);
      const end = head.indexOf('\n');
      if (end < 0) return;
      caller.off('data', readOrder);
      const program = begin(JSON.parse(head.subarray(0, end)), caller, head.subarray(end + 1));
      for (const stream of program.stdio) stream?.on('error', () => {});
      caller.on('close', () => program.kill('SIGKILL'));
    });
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server;
}

/** Returns the variables by which the programs find the bridges. */
export async function startBridges(winePrefix) {
  const ofLinux = (text) =>
    text.replace(/([a-z]):[\\/][^"]*/gi, (path, drive) => {
      const place = path.slice(2).replaceAll('\\', '/');
      // Java separates paths by colons, so the link "c:" cannot be used.
      return drive.toLowerCase() === 'z' ? place : `${winePrefix}/drive_${drive.toLowerCase()}${place}`;
    });

  /** Runs the script beside the program for Windows, if there is one, instead of the Java of this computer. */
  const java = await listen(({ program, args, cwd }, caller, typed) => {
    const script = ofLinux(program).replace(/\.exe$/, '');
    const [command, ...given] = existsSync(script) ? ['bash', script] : ['java'];
    const game = spawn(command, [...given, ...args.map(ofLinux)], { cwd: ofLinux(cwd) });
    const tell = (kind, text) => {
      const head = Buffer.alloc(5, kind);
      head.writeUInt32LE(Buffer.byteLength(text), 1);
      caller.write(Buffer.concat([head, Buffer.from(text)]));
    };
    const type = (text) =>
      text.at(-1) === 0 ? game.stdin.end(text.subarray(0, -1)) : game.stdin.write(text);
    type(typed);
    caller.on('data', type);
    game.stdout.on('data', (text) => tell('o', text));
    game.stderr.on('data', (text) => tell('e', text));
    game.on('error', (error) => tell('e', error.message));
    game.on('close', (code) => tell('x', String(code ?? 1)));
    return game;
  });

  const browser = await listen(({ args }, caller, sent) => {
    const profile = (arg) => (arg.startsWith('--user-data-dir=') ? ofLinux(arg) : arg);
    const switches = ['--headless=new', '--window-size=1280,800', '--no-sandbox', '--disable-gpu'];
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'];
    const child = spawn(findBrowser(), [...args.map(profile), ...switches], { stdio });
    child.stdio[3].write(sent);
    caller.pipe(child.stdio[3]);
    child.stdio[4].pipe(caller);
    return child;
  });

  return { JAVA_BRIDGE: String(java.address().port), CHROME_BRIDGE: String(browser.address().port) };
}
