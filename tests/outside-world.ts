import { join } from 'node:path';
import { writeServicesFile } from '../sandbox/services-file';
import type { StandIn } from '../sandbox/stand-in';
import { connectivity } from '../sandbox/stand-ins/connectivity';
import { javaVendor } from '../sandbox/stand-ins/java-vendor';
import { minecraft } from '../sandbox/stand-ins/minecraft';
import { nameServer } from '../sandbox/stand-ins/name-server';
import type { TestUser } from './application';

/** The outside services that a player needs to create a vanilla server, and others that a test adds. */
export class OutsideWorld {
  private constructor(
    readonly vendor: StandIn,
    /** The environment variables that point the application to these services. */
    readonly env: NodeJS.ProcessEnv,
    private readonly standIns: readonly StandIn[],
  ) {}

  static async start(user: TestUser, others: readonly StandIn[] = []): Promise<OutsideWorld> {
    const vendor = minecraft();
    const java = await javaVendor();
    // The test computer may be offline, and the application would tell the user.
    const standIns = [connectivity(), nameServer(), vendor, java, ...others];
    await Promise.all(standIns.map((standIn) => standIn.start()));
    const services = join(user.home, 'services.json');
    writeServicesFile(standIns, services);
    return new OutsideWorld(vendor, { ...java.environment(), VEZORIVARIVE_SERVICES: services }, standIns);
  }

  async stop(): Promise<void> {
    await Promise.all(this.standIns.map((standIn) => standIn.stop()));
  }
}
