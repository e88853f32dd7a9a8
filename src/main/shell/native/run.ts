import { runProgram } from '#node/processes';

/** Runs a system tool. Throws with the tool's output when it fails. */
export async function runTool(command: string, args: readonly string[]): Promise<void> {
  const { code, stdout, stderr } = await runProgram(command, args);
  if (code !== 0) throw new Error(stderr.trim() || stdout.trim() || `${command} ended with ${code}`);
}
