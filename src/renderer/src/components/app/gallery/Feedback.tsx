/*
 * Shows the components that tell the user about a state or about work in progress, with fixed
 * values and no state of its own.
 */
import { Badge } from '../../ui/Badge';
import { KeyboardHint } from '../../ui/KeyboardHint';
import { Progress } from '../../ui/Progress';
import { ScrollArea } from '../../ui/ScrollArea';
import { Skeleton } from '../../ui/Skeleton';
import { Spinner } from '../../ui/Spinner';
import { StatusDot } from '../../ui/StatusDot';
import { Line, Section } from './Section';

/**
 * Two samples test tight or missing input. The long Spanish badge shares a width of `w-40` with a
 * version number, so it has to be cut off. The second progress bar gets no `value`, which stands
 * for work whose extent is unknown.
 */
export function Feedback() {
  // The scroll area needs more text than fits into `h-24`, so 20 log lines are generated. Index 0
  // gives second 10 and 0%, index 19 gives second 29 and 95%; starting at 10 keeps the seconds at
  // two digits.
  return (
    <Section title="Feedback">
      <Line label="States">
        <StatusDot state="online">Online</StatusDot>
        <StatusDot state="starting">Starting</StatusDot>
        <StatusDot state="stopping">Stopping</StatusDot>
        <StatusDot state="failed">Failed</StatusDot>
        <StatusDot state="offline">Offline</StatusDot>
      </Line>
      <Line label="Badges">
        <Badge>3/20</Badge>
        <Badge tone="accent">Current</Badge>
        <Badge tone="online">Reachable</Badge>
        <Badge tone="starting">Beta</Badge>
        <Badge tone="danger">Outdated</Badge>
        <span className="flex w-40 gap-2">
          <span>1.21.8</span>
          <Badge truncates>Proporcionado por la aplicación</Badge>
        </span>
      </Line>
      <Line label="Progress">
        <Progress label="Downloading server" value={62} />
        <Progress label="Preparing" />
        <Spinner />
      </Line>
      <Line label="Skeleton">
        <Skeleton className="size-11 rounded-xl" />
        <span className="flex flex-col gap-2">
          <Skeleton className="h-4 w-40" />
          <Skeleton className="h-3 w-24" />
        </span>
      </Line>
      <Line label="Keys">
        <KeyboardHint keys="Ctrl+Shift+K" />
      </Line>
      <Line label="Scroll area">
        <ScrollArea className="h-24 w-full rounded-lg border bg-surface">
          <pre className="p-3 font-mono text-xs/5 text-muted">
            {Array.from(
              { length: 20 },
              (_, line) => `[19:02:${line + 10}] Preparing spawn area: ${line * 5}%`,
            ).join('\n')}
          </pre>
        </ScrollArea>
      </Line>
    </Section>
  );
}
