/*
 * Turns a fixed table of rows into the menu entries for one server. The hook gathers everything
 * the rows depend on into one target object, and the rows stay plain data whose conditions and
 * actions are functions of that target. It keeps the rows offered for the target, drops groups
 * left empty, puts a separator between the rest, and binds each action to the same target. A new
 * action therefore needs only a new row, plus a new target field if it depends on state not yet
 * collected.
 */
import {
  Folder,
  Gamepad2,
  type LucideIcon,
  OctagonX,
  Pencil,
  Pin,
  PinOff,
  RotateCw,
  SquareTerminal,
} from 'lucide-react';
import { useNavigate } from 'react-router';
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import { controlServer } from '../../../hooks/server-controls';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useIsLocked } from '../../../hooks/world-hosts';
import { useTranslation } from '../../../locales/useTranslation';
import { openServerDashboard } from '../../../stores/server-dashboard';
import { usePinnedServersStore } from '../../../stores/usePinnedServersStore';
import { joinOwnServer, useCanJoin } from '../../game/own-servers';
import type { MenuEntry } from '../../ui/menu-entries';
import { editServer } from '../edit/edited-server';
import { openServerFolder } from './open-server-folder';
import { togglePin } from './toggle-pin';

/** The data that the entries need for their conditions and actions. */
interface MenuTarget {
  readonly server: ServerRecord;
  readonly status: ServerStatus;
  readonly isPinned: boolean;
  readonly isLocked: boolean;
  readonly canJoin: boolean;
  readonly openConsole: () => void;
}

/**
 * One line of the table. The texts are keys, translated only when the entries are built, so the
 * table can live outside the component and still follow the language.
 */
interface ServerMenuRow {
  readonly id: string;
  readonly label:
    | 'sidebar.console'
    | 'sidebar.serverFiles'
    | 'serverCard.editServer'
    | 'localServers.pinServer'
    | 'localServers.unpinServer'
    | 'serverControl.join'
    | 'serverControl.restart'
    | 'serverControl.kill';
  readonly icon: LucideIcon;
  readonly danger?: boolean;
  /** Offered for every server if omitted. */
  readonly isOffered?: (target: MenuTarget) => boolean;
  /**
   * Unlike isOffered, this keeps the entry visible but greyed out. If omitted, the entry can be
   * used whenever it is offered.
   */
  readonly isDisabled?: (target: MenuTarget) => boolean;
  readonly run: (target: MenuTarget) => unknown;
}

/**
 * Counts 'stopping' as running, so that a server that hangs while it shuts down can still be
 * killed. Restart stays visible in that state too, but its own isDisabled blocks it.
 */
const isRunning = ({ status }: MenuTarget): boolean => status === 'online' || status === 'stopping';

/** Groups of entries, separated by lines. */
const SERVER_MENU: readonly (readonly ServerMenuRow[])[] = [
  [
    {
      id: 'join',
      label: 'serverControl.join',
      icon: Gamepad2,
      isOffered: ({ canJoin }) => canJoin,
      run: ({ server }) => joinOwnServer(server),
    },
    {
      id: 'restart',
      label: 'serverControl.restart',
      icon: RotateCw,
      isOffered: isRunning,
      isDisabled: ({ status }) => status === 'stopping',
      run: ({ server, openConsole }) => controlServer(server.id, 'restart', openConsole),
    },
    {
      id: 'kill',
      label: 'serverControl.kill',
      icon: OctagonX,
      danger: true,
      isOffered: isRunning,
      run: ({ server, openConsole }) => controlServer(server.id, 'kill', openConsole),
    },
  ],
  [
    {
      id: 'console',
      label: 'sidebar.console',
      icon: SquareTerminal,
      isDisabled: ({ isLocked }) => isLocked,
      run: ({ openConsole }) => openConsole(),
    },
    {
      id: 'files',
      label: 'sidebar.serverFiles',
      icon: Folder,
      run: ({ server }) => openServerFolder(server),
    },
    {
      id: 'edit',
      label: 'serverCard.editServer',
      icon: Pencil,
      isDisabled: ({ isLocked }) => isLocked,
      run: ({ server }) => editServer(server.id),
    },
    {
      id: 'pin',
      label: 'localServers.pinServer',
      icon: Pin,
      // This condition and the one of 'unpin' are exact opposites, so one of the two rows is shown
      // at a time. Both run the same toggle, which reads the store at the moment of the click.
      isOffered: ({ isPinned }) => !isPinned,
      run: ({ server }) => togglePin(server.id),
    },
    {
      id: 'unpin',
      label: 'localServers.unpinServer',
      icon: PinOff,
      isOffered: ({ isPinned }) => isPinned,
      run: ({ server }) => togglePin(server.id),
    },
  ],
];

/** The actions for a server: the same on its card, in its dashboard and in its context menu. */
export function useServerMenu(server: ServerRecord): readonly MenuEntry[] {
  const { t } = useTranslation(['dashboard', 'common']);
  const navigate = useNavigate();
  // The hooks are called here, in a fixed order on every render. They must not move into the
  // conditions of the rows, which are plain callbacks. A server without a known live status counts
  // as offline, so restart and kill are not offered for it.
  const target: MenuTarget = {
    server,
    status: useLiveStatus(server.id, (live) => live.status) ?? 'offline',
    isPinned: usePinnedServersStore(({ pinnedServerIds }) => pinnedServerIds.includes(server.id)),
    isLocked: useIsLocked(server),
    canJoin: useCanJoin(server),
    // Needs navigate, which only a hook can supply, so the rows receive the finished function
    // through the target.
    openConsole: () => openServerDashboard({ serverId: server.id, tab: 'console', navigate }),
  };
  return SERVER_MENU.map((group) => group.filter(({ isOffered }) => isOffered?.(target) ?? true))
    .filter((group) => group.length > 0)
    .flatMap((group, place): readonly MenuEntry[] => [
      ...(place > 0 ? [{ kind: 'separator', id: `line ${place}` } as const] : []),
      ...group.map(
        ({ id, label, icon: Icon, danger, isDisabled, run }): MenuEntry => ({
          kind: 'action',
          id,
          label: t(label),
          icon: <Icon aria-hidden />,
          danger,
          disabled: isDisabled?.(target),
          onSelect: () => void run(target),
        }),
      ),
    ]);
}
