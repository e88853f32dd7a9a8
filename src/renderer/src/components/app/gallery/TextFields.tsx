/*
 * Shows text inputs, selects and a text area, each wrapped in a Field that adds the label and,
 * where given, a hint or an error. The inputs use defaultValue, so they keep what is typed by
 * themselves. Only the server type is held in React state.
 */
import { Search } from 'lucide-react';
import { useState } from 'react';
import { Field } from '../../ui/Field';
import { Input } from '../../ui/Input';
import { KeyboardHint } from '../../ui/KeyboardHint';
import { Select } from '../../ui/Select';
import { Textarea } from '../../ui/Textarea';
import { Section } from './Section';

/**
 * The const assertion keeps the values as literals, from which the state type below is derived.
 * Bedrock is disabled in the list but still part of that type.
 */
const TYPES = [
  { value: 'paper', label: 'Paper' },
  { value: 'fabric', label: 'Fabric' },
  { value: 'vanilla', label: 'Vanilla' },
  { value: 'bedrock', label: 'Bedrock', disabled: true },
] as const;

export function TextFields() {
  // Starts undefined, so the placeholder is shown until a type is chosen. The Java select, in
  // contrast, has a fixed value and an empty handler, which suits its disabled look.
  const [type, setType] = useState<(typeof TYPES)[number]['value']>();
  return (
    <Section title="Text and selection">
      <div className="grid grid-cols-2 gap-4">
        <Field label="Name" hint="Your friends see it in their list.">
          <Input defaultValue="Friday Survival" />
        </Field>
        <Field label="Port" error="Another server uses this port.">
          <Input defaultValue="25565" />
        </Field>
        <Field label="Search">
          <Input icon={<Search />} placeholder="Search servers" end={<KeyboardHint keys="Ctrl+F" />} />
        </Field>
        <Field label="Folder">
          <Input mono disabled defaultValue="~/VezorIvarive/Friday-Survival" />
        </Field>
        <Field label="Server type">
          <Select value={type} onValueChange={setType} options={TYPES} placeholder="Choose a type" />
        </Field>
        <Field label="Java">
          <Select
            value="21"
            onValueChange={() => {}}
            options={[{ value: '21', label: 'Java 21' }]}
            disabled
          />
        </Field>
        <Field label="Start command" className="col-span-2">
          <Textarea mono defaultValue="java -Xmx4G -jar server.jar nogui" />
        </Field>
      </div>
    </Section>
  );
}
