/*
 * Shows the empty, loading, failed and offline states of a screen in one grid. Each is a separate
 * component that gets its texts and buttons as props, and the retry handlers are empty, so
 * pressing them changes nothing here.
 */
import { Plus } from 'lucide-react';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { FailedState } from '../../ui/FailedState';
import { LoadingState } from '../../ui/LoadingState';
import { OfflineState } from '../../ui/OfflineState';
import { Section } from './Section';

export function States() {
  // OfflineState is given only a retry handler and no texts, while FailedState takes a title, a
  // description and a second button next to its retry.
  return (
    <Section title="States of a screen" note="One sentence about the state, and a button for the next step.">
      <div className="grid grid-cols-2 gap-4">
        <EmptyState
          title="No backups yet"
          description="A backup keeps the world as it is now."
          action={
            <Button variant="soft">
              <Plus /> Create backup
            </Button>
          }
        />
        <LoadingState description="Reading the list of versions" />
        <FailedState
          title="The backups cannot be read"
          description="The folder is not there any more."
          onRetry={() => {}}
          action={<Button>Choose folder</Button>}
        />
        <OfflineState onRetry={() => {}} />
      </div>
    </Section>
  );
}
