// Replaces Java for Windows: the Java of Linux does the work, and this program is its console.
import { connect } from 'node:net';

const connection = connect(Number(process.env.JAVA_BRIDGE), '127.0.0.1');
const order = { program: process.env.STAND_IN, args: process.argv.slice(2), cwd: process.cwd() };
connection.write(`${JSON.stringify(order)}\n`);
process.stdin.on('data', (text) => connection.write(text)).on('error', () => {});
process.stdin.on('end', () => connection.write('\0'));
// Like Java itself, the program continues when its output is no longer read.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
let rest = Buffer.alloc(0);
connection.on('data', (chunk) => {
  rest = Buffer.concat([rest, chunk]);
  // Each message is a letter for the stream, a length and the text; "x" contains the exit code.
  while (rest.length >= 5 && rest.length >= 5 + rest.readUInt32LE(1)) {
    const end = 5 + rest.readUInt32LE(1);
    const text = rest.subarray(5, end);
    const kind = String.fromCharCode(rest[0]);
    rest = rest.subarray(end);
    if (kind === 'x') process.exit(Number(text));
    (kind === 'e' ? process.stderr : process.stdout).write(text);
  }
});
connection.on('close', () => process.exit(1)).on('error', () => {});
