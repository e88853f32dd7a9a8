/** The result of the system's ping program. */
export interface PingSummary {
  readonly sent: number;
  readonly received: number;
  readonly lossPercent: number;
  readonly avgMs?: number;
}

const NUMBER = '([\\d.]+)';
const WINDOWS = {
  sent: /Packets: Sent = (\d+)/i,
  received: /Received = (\d+)/i,
  lossPercent: /Lost = \d+ \((\d+)% loss/i,
  avgMs: /Average = (\d+)ms/i,
};
const OTHERS = {
  sent: /(\d+) packets transmitted/i,
  received: /packets transmitted, (\d+) (?:packets )?received/i,
  lossPercent: new RegExp(`${NUMBER}% packet loss`, 'i'),
  // "rtt" on Linux, "round-trip" on macOS.
  avgMs: new RegExp(`(?:rtt|round-trip) min/avg/max/\\w+ = ${NUMBER}/${NUMBER}/${NUMBER}`, 'i'),
};

/** Reads the English output of the ping program. With any other language, all packets count as lost. */
export function parsePingOutput(output: string, isWindows: boolean): PingSummary {
  const patterns = isWindows ? WINDOWS : OTHERS;
  const read = (pattern: RegExp, group = 1): number | undefined => {
    const text = pattern.exec(output)?.[group];
    return text === undefined ? undefined : Number(text);
  };
  return {
    sent: read(patterns.sent) ?? 0,
    received: read(patterns.received) ?? 0,
    lossPercent: read(patterns.lossPercent) ?? 100,
    avgMs: read(patterns.avgMs, isWindows ? 1 : 2),
  };
}
