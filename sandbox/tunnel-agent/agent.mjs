// Stands in for the tunnel service's agent: takes the same arguments, asks the stand-in service for its tunnels and
// forwards their public ports to the local ones. Like the real agent, it keeps running with an invalid key, writes a
// coloured log file and gives up when UDP is blocked.
import { createSocket } from 'node:dgram';
import { appendFileSync, readFileSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';

// The application finds the agent in the process list by this name and its arguments.
process.title = ['playit', ...process.argv.slice(2)].join(' ');

const HOST = '127.0.0.1';
const option = { type: 'string' };
const { values } = parseArgs({
  options: { 'secret-path': option, 'socket-path': option, 'log-path': option },
});
const socketPath = values['socket-path'];
let logged = '';
/**
 * Skips a text that equals the last one written, so polling several times a second leaves one line
 * per state. A state that returns after another one is logged again.
 */
function log(text, level = '\x1b[31mERROR') {
  if (text === logged) return;
  logged = text;
  const time = `\x1b[2m${new Date().toISOString()}\x1b[0m`;
  const place = '\x1b[2mplayit_agent_core::agent_control\x1b[0m\x1b[2m:\x1b[0m';
  appendFileSync(values['log-path'], `${time} ${level}\x1b[0m ${place} ${text}\n`);
}
const BLOCKED = 'Timed out while connecting to playit. Check your network/firewall';
const startedAt = Date.now();
const service = JSON.parse(readFileSync(process.env.VEZORIVARIVE_SERVICES, 'utf8')).tunnels.api;
const key = readFileSync(values['secret-path'], 'utf8').trim();

let behaviour = {};
/**
 * Leaving through `process.exit` does not remove the socket file, and a leftover file would make
 * the next agent believe that another one is running. On Windows the socket is a named pipe, which
 * has no file.
 */
const end = () => {
  if (behaviour.isStubborn) return;
  if (process.platform !== 'win32') rmSync(socketPath, { force: true });
  process.exit(0);
};
process.on('SIGTERM', end);
process.on('SIGINT', end);

/** Only one agent can listen on the socket. */
const control = createServer((connection) => connection.end());
control.on('error', () => {
  console.error('Error: Another instance is already running');
  process.exit(1);
});
control.listen(socketPath);

function forwardTcp(port, localPort) {
  const connections = new Set();
  const server = createServer((player) => {
    const game = connect(localPort, HOST);
    // Wires both directions alike: when one side fails or closes, the other is destroyed, so no
    // half of a connection remains. The error listener also keeps a reset connection from ending
    // the agent.
    for (const [one, other] of [
      [player, game],
      [game, player],
    ]) {
      connections.add(one);
      one.pipe(other);
      one.on('error', () => other.destroy());
      one.on('close', () => {
        connections.delete(one);
        other.destroy();
      });
    }
  });
  server.on('error', (error) => log(`Cannot listen on ${port}: ${error.message}`));
  server.listen(port, HOST);
  // `server.close` stops new connections but leaves existing ones open, so players of a disabled
  // tunnel must be disconnected one by one.
  return () => {
    server.close();
    for (const connection of connections) connection.destroy();
  };
}

/**
 * UDP has no connections, so each sender's address and port gets a socket of its own towards the
 * game. Answers that arrive on that socket then go back to the right player, even if two players
 * share an address.
 */
function forwardUdp(port, localPort) {
  const players = new Map();
  const outside = createSocket('udp4');
  outside.on('error', (error) => log(`Cannot listen on ${port}: ${error.message}`));
  outside.on('message', (message, from) => {
    const id = `${from.address}:${from.port}`;
    let inside = players.get(id);
    if (!inside) {
      inside = createSocket('udp4');
      inside.on('error', () => {});
      inside.on('message', (answer) => outside.send(answer, from.port, from.address));
      players.set(id, inside);
    }
    inside.send(message, localPort, HOST);
  });
  outside.bind(port, HOST);
  return () => {
    outside.close();
    for (const inside of players.values()) inside.close();
  };
}

function open({ port, portType, localPort }) {
  const closers = [
    portType !== 'udp' && forwardTcp(port, localPort),
    portType !== 'tcp' && forwardUdp(port, localPort),
  ].filter(Boolean);
  return () => {
    for (const close of closers) close();
  };
}

/**
 * Open tunnels by their whole JSON text. If just `localPort` changes, the text differs, so
 * `follow` closes the old tunnel and opens a new one. Closing comes first because both may use the
 * same public port.
 */
const opened = new Map();
function follow(tunnels) {
  const wanted = new Map(tunnels.map((tunnel) => [JSON.stringify(tunnel), tunnel]));
  for (const [id, close] of opened) {
    if (wanted.has(id)) continue;
    close();
    opened.delete(id);
  }
  for (const [id, tunnel] of wanted) if (!opened.has(id)) opened.set(id, open(tunnel));
}

/** Ends the agent after its stand-in service has gone. */
const LIFETIME_ALONE_MS = 120_000;
/**
 * Any HTTP response renews this, even a refusal, so a refused key does not start the countdown to
 * the agent's end.
 */
let lastAnswer = Date.now();
let lastMessage = '';
// The first request has no query and later ones carry `?again`, which lets the service tell a new
// agent from one that is polling.
for (let query = ''; ; query = '?again') {
  try {
    const headers = { authorization: `Agent-Key ${key}` };
    const response = await fetch(`${service}/agent${query}`, { method: 'POST', headers });
    lastAnswer = Date.now();
    const answer = await response.json();
    behaviour = answer.behaviour;
    follow(answer.tunnels);
    if (!response.ok) log(`The service refused the key: HTTP ${response.status}`);
    else if (answer.isConnected) log('agent registered', '\x1b[32m INFO');
  } catch (error) {
    log(`The service is out of reach: ${error.message}`);
    if (Date.now() - lastAnswer > LIFETIME_ALONE_MS) process.exit(0);
  }
  // Compared with `undefined` because 0 is meaningful: it blocks the agent in the first round.
  // With 1000, the agent works for about a second and then gives up.
  if (behaviour.blockedMs !== undefined && Date.now() - startedAt >= behaviour.blockedMs) {
    log(BLOCKED);
    console.error(`Error: ${BLOCKED}`);
    process.exit(1);
  }
  if (behaviour.says && behaviour.says !== lastMessage) {
    console.error(behaviour.says);
    logged = ''; // logs the next connection again
  }
  lastMessage = behaviour.says;
  // Comes after the message above, so an agent that is told to exit still prints its reason. Code
  // 0 ends it too.
  if (behaviour.exit !== undefined) process.exit(behaviour.exit);
  await sleep(200);
}
