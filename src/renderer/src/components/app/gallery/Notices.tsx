/*
 * Renders the samples of Notice in its forms: a strip across the top, boxes in a grid, and a foot
 * inside a Card. Together they cover the tones warning, error and success, one notice without a
 * tone, and notices with and without a button or a way to dismiss them. The dismiss handlers are
 * empty and no state is kept here, so the component renders the same elements each time.
 */
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Card } from '../../ui/Card';
import { Notice } from '../../ui/Notice';
import { Section } from './Section';

export function Notices() {
  // The strip has to stay the first child: its wrapper's negative margins (-mx-4 -mt-4) cancel the
  // p-4 of Section's card, so it reaches the card's edges, and overflow-hidden with rounded-t-xl
  // clips it to the corners.
  return (
    <Section
      title="Notices"
      note="Placed beside the element that they are about, with a button that solves the problem."
    >
      <div className="-mx-4 -mt-4 overflow-hidden rounded-t-xl">
        <Notice
          form="strip"
          tone="warning"
          title={
            <>
              <Badge tone="starting">Notice</Badge> Friends and invites pause tonight
            </>
          }
          action={<Button size="small">Details</Button>}
          onDismiss={() => {}}
        >
          Maintenance from 22:00 to 22:30. Your own servers keep running.
        </Notice>
      </div>
      <div className="grid grid-cols-2 gap-3">
        <Notice tone="warning" title="Potential Version Mismatch">
          <p>The selected version (1.21.8) is different from the world's version (1.20.4).</p>
          <p className="text-muted">Note: If the world is a snapshot, select the version yourself.</p>
        </Notice>
        <Notice tone="error" title="Server Not Reachable" action={<Button variant="main">Guide</Button>}>
          <p className="text-muted">Players outside your network may be unable to join.</p>
        </Notice>
        <Notice tone="success" title="State Synced" onDismiss={() => {}}>
          <p>You have the latest version.</p>
        </Notice>
        <Notice title="Please restart the app">
          <p className="text-muted">The beta version comes with the next start.</p>
        </Notice>
      </div>
      <Card className="max-w-96">
        <p className="p-4 font-medium">Java 21.0.5</p>
        <Notice form="foot" tone="warning" title="Java Compatibility Error">
          <p>Compatible with Java 8-17. (Current: Java 21)</p>
          <p className="text-muted">Press and hold the next button to ignore this warning.</p>
        </Notice>
      </Card>
    </Section>
  );
}
