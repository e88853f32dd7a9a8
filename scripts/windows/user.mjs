// Changes the user of this process and its children. The names have letters that most languages of Windows lack.
import { mkdirSync } from 'node:fs';

const home = 'C:\\users\\Jürgen Őri';
const folders = {
  APPDATA: `${home}\\AppData\\Roaming`,
  LOCALAPPDATA: `${home}\\AppData\\Local`,
  TEMP: 'C:\\Őri', // without a blank, because the application refuses servers in folders with one
};
for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true });
Object.assign(process.env, { USERPROFILE: home, TMP: folders.TEMP, ...folders });
