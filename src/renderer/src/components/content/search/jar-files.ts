import { type DragEvent, useState } from 'react';
import { host } from '../../../lib/host';

export const isJar = ({ name }: { readonly name: string }): boolean => /\.jar$/i.test(name);

/** The dropped or picked ".jar" files whose paths are not listed yet. Files from different folders may share a name. */
export function newJars(files: Iterable<File>, listed: readonly string[]): readonly File[] {
  const paths = new Set(listed);
  return [...files].filter((file) => {
    const path = host().files.getLocalPath(file);
    if (!isJar(file) || paths.has(path)) return false;
    paths.add(path);
    return true;
  });
}

/** Event handlers that let the user drop files on an element. */
export function useFileDrop(onFiles: (files: readonly File[]) => void) {
  const [isOver, setIsOver] = useState(false);
  return {
    isOver,
    /** The properties of the element. */
    dropTarget: {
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
