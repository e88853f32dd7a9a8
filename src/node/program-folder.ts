/** Where the programs for this system lie among those that come with the application; nothing for a system without any. */
export const PROGRAM_FOLDER: string | undefined = {
  win32: 'win',
  darwin: 'mac',
  linux: process.arch === 'arm64' ? 'linux/arm64' : 'linux/x64',
}[process.platform as string];
