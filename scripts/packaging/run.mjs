import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const execute = promisify(execFile);

/** Runs a program to its end. If it fails, the error contains its output. */
export async function run(program, args, options) {
  try {
    return await execute(program, args, { maxBuffer: 1 << 26, ...options });
  } catch (error) {
    const lastLines = [error.stdout, error.stderr].join('\n').trim().split('\n').slice(-12).join('\n');
    throw new Error(`${program} failed: ${lastLines || error.message}`, { cause: error });
  }
}

export const signer = () => process.env.VEZORIVARIVE_SIGNER;

/**
 * Signs a file or an application bundle with the program named in VEZORIVARIVE_SIGNER. The owner of the
 * certificate for Windows or macOS provides that program. Without a signature, the system warns users about
 * the package.
 */
export async function signProgram(path) {
  if (signer()) await run(signer(), [path]);
}
