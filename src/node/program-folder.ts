/** The folder with this system's programs among those shipped with the application; undefined for other systems. */
export const PROGRAM_FOLDER: string | undefined = {
  win32: 'win',
  darwin: 'mac',
  linux: process.arch === 'arm64' ? 'linux/arm64' : 'linux/x64',
}[process.platform as string];
