/*
 * Keeps one picked resource pack and its error text in React state while the host validates it. A
 * choice passes the local rules, gets a path from the host and is shown at once without `found`;
 * the answer then adds `found` or replaces the pack with an error.
 */
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import type { ResourcePackValidation } from '#shared/types/contract/servers/resource-packs';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failureText } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { packFileProblem } from './pack-rules';

interface ResourcePackFile {
  readonly name: string;
  readonly path: string;
  readonly size: number;
  /** The result of the host's check; undefined while it is running. */
  readonly found?: Pick<ResourcePackValidation, 'packName' | 'iconDataUri' | 'size'>;
}

/** The file that the user has picked, and the host's check of it. Only the latest choice counts. */
export function useResourcePackFile() {
  const { t } = useTranslation('dashboard');
  const [pack, setPack] = useState<ResourcePackFile>();
  const [error, setError] = useState<string>();
  // A ref and not state, so that a waiting choose sees a later pick instead of the value from its
  // own render.
  const newest = useRef<File>(undefined);

  const clear = () => {
    newest.current = undefined;
    setPack(undefined);
    setError(undefined);
  };
  // The clear comes first because it also wipes the error, and it makes the answer of a check
  // still running stale.
  const refuse = (reason: string) => {
    clear();
    setError(reason);
  };
  const choose = async (file: File) => {
    const problem = packFileProblem(file);
    if (problem) {
      // The size limit has no shorter text for the title.
      const title = problem === 'resourcePackDialog.onlyZip' ? 'resourcePackDialog.invalidFileType' : problem;
      toast.error(t(title), { description: t(problem) });
      return refuse(t(problem));
    }
    const path = host().files.getLocalPath(file);
    if (!path) return refuse(t('resourcePackDialog.couldNotResolve'));
    const chosen = { name: file.name, path, size: file.size };
    newest.current = file;
    setError(undefined);
    setPack(chosen);
    try {
      const validation = await host().ipc.invoke(IPC_CHANNELS.RESOURCE_PACK_VALIDATE, { filePath: path });
      // Another pick or a clear during the check has changed the ref, so this answer is dropped.
      if (newest.current !== file) return;
      // Thrown to share the catch below with a rejected call.
      if (!validation.success || !validation.valid) throw validation;
      setPack({ ...chosen, found: validation });
    } catch (reason) {
      if (newest.current === file) refuse(failureText(reason));
    }
  };
  return { pack, error, choose, clear };
}
