import { type DragEvent, useState } from 'react';

export const isJar = ({ name }: { readonly name: string }): boolean => /\.jar$/i.test(name);

/** The dropped or picked ".jar" files that are not listed yet. Letter case is ignored. */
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

/** Event handlers that let the user drop files on an element. */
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
        // This event also fires when the pointer moves between children of the element.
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
