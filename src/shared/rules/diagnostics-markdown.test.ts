/*
 * Checks the Markdown text made from a diagnostics report. One full report is compared almost
 * literally, and a reduced copy of it shows the wording for values that are unknown. Both tests
 * share the fixtures below, so changing a number there also changes the expected text.
 */
import { expect, it } from 'vitest';
import type { SystemDiagnosticsReport } from '../types/contract/app/diagnostics';
import { formatDiagnosticsMarkdown } from './diagnostics-markdown';

/**
 * Months count from zero, so 11 is December. The date is built in local time, as the expected
 * 09:05:07 is, which keeps the test independent of the computer's time zone. The single digits
 * show that hours, minutes and seconds are padded.
 */
const at = new Date(2026, 11, 21, 9, 5, 7);
/**
 * With an empty code and correlation id, the entry is expected without those parts, as in
 * "[SERVER]: Failure 14". Fields in `more` replace the defaults.
 */
const failure = (id: number, more = {}) => ({
  id: `err-${id}`,
  correlationId: '',
  timestamp: at.getTime(),
  isoTime: at.toISOString(),
  category: 'SERVER',
  code: '',
  message: `Failure ${id}`,
  appVersion: '1.4.0',
  os: 'Linux',
  ...more,
});
/**
 * The figures show rounding to one decimal: 12.34 becomes 12.3, 14.06 becomes 14.1, and 10 is
 * written as 10.0.
 */
const ping = {
  dc: 'FRA',
  dc_id: 1,
  region: 'eu',
  serverIp: '',
  clientIp: '',
  latencyMin: 10,
  latencyMax: 14.06,
  latencyAvg: 12.34,
  latencyJitter: 1,
  clientIpChanged: false,
};
const lobby = {
  id: 'a',
  name: 'Lobby',
  status: 'online',
  serverType: 'paper',
  engineName: 'Paper',
  engineVersion: 'Build #12',
  gameVersion: '1.21.1',
  onlinePlayers: ['Ana', 'Ben'],
  playerCount: 2,
  ramMb: 2048,
  isModpack: false,
};

/**
 * Sizes are divided by 1024: 8192 MB gives 8.0 GB and 16000 MB gives 15.6 GB. The disk has free
 * bytes but no total, so its total reads "Unknown". The line break and backticks in `lastError`
 * would break the inline code around it; the text is expected as "no 'way'". Asia has the same
 * latencies as Europe but also an error, so Europe has to be the best region.
 */
const report: SystemDiagnosticsReport = {
  app: {
    name: 'VezorIvarive',
    version: '1.4.0-Beta.2',
    buildChannel: 'beta',
    shellVersion: 'Chrome/131.0',
    runtimeVersion: '20.20.2',
    webEngineVersion: 'Unknown',
  },
  os: {
    platform: 'linux',
    type: 'Linux',
    release: '6.8.0',
    arch: 'x64',
    distro: 'Ubuntu 24.04',
    uptimeSeconds: 9,
  },
  cpu: { model: 'Ryzen 5', cores: 12, speedMHz: 3600 },
  memory: { totalMb: 16000, freeMb: 8192, usedMb: 7808, availableMb: 9000 },
  storage: { defaultServerDirectory: '~/VezorIvarive', freeBytes: 5 * 1024 ** 3 },
  java: {
    defaultJavaPath: '/usr/bin/java',
    defaultJavaVersion: '21.0.4',
    installations: [
      { path: '/usr/bin/java', version: '21.0.4', majorVersion: 21, isDefault: true, isQuorlJava: false },
      { path: '~/java/17', version: '17.0.9', majorVersion: 17, isDefault: false, isQuorlJava: true },
    ],
  },
  playitPing: {
    anycast: ping,
    results: { Asia: { ...ping, error: 'timeout' }, Europe: ping },
    testedAt: '2026-12-21T08:00:00.000Z',
  },
  playit: { isRunning: true, pid: 77, agentId: 'ag-1', tunnelCount: 2, lastError: 'no\n`way`' },
  servers: { totalConfigured: 3, runningCount: 1, runningServers: [lobby], allServers: [lobby] },
  recentErrors: [
    failure(0, { code: 'E1', correlationId: 'cid-1', redactedStack: 'Error: x\n at y' }),
    ...Array.from({ length: 19 }, (_, index) => failure(index + 1)),
  ],
  timestamp: at.toISOString(),
};

