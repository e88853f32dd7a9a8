import { cloneElement, type ReactElement, useRef } from 'react';

interface Props {
  readonly onFiles: (files: readonly File[]) => void;
  /** The button that opens the dialog of the system. */
  readonly children: ReactElement<{ readonly onClick?: () => void }>;
}

export function JarPicker({ onFiles, children }: Props) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={input}
        type="file"
        accept=".jar"
        multiple
        hidden
        onChange={({ target }) => {
          const files = [...(target.files ?? [])];
          target.value = ''; // so that the same file can be picked again
          if (files.length > 0) onFiles(files);
        }}
      />
      {cloneElement(children, { onClick: () => input.current?.click() })}
    </>
  );
}
