/*
 * Feeds single log lines to `extractCrashReportPath` and compares the path and file name it finds,
 * or expects undefined where a line names no crash report.
 */
import { expect, it } from 'vitest';
import { extractCrashReportPath } from './crash-reports';

const NAME = 'crash-2024-01-05_12.34.56-server.txt';

// "Profile saved as" has no crash keyword and is turned away at once. "crash-test" passes that
// first check, but no file name follows.
it.each<[line: string, filePath: string | undefined, fileName?: string]>([
  [`This crash report has been saved to: /srv/crash-reports/${NAME}`, `/srv/crash-reports/${NAME}`, NAME],
  [`Crash report saved to: './crash-reports/${NAME}'.`, `./crash-reports/${NAME}`, NAME],
  [
    `[12:34:56] [main/ERROR]: #@!@# Game crashed! Crash report saved to: #@!@# C:\\My Server\\${NAME}`,
    `#@!@# C:\\My Server\\${NAME}`,
    NAME,
  ],
  ['# /srv/my server/hs_err_pid123.log', '/srv/my server/hs_err_pid123.log', 'hs_err_pid123.log'],
  [`\x1b[31mSee crash-reports/${NAME}\x1b[m for more`, `crash-reports/${NAME}`, NAME],
  [`Have a look at ${NAME}, please`, NAME, NAME],
  ['Logs are in /srv/logs/latest.log', undefined],
  ['Profile saved as: profile.txt', undefined],
  ['crash-test dummies joined the game', undefined],
  ['', undefined],
])('finds the crash report that "%s" names: %s', (line, filePath, fileName) => {
  // Without an expected path this compares with undefined, not with an object of empty fields.
  expect(extractCrashReportPath(line)).toEqual(filePath && { filePath, fileName });
});
