import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';

/** An invisible screen with a window manager, to test and measure real windows. */
export class VirtualDisplay {
  private constructor(
    readonly name: string,
    private readonly programs: readonly ChildProcess[],
  ) {}

  static async start(): Promise<VirtualDisplay> {
    // Xvfb writes the free display number to this file descriptor.
    const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x800x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    const [number] = await once(server.stdio[3] as NodeJS.ReadableStream, 'data');
    const name = `:${String(number).trim()}`;
    const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: name } });
    await once(manager, 'spawn');
    return new VirtualDisplay(name, [manager, server]);
  }

  async stop(): Promise<void> {
    for (const program of this.programs) {
      const exited = once(program, 'exit');
      if (program.exitCode === null && program.kill()) await exited;
    }
  }
}
