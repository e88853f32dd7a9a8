import { spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startStandIns } from '../services-file';
import { tunnelService } from '../stand-ins/tunnel-service';
import { TUNNEL_AGENT } from '.';

interface Answer {
  readonly status: string;
  readonly data: {
    readonly id: string;
    readonly tunnels: readonly { readonly alloc: { readonly data: { readonly port_start: number } } }[];
  };
}

/** Starts the service and an agent with a new key of a premium account. */
async function open() {
  const folder = mkdtempSync(join(tmpdir(), 'sandbox-agent-'));
  const service = tunnelService();
  const stop = await startStandIns(service);
  const key = service.issueKey('premium');
  writeFileSync(join(folder, 'key'), `${key}\n`);
  // The paths are relative to the shared folder, so each further agent from `start` uses the same
  // key, log and socket as the first. The second test needs this to provoke the conflict.
  const start = () =>
    spawn(
      TUNNEL_AGENT.VEZORIVARIVE_TUNNEL_AGENT,
      ['--secret-path', 'key', '--socket-path', 'socket', '--log-path', 'log'],
      { cwd: folder },
    );
  const agent = start();
  // SIGKILL, because the agent can be configured to ignore SIGTERM. The folder goes last, after
  // its users have stopped.
  onTestFinished(async () => {
    agent.kill('SIGKILL');
    await stop();
    rmSync(folder, { recursive: true, force: true });
  });
  const ask = async (path: string, body: object = {}) => {
    const headers = { authorization: `Agent-Key ${key}` };
    const response = await fetch(service.url + path, { method: 'POST', headers, body: JSON.stringify(body) });
    return (await response.json()) as Answer;
  };
  return { service, key, agent, start, ask, logged: () => readFileSync(join(folder, 'log'), 'utf8') };
}

/**
 * Returns what comes back for `hello`, and rejects after 300 ms of silence or on a connection
 * error. Callers use both outcomes: they retry until it succeeds, or expect the rejection once a
 * tunnel is disabled.
 */
async function echo(protocol: 'tcp' | 'udp', port: number): Promise<string> {
  if (protocol === 'udp') {
    const socket = createSocket('udp4');
    try {
      socket.send('hello', port, '127.0.0.1');
      const [answer] = await once(socket, 'message', { signal: AbortSignal.timeout(300) });
      return String(answer);
    } finally {
      socket.close();
    }
  }
  const socket = connect(port, '127.0.0.1');
  try {
    socket.write('hello');
    return String((await once(socket, 'data', { signal: AbortSignal.timeout(300) }))[0]);
  } finally {
    socket.destroy();
  }
}

test('players reach local ports through the public addresses while the tunnels are enabled', async () => {
  const { ask, service, key } = await open();
  const tcp = createServer((socket) => socket.on('error', () => {}).pipe(socket));
  await once(tcp.listen(0, '127.0.0.1'), 'listening');
  const { port } = tcp.address() as AddressInfo;
  const udp = createSocket('udp4', (message, from) => udp.send(message, from.port, from.address));
  // Uses the TCP server's port number for UDP as well, because the tunnel has a single
  // `local_port` for both protocols.
  await once(udp.bind(port, '127.0.0.1'), 'listening');
  onTestFinished(() => void [tcp.close(), udp.close()]);

  const raw = {
    name: 'Both',
    protocol: { type: 'raw-ports', details: { port_type: 'both', port_count: 1 } },
    endpoint: { type: 'region', details: { region: 'europe', port: null } },
  };
  const created = await vi.waitFor(async () => {
    const answer = await ask('/v1/tunnels/create', raw);
    expect(answer.status).toBe('success'); // "AgentVersionTooOld" until the agent has connected
    return answer;
  }, 10_000);
  const tunnel_id = created.data.id;
  await ask('/tunnels/update', { tunnel_id, local_port: port, enabled: true });
  // The order of these two calls matters: the first listing is expected to be pending and the next
  // one to have the port. Another listing in between would disturb that.
  const [unready] = (await ask('/tunnels/list', { tunnel_id })).data.tunnels;
  expect(unready?.alloc).toEqual({ status: 'pending' });
  const [ready] = (await ask('/tunnels/list', { tunnel_id })).data.tunnels;
  const publicPort = ready?.alloc.data.port_start ?? 0;
  for (const protocol of ['tcp', 'udp'] as const) {
    await vi.waitFor(async () => expect(await echo(protocol, publicPort)).toBe('hello'), 5000);
  }
  await ask('/tunnels/enable', { tunnel_id, enabled: false });
  await vi.waitFor(() => expect(echo('tcp', publicPort)).rejects.toThrow(), 5000);
  // Disabling closes the ports but keeps the tunnel in the account.
  expect(service.account(key).tunnels).toHaveLength(1);
});

test('an agent keeps running with a refused key, prevents a second one, and ends as configured', async () => {
  const { service, key, agent, start, logged } = await open();
  // The agent starts listening on its socket before its first request. Once the service has seen
  // that request, a second agent should find the socket taken.
  await vi.waitFor(() => expect(service.requests).toHaveLength(1), 5000);
  const second = start();
  expect(String((await once(second.stderr, 'data'))[0])).toContain('Another instance is already running');
  service.revoke(key);
  await vi.waitFor(() => expect(logged()).toContain('refused the key'), 5000);
  expect(agent.exitCode).toBeNull();
  agent.kill();
  // Code 0 with no signal shows that the agent handled SIGTERM itself; a process killed by it
  // would give `[null, 'SIGTERM']`. Its handler also frees the socket for the third agent.
  expect(await once(agent, 'exit')).toEqual([0, null]);

  // Set before the start, so the third agent should get its exit code with the first answer.
  service.settings.agent = { exit: 3, says: 'control session expired' };
  const third = start();
  expect(await once(third, 'exit')).toEqual([3, null]);
});
