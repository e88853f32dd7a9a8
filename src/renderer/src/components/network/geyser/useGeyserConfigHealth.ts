/*
 * Asks the host over IPC whether a server's Geyser settings are in order, and offers to repair
 * them, to switch their automatic management and to silence the prompt. The hook checks again when
 * the server, its status, its links, plugins or mods, or the tunnels change. Answers may arrive
 * late, so a counter discards outdated ones, and a stored result carries the server and status it
 * belongs to. The user's choices are saved on the server record and read back from there.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { isGeyserConfigManaged, isGeyserServer as isGeyserRecord } from '#shared/rules/crossplay';
import type { GeyserConfigHealth, GeyserConfigIssue } from '#shared/types/contract/network/geyser';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerChange, ServerRecord, ServerStatus } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useBusy } from '../../../hooks/useBusy';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';

/**
 * The order of the keys is the order in the summary: ['missing_token', 'config_missing'] still
 * names the missing file first. Going through this table also drops duplicates. `satisfies` makes
 * an issue without a text a type error.
 */
const ISSUES = {
  config_missing: 'dashboard:geyserConfig.issues.configMissing',
  wrong_mode: 'dashboard:geyserConfig.issues.wrongMode',
  missing_token: 'dashboard:geyserConfig.issues.missingToken',
  wrong_advertise_address: 'dashboard:geyserConfig.issues.wrongAdvertiseAddress',
  wrong_provider_state: 'dashboard:geyserConfig.issues.wrongProviderState',
} as const satisfies Record<GeyserConfigIssue, string>;

/** The problems of Geyser's settings in one line. */
export const formatGeyserConfigIssuesSummary = (issues: readonly GeyserConfigIssue[]): string =>
  (Object.keys(ISSUES) as GeyserConfigIssue[])
    .filter((issue) => issues.includes(issue))
    .map((issue) => t(ISSUES[issue]))
    .join(', ');

interface Checked {
  /**
   * The hook can get another server without being mounted again, so a result has to say which one
   * it is about.
   */
  readonly serverId: string;
  /** A start may have changed the settings. */
  readonly status: ServerStatus | undefined;
  readonly health: GeyserConfigHealth;
}

/** Whether Geyser's settings let Bedrock players join, and the actions to fix them. */
export function useGeyserConfigHealth(server: ServerRecord) {
  const { id: serverId, tunnels: links, selectedPlugins, required_mods } = server;
  const tunnels = useTunnelsStore((state) => state.tunnels);
  const status = useLiveStatus(serverId, (live) => live.status);
  const isGeyserServer = isGeyserRecord(server);
  const [checked, setChecked] = useState<Checked>();
  const { isBusy: isRepatching, during } = useBusy();
  // A ref, since checks in progress must see the current number and a new number needs no render.
  const lastCheck = useRef(0);

  /** Only the latest check counts, and one without a result changes nothing. */
  const refreshHealth = useCallback(async () => {
    // Each check takes its number before it waits. If check 1 is slow and check 2 starts, the
    // counter is 2, so the answer to check 1 no longer matches and is dropped.
    lastCheck.current += 1;
    const check = lastCheck.current;
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.CHECK_GEYSER_CONFIG_HEALTH, { serverId });
      if (answer.success && answer.health && check === lastCheck.current)
        setChecked({ serverId, status, health: answer.health });
    } catch (error) {
      // The user did not ask for this check, so a failure shows no message.
      console.error('[Window] Could not check the settings of Geyser:', error);
    }
  }, [serverId, status]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of any of these may change the result.
  useEffect(() => {
    if (isGeyserServer) void refreshHealth();
    return () => {
      // Runs on unmount and before the effect repeats. An answer still on its way then finds a
      // different number and is ignored.
      lastCheck.current += 1;
    };
  }, [isGeyserServer, refreshHealth, links, selectedPlugins, required_mods, tunnels]);

  // The effect runs only after a render, so `checked` can still belong to the previous server or
  // status. This comparison hides it at once: a result stored under 'starting' does not count
  // under 'stopping'.
  const isCurrent = isGeyserServer && checked?.serverId === serverId && checked.status === status;
  const health = isCurrent ? checked.health : null;

  /** Writes Geyser's settings again. */
  const repatchConfig = async (): Promise<void> => {
    await during(async () => {
      const answer = await host().ipc.invoke(IPC_CHANNELS.REPATCH_GEYSER_CONFIG, {
        serverId,
        markPromptDismissed: true,
      });
      // An answer without success takes the same path as a failed call, so the success toast below
      // is not reached.
      if (!answer.success) throw answer;
      // A check that began before the repair may report the old settings, so its number is made
      // outdated. This must come before `refreshHealth`, which takes the next number for itself.
      lastCheck.current += 1;
      // `status` is the value from the render in which the repair began. If it has changed since
      // then, `isCurrent` leaves this result out.
      if (answer.health) setChecked({ serverId, status, health: answer.health });
      else void refreshHealth();
      toast.success(t('dashboard:geyserConfig.toasts.patchSuccessTitle'), {
        description: t(
          answer.needsRestart
            ? 'dashboard:geyserConfig.toasts.patchSuccessRestartDesc'
            : 'dashboard:geyserConfig.toasts.patchSuccessUpToDateDesc',
        ),
      });
    }, t('dashboard:geyserConfig.toasts.patchFailedTitle'));
  };

  return {
    isGeyserServer,
    manageGeyserConfig: isGeyserConfigManaged(server),
    promptDismissed: server.geyserConfigPatchPromptDismissed === true,
    /** Undefined while there is no problem or no result. */
    issues: health && !health.healthy && health.issues.length > 0 ? health.issues : undefined,
    isRepatching,
    // Returns nothing, so it can serve directly as a click handler.
    repatchConfig: () => void repatchConfig(),
  };
}

/**
 * Turns a refused update into a rejection, so callers have one kind of failure to handle.
 */
async function saveChoice(serverId: string, updates: ServerChange): Promise<void> {
  const answer = await host().ipc.invoke(IPC_CHANNELS.UPDATE_SERVER, { serverId, updates });
  if (!answer.success) throw answer;
}

/**
 * Handles its own failure, so callers may drop the promise. The toast waits for the save and thus
 * confirms a stored choice.
 */
export async function setManageGeyserConfig(serverId: string, isManaged: boolean): Promise<void> {
  try {
    await saveChoice(serverId, { manageGeyserConfig: isManaged });
    // Becomes part of the translation keys: true leads to `autoManageEnabledTitle` and
    // `autoManageEnabledDesc`. Renaming those keys has to be matched here.
    const state = isManaged ? 'Enabled' : 'Disabled';
    toast.info(t(`dashboard:geyserConfig.toasts.autoManage${state}Title`), {
      description: t(`dashboard:geyserConfig.toasts.autoManage${state}Desc`),
    });
  } catch (problem) {
    toastFailure(t('common.error'), problem);
  }
}

/** Does not ask about this server again. */
export const dismissGeyserPrompt = (serverId: string): void =>
  void saveChoice(serverId, { geyserConfigPatchPromptDismissed: true }).catch((problem) =>
    toastFailure(t('common.error'), problem),
  );
