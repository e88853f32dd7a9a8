import { cloneElement, type ReactElement, useRef } from 'react';

interface Props {
  readonly onFiles: (files: readonly File[]) => void;
  /** The button that opens the file dialog. */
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
          target.value = ''; // lets the user pick the same file again
          if (files.length > 0) onFiles(files);
        }}
      />
      {cloneElement(children, { onClick: () => input.current?.click() })}
    </>
  );
}
