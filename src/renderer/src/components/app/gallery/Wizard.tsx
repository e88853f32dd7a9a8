/*
 * Shows the controls of a server wizard working together: steps, version pickers, a filter, and a
 * memory setting. State is shared on purpose between controls that show the same value: both Steps
 * and the button move one step, and the number field and the slider edit one amount of memory. The
 * long version list is built once when the module loads and feeds two pickers. A third picker gets
 * undefined options to show the look while they load.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Field } from '../../ui/Field';
import { FilterButton } from '../../ui/FilterButton';
import { Notice } from '../../ui/Notice';
import { NumberField } from '../../ui/NumberField';
import { Picker } from '../../ui/Picker';
import { Slider } from '../../ui/Slider';
import { Steps } from '../../ui/Steps';
import { Line, Section } from './Section';

/**
 * The order is the order of the wizard, as the next step is found by position.
 */
const STEPS = [
  { id: 'type', label: 'Server Type' },
  { id: 'plugins', label: 'Plugins' },
  { id: 'world', label: 'World' },
  { id: 'performance', label: 'Performance' },
  { id: 'review', label: 'Review' },
] as const;

/**
 * A union of the ids above, so adding a step extends the type without a second edit.
 */
type StepId = (typeof STEPS)[number]['id'];

/** About as many as there are releases and snapshots of the game. */
const VERSIONS = Array.from({ length: 800 }, (_, index) => {
  // Each block of 40 shares a minor number, and the patch counts down within it. Index 0 gives
  // 1.21.39, index 40 gives 1.20.39, and index 799 gives 1.2.0. The values are unique, and the
  // initial 1.16.5 is among them at index 234.
  const version = `1.${21 - Math.floor(index / 40)}.${39 - (index % 40)}`;
  // Every seventh entry carries a badge; for the others end is false, which React renders as
  // nothing.
  return { value: version, label: version, end: index % 7 === 0 && <Badge tone="accent">Geyser</Badge> };
});

/**
 * Each zone names only its upper end, so the list must ascend. The last end equals the slider's
 * max of 16384. The good zone, 6144 to 8192, is repeated as text in the notice at the bottom, so
 * both have to change together.
 */
const ZONES = [
  { to: 6144, tone: 'fair' },
  { to: 8192, tone: 'good' },
  { to: 9728, tone: 'fair' },
  { to: 16384, tone: 'bad' },
] as const;

export function Wizard() {
  const [step, setStep] = useState<StepId>('world');
  // This value is also the one that shows the warning mark; choosing another version removes it.
  const [version, setVersion] = useState('1.16.5');
  const [build, setBuild] = useState(794);
  // Undefined means no filter. Choosing 1.20.4 makes the button show "MC 1.20.4".
  const [filter, setFilter] = useState<string>();
  // 7168 is a multiple of the 512 step and falls in the good zone. The field and the slider repeat
  // the same min, max and step, so that neither can produce an amount the other does not accept.
  const [memory, setMemory] = useState(7168);
  // Undefined on the last step: review has index 4, and there is no entry 5. The button is then
  // disabled. From world, at index 2, it leads to performance.
  const next = STEPS[STEPS.findIndex(({ id }) => id === step) + 1];
  const texts = { searchLabel: 'Search versions...', nothingFound: 'No versions found.' };
  return (
    <Section title="Steps, pickers and memory">
      <Steps label="Creating a server" steps={STEPS} current={step} onSelect={setStep} />
      <div className="w-80 rounded-lg border p-3">
        <Steps label="The same with little room" steps={STEPS} current={step} onSelect={setStep} />
      </div>
      <Button disabled={!next} onClick={() => next && setStep(next.id)} className="self-start">
        Next step
      </Button>
      <div className="grid grid-cols-2 gap-4">
        <Field label="Minecraft Version">
          <Picker
            {...texts}
            options={VERSIONS}
            value={version}
            onValueChange={setVersion}
            mark={version === '1.16.5' && <TriangleAlert aria-label="Does not fit" />}
          >
            <div className="flex flex-wrap gap-1.5">
              <span className="w-full text-xs text-muted">Paper Build Version</span>
              {[794, 793, 792, 791].map((number) => (
                <Button
                  key={number}
                  size="small"
                  variant={number === build ? 'soft' : 'plain'}
                  onClick={() => setBuild(number)}
                >
                  Build #{number}
                </Button>
              ))}
            </div>
          </Picker>
        </Field>
        <Field label="While they load">
          <Picker
            {...texts}
            options={undefined}
            value={undefined}
            placeholder="Select a version"
            onValueChange={() => {}}
          />
        </Field>
      </div>
      <Line label="As a filter">
        <Picker
          {...texts}
          label="MC Version"
          options={VERSIONS}
          value={filter}
          onValueChange={setFilter}
          trigger={<FilterButton label="MC Version" activeValue={filter && `MC ${filter}`} />}
        />
        <FilterButton label="Source" />
      </Line>
      <div className="flex items-center justify-between">
        <span className="font-medium">RAM Allocation</span>
        <NumberField
          label="RAM Allocation"
          unit="MB"
          min={512}
          max={16384}
          step={512}
          value={memory}
          onValueChange={setMemory}
          className="max-w-28"
        />
      </div>
      <Slider
        label="RAM Allocation"
        min={512}
        max={16384}
        step={512}
        value={memory}
        onValueChange={setMemory}
        valueText={`${memory} MB`}
        zones={ZONES}
        scale={{ min: '512 MB', max: '16384 MB', mark: { at: 9728, text: 'Available: 9728 MB' } }}
      />
      <Notice form="line" tone="success" title="Optimal RAM Setting">
        You're in the optimal range of 6144-8192 MB for a paper server.
      </Notice>
    </Section>
  );
}
