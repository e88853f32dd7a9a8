import { runProgram } from '#node/processes';

/** Runs one of the system's tools and fails with what it says when it does. */
export async function runTool(command: string, args: readonly string[]): Promise<void> {
  const { code, stdout, stderr } = await runProgram(command, args);
  if (code !== 0) throw new Error(stderr.trim() || stdout.trim() || `${command} ended with ${code}`);
}
