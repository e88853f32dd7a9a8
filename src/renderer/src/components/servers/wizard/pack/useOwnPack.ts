import { useState } from 'react';
import { useIsShown } from '../../../../hooks/useIsShown';
import { host } from '../../../../lib/host';
import { changePack } from './change-pack';
import { choosingOwnPack } from './choosing-pack';

/** Adds a modpack on this computer to the configuration. It is unpacked only when the server is created. */
export function useOwnPack() {
  const [isReading, setIsReading] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const isShown = useIsShown();

  /** Without a path, the user picks a file in a dialog. */
  const choose = async (path?: string) => {
    if (isReading) return;
    setIsReading(true);
    setProblem(undefined);
    try {
      const answer = await host().processModpackSelection(path === undefined ? undefined : { path });
      if (!isShown.current || answer.canceled) return;
      if (answer.analysis) changePack(choosingOwnPack(answer.analysis));
      else setProblem(answer);
    } catch (error) {
      setProblem(error);
    } finally {
      setIsReading(false);
    }
  };
  return { isReading, problem, choose };
}
