/*
 * Shows the controls with which a user picks or sets a value: switches, checkboxes, number field,
 * slider and card radio groups, most of them inside setting rows. The values live in the state of
 * `Choices`, and several controls share one state, so using one moves the others. Controls with an
 * empty handler hold a fixed value and show a state that a click must not change.
 */
import { Minus, Sparkles, X } from 'lucide-react';
import { useState } from 'react';
import { CardRadioGroup } from '../../ui/CardRadioGroup';
import { Checkbox } from '../../ui/Checkbox';
import { Field } from '../../ui/Field';
import { Input } from '../../ui/Input';
import { NumberField } from '../../ui/NumberField';
import { SettingRow } from '../../ui/SettingRow';
import { SignalBars } from '../../ui/SignalBars';
import { Slider } from '../../ui/Slider';
import { Switch } from '../../ui/Switch';
import { Line, Section } from './Section';

/**
 * The options of the region group cover its cases: a measured latency, one still being tested, and
 * a disabled option that gives a reason in place of a latency. The elements in `end` are created
 * once when the module loads, which works because the function declaration of `Latency` below is
 * hoisted.
 */
const REGIONS = [
  { value: 'eu', label: 'Europe', end: <Latency value={24} /> },
  { value: 'se', label: 'Sweden', end: <Latency value={92} /> },
  { value: 'jp', label: 'Japan', end: <Latency value="testing" /> },
  { value: 'au', label: 'Australia', disabled: true, reason: 'Requires Playit Premium' },
];

/**
 * Puts the bars and the text of one latency next to each other: 24 gives "~24 ms", and 'testing'
 * gives "Testing...". The fixed width and right alignment keep the bars of different rows in line
 * although the texts differ in length.
 */
function Latency({ value }: { readonly value: number | 'testing' }) {
  return (
    <>
      <SignalBars latency={value} />
      <span className="w-14 text-right">{value === 'testing' ? 'Testing...' : `~${value} ms`}</span>
    </>
  );
}

export function Choices() {
  // Shared by Whitelist, Beta Channel, Enable PVP and Fabric API, so these four switches move
  // together.
  const [isOn, setIsOn] = useState(true);
  // Shared by "Main Java tunnel" and "Keep the world", which shows the same state with a hidden
  // and a visible text.
  const [isChecked, setIsChecked] = useState(true);
  // In whole gigabytes from 1 to 16. The field's label and the slider's `valueText` are both built
  // from it, so they agree while the slider moves.
  const [memory, setMemory] = useState(4);
  const [distance, setDistance] = useState(12);
  // `REGIONS` is not declared `as const`, so its values have the type string and the state has to
  // accept any string.
  const [region, setRegion] = useState<string>('eu');
  // The union ties the state to the values of the options below. 'never' belongs to it although
  // that option is disabled, since the options must fit the same type.
  const [behavior, setBehavior] = useState<'tray' | 'quit' | 'never'>('tray');
  return (
    <Section title="Choices">
      <div className="-m-4 mb-0 border-b">
        <SettingRow label="Whitelist" description="Only players on the list can join">
          <Switch checked={isOn} onCheckedChange={setIsOn} />
        </SettingRow>
        <SettingRow label="Hardcore" description="Cannot be changed while the server runs">
          <Switch checked={false} disabled onCheckedChange={() => {}} />
        </SettingRow>
        <SettingRow changed label="Beta Channel" description="Changed and not saved yet">
          <Switch checked={isOn} onCheckedChange={setIsOn} stateText={isOn ? 'Enabled' : 'Disabled'} />
        </SettingRow>
      </div>
      <div className="-mx-4">
        <SettingRow
          low
          changed
          label="View Distance"
          explanation="How far players see. Explanations that few users need are behind a question mark."
        >
          <NumberField value={distance} onValueChange={setDistance} min={3} max={32} className="max-w-20" />
        </SettingRow>
        <SettingRow low label="Enable PVP">
          <Switch checked={isOn} onCheckedChange={setIsOn} stateText={isOn ? 'Enabled' : 'Disabled'} />
        </SettingRow>
        <SettingRow low stacked changed label="Server Message (MOTD)">
          <Input mono defaultValue="§6§lFriday Survival §8» §eSeason 4 has begun" />
        </SettingRow>
      </div>
      <Line label="In lists">
        <Switch soft label="Fabric API" checked={isOn} onCheckedChange={setIsOn} />
        <Switch soft label="Lanterns" checked={false} onCheckedChange={() => {}} />
        <Checkbox label="Main Java tunnel" checked={isChecked} onCheckedChange={setIsChecked} />
      </Line>
      <Line label="Checkboxes">
        <Checkbox checked={isChecked} onCheckedChange={setIsChecked}>
          Keep the world
        </Checkbox>
        <Checkbox checked="indeterminate" onCheckedChange={() => {}}>
          Some mods
        </Checkbox>
        <Checkbox checked={false} onCheckedChange={() => {}}>
          Plugins
        </Checkbox>
        <Checkbox checked disabled onCheckedChange={() => {}}>
          Settings
        </Checkbox>
      </Line>
      <Field label={`Memory: ${memory} GB`} hint="Enough for ten players.">
        <Slider min={1} max={16} value={memory} onValueChange={setMemory} valueText={`${memory} GB`} />
      </Field>
      <CardRadioGroup
        label="When the window closes"
        value={behavior}
        onValueChange={setBehavior}
        options={[
          {
            value: 'tray',
            icon: <Minus />,
            label: 'Close to System Tray',
            description: 'Keep the app running in the background',
            help: 'Your servers stay online.',
          },
          { value: 'quit', icon: <X />, label: 'Fully Quit', description: 'Stop all running servers' },
          {
            value: 'never',
            icon: <Sparkles />,
            label: 'Never close',
            disabled: true,
            reason: 'The reason of a disabled option replaces its description.',
          },
        ]}
      />
      <CardRadioGroup rows label="Region" value={region} onValueChange={setRegion} options={REGIONS} />
    </Section>
  );
}
