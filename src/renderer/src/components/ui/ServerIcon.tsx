import { useEffect, useState } from 'react';
import { create } from 'zustand';
import type { ServerRecord } from '#shared/types/server-record';
import { useFolderReturns } from '../../hooks/useFolderReturns';
import { cx } from '../../lib/cx';
import { host } from '../../lib/host';
import { useTranslation } from '../../locales/useTranslation';
import { Landscape } from './pictures/Landscape';

/** How often the default icon of each server has changed with the season. */
const useIconChanges = create<Readonly<Record<string, number>>>()(() => ({}));

export const noteIconChange = ({ serverId }: { readonly serverId: string }): void =>
  useIconChanges.setState((changes) => ({ [serverId]: (changes[serverId] ?? 0) + 1 }));

interface FolderIcon {
  /** Changes with the server, each new version of a shared world and the season, and when a missing folder is back. */
  readonly version: string;
  readonly icon: Promise<string | null>;
}

/** By folder. Each icon is requested once for each version. */
const folderIcons = new Map<string, FolderIcon>();

function readFolderIcon(folder: string, version: string): Promise<string | null> {
  const cached = folderIcons.get(folder);
  if (cached && cached.version === version) return cached.icon;
  const icon = host()
    .getServerIconAsDataURI(folder)
    .catch(() => null);
  folderIcons.set(folder, { version, icon });
  return icon;
}

/** The icon chosen by the user, else the one in the server's folder; null if there is none. */
function useIconSource({
  id,
  icon: chosen,
  serverPath: folder,
  lastUploaded,
}: Props['server']): string | null | undefined {
  const [loadedIcon, setLoadedIcon] = useState<{ readonly folder: string; readonly icon: string | null }>();
  const changes = useIconChanges((all) => all[id] ?? 0);
  const version = [id, lastUploaded, changes, useFolderReturns(id)].join();
  useEffect(() => {
    if (chosen || !folder) return;
    let isShown = true;
    void readFolderIcon(folder, version).then((icon) => isShown && setLoadedIcon({ folder, icon }));
    return () => {
      isShown = false;
    };
  }, [chosen, folder, version]);
  if (chosen) return chosen;
  if (!folder) return null;
  return loadedIcon?.folder === folder ? loadedIcon.icon : undefined;
}

interface Props {
  readonly server: Pick<ServerRecord, 'id' | 'name' | 'icon' | 'serverPath' | 'lastUploaded'>;
  /** Sets the size and the rounded corners. */
  readonly className?: string;
}

export function ServerIcon({ server, className }: Props) {
  const { t } = useTranslation('common');
  const source = useIconSource(server);
  const [broken, setBroken] = useState<string>();
  const label = t('serverIcon.alt', { serverName: server.name });
  const shape = cx('shrink-0 overflow-hidden', className);

  // A placeholder of the same size, until the host has answered.
  if (source === undefined) return <span className={cx('block bg-raised', shape)} />;
  if (source === null || source === broken) {
    return <Landscape seed={server.id} label={label} className={shape} />;
  }
  return (
    <img
      src={source}
      alt={label}
      draggable={false}
      onError={() => setBroken(source)}
      className={cx('object-cover [image-rendering:pixelated]', shape)}
    />
  );
}
