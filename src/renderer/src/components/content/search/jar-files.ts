import { type DragEvent, useState } from 'react';

export const isJar = ({ name }: { readonly name: string }): boolean => /\.jar$/i.test(name);

/** The files of a drop or a pick that can be mods or plugins and are not listed yet, whatever the letter case. */
export function newJars<Jar extends { readonly name: string }>(
  files: Iterable<Jar>,
  listed: readonly { readonly name: string }[],
): readonly Jar[] {
  const taken = new Set(listed.map(({ name }) => name.toLowerCase()));
  return [...files].filter((file) => {
    const name = file.name.toLowerCase();
    if (!isJar(file) || taken.has(name)) return false;
    taken.add(name);
    return true;
  });
}

/** Makes an element a place for files that are dragged into the window. */
export function useFileDrop(onFiles: (files: readonly File[]) => void) {
  const [isOver, setIsOver] = useState(false);
  return {
    isOver,
    place: {
      onDragOver(event: DragEvent) {
        if (!event.dataTransfer.types.includes('Files')) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
        setIsOver(true);
      },
      onDragLeave(event: DragEvent) {
        // It also comes on the way from one part of the place to another.
        const to = event.relatedTarget;
        if (!(to instanceof Node && event.currentTarget.contains(to))) setIsOver(false);
      },
      onDrop(event: DragEvent) {
        event.preventDefault();
        setIsOver(false);
        if (event.dataTransfer.files.length > 0) onFiles([...event.dataTransfer.files]);
      },
    },
  };
}
