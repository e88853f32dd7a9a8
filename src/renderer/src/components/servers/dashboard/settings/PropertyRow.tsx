/*
 * Draws the row for one server property from its field description: texts, a mark for unsaved
 * changes and the control that suits the property's type. Values are strings throughout, as in the
 * file, so each control converts from a string to show the value and back to a string to change
 * it. Changes go to `changeProperty` of the settings context, which may ask the user before it
 * accepts them.
 */
import { useTranslation } from '../../../../locales/useTranslation';
import { NumberField } from '../../../ui/NumberField';
import { Select } from '../../../ui/Select';
import { SettingRow } from '../../../ui/SettingRow';
import { Switch } from '../../../ui/Switch';
import { MotdEntry } from './MotdEntry';
import { nameOfChoice, type PropertyField, requiredPropertyOf } from './property-fields';
import { useProperty, useServerSettings } from './settings-context';

/**
 * The explanation's key is the label's key with "Desc" added, so a new field needs both texts in
 * the locale files.
 */
function usePropertyTexts({ label }: PropertyField) {
  const { t } = useTranslation('dashboard');
  return { label: t(label), explanation: t(`${label}Desc`) };
}

/** One property of `server.properties`. */
export function PropertyRow({ field }: { readonly field: PropertyField }) {
  const { changed } = useProperty(field.key);
  return (
    <SettingRow {...usePropertyTexts(field)} low stacked={field.control.type === 'motd'} changed={changed}>
      <PropertyControl field={field} />
    </SettingRow>
  );
}

function PropertyControl({ field }: { readonly field: PropertyField }) {
  const { t } = useTranslation('dashboard');
  const { key, control, usual } = field;
  const { label } = usePropertyTexts(field);
  const { changeProperty } = useServerSettings();
  const { value } = useProperty(key);
  const change = (next: string) => changeProperty(key, next);
  // A hook can't be called conditionally, so a property that depends on no other one looks up
  // itself. The result counts only where `requiredPropertyOf` gives a key, as the switch below
  // checks.
  const needed = useProperty(requiredPropertyOf(key) ?? key).value;
  switch (control.type) {
    case 'switch': {
      // Just the exact text "true" counts as on; a missing or different value shows the switch as
      // off.
      const isOn = value === 'true';
      return (
        <Switch
          checked={isOn}
          onCheckedChange={(on) => change(String(on))}
          disabled={requiredPropertyOf(key) !== undefined && needed === 'false'}
          stateText={t(isOn ? 'settingField.enabled' : 'settingField.disabled')}
        />
      );
    }
    case 'choice': {
      // A value that the user wrote into the file by hand stays visible.
      const isOffered = !value || control.options.some((option) => option === value);
      // With the options "a" and "b" and the value "c", the list becomes "c", "a", "b". An empty
      // value adds no entry, and the placeholder is shown.
      const options = isOffered ? control.options : [value, ...control.options];
      // A value without a translated name, such as one written by hand, is shown as it is.
      const nameOf = (option: string) => {
        const name = nameOfChoice(option);
        return name ? t(name) : option;
      };
      return (
        <Select
          value={value || undefined}
          onValueChange={change}
          placeholder={t('settingField.selectPlaceholder', { label })}
          options={options.map((option) => ({ value: option, label: nameOf(option) }))}
          className="max-w-36"
        />
      );
    }
    // Both 0 and NaN are falsy, so a plain `||` would replace a real zero by the usual value. The
    // extra test prevents that: "12" gives 12, "0" gives 0, and "" or "abc" gives `Number(usual)`.
    case 'number':
      return (
        <NumberField
          min={control.min}
          max={control.max}
          allowsHigher={!control.isLimited}
          value={Number.parseInt(value, 10) || (value.trim() === '0' ? 0 : Number(usual))}
          onValueChange={(number) => change(String(number))}
          className="max-w-20"
        />
      );
    case 'motd':
      return <MotdEntry property={key} />;
  }
}
