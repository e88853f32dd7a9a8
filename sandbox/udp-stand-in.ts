/*
 * Answers UDP datagrams on the loopback address with whatever a given function returns, beside the
 * HTTP routes handed to the base class. Starting binds the socket before the base class starts,
 * and stopping closes both. The addresses are worked out on each reading, so they hold the real
 * port only after a start.
 */
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { type Addresses, type Routes, StandIn } from './stand-in';

/** A stand-in that answers over UDP, and optionally over HTTP. */
export class UdpStandIn extends StandIn {
  #socket: Socket | undefined;
  #port = 0;

  constructor(
    name: string,
    private readonly answer: (question: Buffer, from: RemoteInfo) => Buffer | undefined,
    private readonly addressesFor: (udp: string, url: string) => Addresses,
    routes: Routes = {},
  ) {
    super(name, routes);
  }

  override get addresses(): Addresses {
    return this.addressesFor(`127.0.0.1:${this.#port}`, this.url);
  }

  override async start(): Promise<this> {
    if (this.#socket) return this;
    const socket = createSocket('udp4');
    this.#socket = socket;
    socket.on('message', (question, from) => {
      const answer = this.answer(question, from);
      if (answer) socket.send(answer, from.port, from.address);
    });
    socket.bind(this.#port, '127.0.0.1');
    await once(socket, 'listening');
    // The first start binds port 0, which lets the system pick a free port. Keeping the number
    // makes a later start bind the same one.
    this.#port = socket.address().port;
    return super.start();
  }

  override async stop(): Promise<void> {
    this.#socket?.close();
    this.#socket = undefined;
    await super.stop();
  }
}
