/*
 * Listens on a free local port and runs one Java process of Linux for each connection. The first
 * line from a caller is JSON with `args` and `cwd`; what follows is input for the game. Output
 * returns as messages of one letter, a length of four bytes and the text, where "o" is output, "e"
 * errors and "x" the exit code.
 */
import { spawn } from 'node:child_process';
import { createServer } from 'node:net';

/**
 * Runs Java for `java.mjs`. If the program on the Windows side is killed, the game is killed too, without
 * saving.
 */
export async function startJavaBridge(winePrefix) {
  // C:\srv\a.jar becomes <prefix>/dosdevices/c:/srv/a.jar. A path inside a longer argument is
  // changed too, up to the next quotation mark.
  const ofLinux = (text) =>
    text.replace(/([a-z]):[\\/][^"]*/gi, (path, drive) => {
      const place = path.slice(2).replaceAll('\\', '/');
      return `${winePrefix}/dosdevices/${drive.toLowerCase()}:${place}`;
    });
  const server = createServer((caller) => {
    let game;
    let head = '';
    caller.on('error', () => {});
    caller.on('close', () => game?.kill('SIGKILL'));
    caller.on('data', (chunk) => {
      // A zero byte at the end of a chunk means that the input is over; it is cut off and not
      // passed on.
      if (game) return chunk.at(-1) === 0 ? game.stdin.end(chunk.subarray(0, -1)) : game.stdin.write(chunk);
      head += chunk;
      if (!head.includes('\n')) return;
      // Input may arrive together with the order, so what follows the first line is kept for the
      // game.
      const [line, ...typed] = head.split('\n');
      const { args, cwd } = JSON.parse(line);
      const tell = (kind, text) => {
        const head = Buffer.alloc(5, kind);
        head.writeUInt32LE(Buffer.byteLength(text), 1);
        caller.write(Buffer.concat([head, Buffer.from(text)]));
      };
      game = spawn('java', args.map(ofLinux), { cwd: ofLinux(cwd) });
      game.stdin.on('error', () => {});
      game.stdin.write(typed.join('\n'));
      game.stdout.on('data', (text) => tell('o', text));
      game.stderr.on('data', (text) => tell('e', text));
      game.on('error', (error) => tell('e', error.message));
      game.on('close', (code) => tell('x', String(code ?? 1)));
    });
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server;
}
