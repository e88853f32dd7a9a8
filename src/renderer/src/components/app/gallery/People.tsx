/*
 * Shows heads, avatars, addresses, signal bars and copy lines with fixed sample data, one Line for
 * each group and a narrow box for the copy lines. Nothing is stateful: the rows are mapped from
 * literal lists on each render. The lists mix names, sizes and states so that the variants can be
 * compared side by side.
 */
import { Avatar } from '../../ui/Avatar';
import { CopyableAddress } from '../../ui/CopyableAddress';
import { CopyLine } from '../../ui/CopyLine';
import { Head } from '../../ui/Head';
import { SignalBars } from '../../ui/SignalBars';
import { Line, Section } from './Section';

/**
 * The names serve as React keys, so each may stand here only once. The order matters too: indexes
 * 0 to 3, Mara to KaiTheBuilder, are shown online, and the other three offline.
 */
const PLAYERS = ['Mara', 'tobias_k', 'Juno', 'KaiTheBuilder', 'PixelPete', 'Aylin', 'kaz'];

export function People() {
  // The signal list mixes numbers, two words and undefined. Undefined cannot be told apart as a
  // key or shown as text, so it becomes the key 'unused' and the text 'not used'.
  return (
    <Section title="People and addresses">
      <Line label="Heads">
        {PLAYERS.map((name, index) => (
          <Head key={name} name={name} state={index < 4 ? 'online' : 'offline'} />
        ))}
        <Head name="Mara" size="small" />
        <Head name="Mara" size="large" state="online" />
      </Line>
      <Line label="Avatars">
        <Avatar name="Lena" state="online" />
        <Avatar name="kaz" state="offline" />
        <Avatar name="Lena" size="small" />
        <Avatar name="Lena" size="large" />
        {['Northwind', 'Bedwars', 'Harbour', 'Tobias SMP', 'Season', 'Quarry'].map((name) => (
          <Avatar key={name} square name={name} state="online" />
        ))}
      </Line>
      <Line label="Addresses">
        <CopyableAddress label="Java" address="amber-fox.joinplay.example" />
        <CopyableAddress label="Bedrock" address="amber-fox.joinplay.example" port={19132} />
      </Line>
      <Line label="Signal">
        {([24, 92, 128, 204, 400, 'testing', 'failed', undefined] as const).map((latency) => (
          <span key={latency ?? 'unused'} className="flex items-center gap-2 text-xs text-muted">
            <SignalBars latency={latency} /> {latency ?? 'not used'}
          </span>
        ))}
      </Line>
      <div className="w-80 rounded-xl border bg-surface p-1.5">
        <CopyLine label="Platform & Architecture" value="darwin (arm64)" />
        <CopyLine label="Java 21" isPath value="/Users/lena/Library/VezorIvarive/java/21/bin/java" />
      </div>
    </Section>
  );
}