it('writes a full report', () => {
  // The locale is fixed, since the order of day and month in the "Generated" line depends on it.
  const text = formatDiagnosticsMarkdown(report, 'en-GB');
  const lines = text.split('\n');
  // The last 14 lines are cut off here: they are failures 1 to 14 with one line each. Failure 0
  // stays in the comparison because it has a code, a correlation id and a stack, of which only the
  // first line is kept.
  expect(lines.slice(0, -14).join('\n')).toBe(`## VezorIvarive System Diagnostics Report
> Generated: 21/12/2026, 09:05:07

### Application
- **App Version:** \`1.4.0-Beta.2\` (beta) | **Update Channel:** \`beta\`
- **Shell:** \`Chrome/131.0\` | **Runtime:** \`20.20.2\` | **Web engine:** \`Unknown\`

### Operating System
- **OS:** Ubuntu 24.04 (\`x64\`)
- **Platform:** \`linux\` | **Kernel:** \`6.8.0\`

### Hardware & Specs
- **CPU:** Ryzen 5 (12 logical cores)
- **System RAM:** Free: \`8.0 GB (8192 MB)\` / Total: \`15.6 GB (16000 MB)\`
- **Storage Directory:** \`~/VezorIvarive\`
- **Disk Space:** Free: \`5.0 GB\` / Total: \`Unknown\`

### Java Environment
- **Default / Active Java:** \`Java 21.0.4\` (/usr/bin/java)
- **Detected Runtimes:**
  - Java 21 (\`21.0.4\`): \`/usr/bin/java\`
  - Java 17 (\`17.0.9\`) [Managed]: \`~/java/17\`

### Playit Tunnel Service
- **Status:** \`Running\` (PID: \`77\`)
- **Agent ID:** \`ag-1\`
- **Account Status:** \`guest\` | **Active Tunnels:** \`2\`
- **Service Error / Stderr:** \`no 'way'\`

### Playit Ping (HTTP estimate)
- Global Anycast: 12.3 ms avg, 10.0–14.1 ms, jitter ±1.0 ms (POP: FRA)
- Best region: Europe — 12.3 ms avg, 10.0–14.1 ms, jitter ±1.0 ms
- Tested: 2026-12-21T08:00:00.000Z

### Minecraft Servers
- **Configured Servers:** 3 | **Running:** 1
- **Running Servers:**
  - **Lobby** (\`online\`): Paper (Build #12) | MC \`1.21.1\` | Players: \`2\` (Ana, Ben) | RAM: \`2048 MB\`

### Recent Failures & Correlation IDs
- \`09:05:07\` [SERVER] (\`E1\`) | CID: \`cid-1\`: Failure 0
  - *Stack:* \`Error: x\``);
  // Of the 20 failures only the first 15 are written, numbers 0 to 14, so the text ends with
  // Failure 14.
  expect(lines.at(-1)).toBe('- `09:05:07` [SERVER]: Failure 14');
});

it('marks unknown values', () => {
  // The spread comes first, so that the sections after it replace those of the full report;
  // `playitPing` has to be set to undefined explicitly, or the old results would remain.
  const text = formatDiagnosticsMarkdown({
    ...report,
    storage: { defaultServerDirectory: '~/VezorIvarive' },
    java: { installations: [] },
    playitPing: undefined,
    playit: { isRunning: false, tunnelCount: 0 },
    servers: { totalConfigured: 0, runningCount: 0, runningServers: [], allServers: [] },
    recentErrors: [],
  });
  for (const line of [
    '- **Disk Space:** Free: `Unknown` / Total: `Unknown`',
    '- **Default / Active Java:** Not detected on system PATH',
    '- **Detected Runtimes:** None discovered',
    '- **Status:** `Stopped / Offline`',
    '- **Agent ID:** Not registered / None',
    '- **Service Error:** None',
    '- Global Anycast: Not tested',
    '- Best region: Not available',
    '- Tested: Not tested',
    '- **Running Servers:** No servers currently running',
    '- **Recorded Failures:** None',
  ]) {
    // Splitting makes this a comparison with whole lines; on the unsplit text, a line with
    // something added at its end would still pass.
    expect(text.split('\n')).toContain(line);
  }
});
