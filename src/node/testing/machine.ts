import { onTestFinished } from 'vitest';

/** Changes the platform or processor that the code under test sees, until the end of the test. */
export function mockMachine(machine: Partial<Pick<NodeJS.Process, 'platform' | 'arch'>>): void {
  for (const [name, value] of Object.entries(machine)) {
    const real = Object.getOwnPropertyDescriptor(process, name) as PropertyDescriptor;
    Object.defineProperty(process, name, { ...real, value });
    onTestFinished(() => void Object.defineProperty(process, name, real));
  }
}
