import { createContext, useContext } from 'react';

/** What a control needs from the label, the hint and the error around it. */
interface FieldWiring {
  readonly id?: string;
  readonly 'aria-labelledby'?: string;
  readonly 'aria-describedby'?: string;
  readonly 'aria-invalid'?: true;
}

export const FieldContext = createContext<FieldWiring>({});

/** For the one control inside a Field or a SettingRow; spread on it before its own properties. */
export const useField = (): FieldWiring => useContext(FieldContext);

/** For a button that shows the value itself: its name says what it is, and which one. */
export function useValueField(): FieldWiring {
  const field = useField();
  return { ...field, 'aria-labelledby': field.id && `${field['aria-labelledby']} ${field.id}` };
}
