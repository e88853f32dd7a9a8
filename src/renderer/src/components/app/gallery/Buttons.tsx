/*
 * Shows the button components side by side in their variants, states and sizes. The first three
 * rows are drawn from `VARIANTS`, so an entry added there appears as normal, loading and disabled;
 * the other rows are written out by hand. Only the start button changes its state, through
 * `isLoading`.
 */
import { Archive, Gamepad2, Play, Plus, RotateCw, Square, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button, type ButtonProps } from '../../ui/Button';
import { ButtonWithReason } from '../../ui/ButtonWithReason';
import { IconButton } from '../../ui/IconButton';
import { Line, Section } from './Section';

/**
 * Each pair holds a variant and its text. `NonNullable` removes undefined from the optional
 * `variant` prop, so each entry must name a variant and a misspelt one does not compile. The
 * variant is also the React key, so it may appear only once.
 */
const VARIANTS: readonly (readonly [NonNullable<ButtonProps['variant']>, string])[] = [
  ['main', 'Create server'],
  ['soft', 'Join'],
  ['plain', 'Show progress'],
  ['quiet', 'Skip'],
  ['danger', 'Delete server'],
  ['quietDanger', 'Cancel'],
];

export function Buttons() {
  const [isLoading, setIsLoading] = useState(false);
  // Shows the change into the loading state and back: a click sets `isLoading` at once, and the
  // timer clears it 2000 ms later. The rows with a fixed `loading` show the state only at rest.
  const work = () => {
    setIsLoading(true);
    setTimeout(() => setIsLoading(false), 2000);
  };
  return (
    <Section
      title="Buttons"
      note="One main button for each region. A loading button keeps its text, width and focus."
    >
      <Line label="Variants">
        {VARIANTS.map(([variant, text]) => (
          <Button key={variant} variant={variant}>
            {text}
          </Button>
        ))}
      </Line>
      <Line label="Loading">
        {VARIANTS.map(([variant, text]) => (
          <Button key={variant} variant={variant} loading>
            {text}
          </Button>
        ))}
      </Line>
      <Line label="Disabled">
        {VARIANTS.map(([variant, text]) => (
          <Button key={variant} variant={variant} disabled>
            {text}
          </Button>
        ))}
      </Line>
      <Line label="Disabled for a reason">
        <ButtonWithReason reason="Another member is hosting this world">Download</ButtonWithReason>
      </Line>
      <Line label="With icon">
        <Button variant="main">
          <Plus /> Create server
        </Button>
        <Button variant="soft" loading={isLoading} onClick={work}>
          <Play /> Start for two seconds
        </Button>
        <Button variant="danger">
          <Trash2 /> Delete
        </Button>
      </Line>
      <Line label="Loading icon">
        <Button variant="soft" loading className="w-64">
          <Archive /> Creating Backup...
        </Button>
      </Line>
      <Line label="Sizes">
        <Button size="small" variant="soft">
          Small
        </Button>
        <Button variant="soft">Normal</Button>
        <Button size="large" variant="soft">
          <Gamepad2 /> Large
        </Button>
      </Line>
      <Line label="Icon only">
        <IconButton label="Restart">
          <RotateCw />
        </IconButton>
        <IconButton label="Stop">
          <Square />
        </IconButton>
        <IconButton label="Add" variant="main">
          <Plus />
        </IconButton>
        <IconButton label="Restarting" loading>
          <RotateCw />
        </IconButton>
        <IconButton label="Not now" disabled>
          <Square />
        </IconButton>
      </Line>
    </Section>
  );
}
