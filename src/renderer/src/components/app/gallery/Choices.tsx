import { Minus, Sparkles, X } from 'lucide-react';
import { useState } from 'react';
import { CardRadioGroup } from '../../ui/CardRadioGroup';
import { Checkbox } from '../../ui/Checkbox';
import { Field } from '../../ui/Field';
import { SettingRow } from '../../ui/SettingRow';
import { Slider } from '../../ui/Slider';
import { Switch } from '../../ui/Switch';
import { Line, Section } from './Section';

export function Choices() {
  const [isOn, setIsOn] = useState(true);
  const [isChecked, setIsChecked] = useState(true);
  const [memory, setMemory] = useState(4);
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
      </div>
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
            description: 'A disabled card says why on hover',
            disabled: true,
            tooltip: 'Nothing lasts for ever.',
          },
        ]}
      />
    </Section>
  );
}
