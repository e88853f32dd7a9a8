import { onTestFinished, vi } from 'vitest';

/** Changes the platform or processor that the code under test sees, until the end of the test. */
export function mockMachine(machine: Partial<Pick<NodeJS.Process, 'platform' | 'arch'>>): void {
  for (const [name, value] of Object.entries(machine)) {
    const real = Object.getOwnPropertyDescriptor(process, name) as PropertyDescriptor;
    Object.defineProperty(process, name, { ...real, value });
    onTestFinished(() => void Object.defineProperty(process, name, real));
  }
}

const stub = (names: readonly string[], folder: string) => {
  for (const name of names) vi.stubEnv(name, folder);
};

/** Changes the user's home folder, until `vi.unstubAllEnvs`. */
export const stubHome = (folder: string) => stub(['HOME', 'USERPROFILE'], folder);

/** Changes the folder for temporary files, until `vi.unstubAllEnvs`. */
export const stubTemporaryFolder = (folder: string) => stub(['TMPDIR', 'TEMP', 'TMP'], folder);
