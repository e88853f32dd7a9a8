import { createContext, useContext } from 'react';

/** Connects a control with the label, hint and error around it. */
interface FieldWiring {
  readonly id?: string;
  readonly 'aria-labelledby'?: string;
  readonly 'aria-describedby'?: string;
  readonly 'aria-invalid'?: true;
}

export const FieldContext = createContext<FieldWiring>({});

/** The attributes for the control inside a Field or SettingRow. Spread them before the control's own. */
export const useField = (): FieldWiring => useContext(FieldContext);

/** For a button that displays its value: its accessible name contains the label and the value. */
export function useValueField(): FieldWiring {
  const field = useField();
  return { ...field, 'aria-labelledby': field.id && `${field['aria-labelledby']} ${field.id}` };
}
