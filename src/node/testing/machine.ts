import { onTestFinished } from 'vitest';

/** Until the end of the test, the code under test takes this computer for another one. */
export function pretend(machine: Partial<Pick<NodeJS.Process, 'platform' | 'arch'>>): void {
  for (const [name, value] of Object.entries(machine)) {
    const real = Object.getOwnPropertyDescriptor(process, name) as PropertyDescriptor;
    Object.defineProperty(process, name, { ...real, value });
    onTestFinished(() => void Object.defineProperty(process, name, real));
  }
}
