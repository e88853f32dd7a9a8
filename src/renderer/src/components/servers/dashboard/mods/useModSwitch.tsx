/*
 * Toggling a mod first asks the host whether the backup can be skipped; if so, the switch happens
 * at once. Otherwise the request is stored and a dialog opens, whose proceed handler makes the
 * same switchMod call.
 */
import { type ReactNode, useState } from 'react';
import type { InstalledContent } from '#shared/rules/installed-content';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../../lib/host';
import { ModBackupWarningDialog, type PendingSwitch } from './ModBackupWarningDialog';
import { switchMod } from './server-content';

/** Enables and disables mods and plugins, and asks first if that may damage the world. */
export function useModSwitch(server: ServerRecord): {
  readonly toggle: (mod: InstalledContent, enable: boolean) => void;
  readonly question: ReactNode;
} {
  const [pending, setPending] = useState<PendingSwitch>();
  const [isAsking, setIsAsking] = useState(false);
  const toggle = async (mod: InstalledContent, enable: boolean) => {
    const { fileName } = mod;
    const action = enable ? 'enable' : 'disable';
    // A failed check becomes undefined, which counts as a no, so the dialog opens instead of the
    // switch running unasked.
    const advice = await host()
      .checkCanSkipModBackup({ serverId: server.id, fileName, action })
      .catch(() => undefined);
    if (advice?.success && advice.canSkip) return switchMod(server, mod, enable);
    // Closing the dialog resets just isAsking, so pending keeps the last mod and the dialog stays
    // mounted with its content.
    setPending({ mod, enable });
    setIsAsking(true);
  };
  return {
    toggle: (mod, enable) => void toggle(mod, enable),
    question: pending && (
      <ModBackupWarningDialog
        server={server}
        pending={pending}
        open={isAsking}
        onClose={() => setIsAsking(false)}
        onProceed={() => switchMod(server, pending.mod, pending.enable)}
      />
    ),
  };
}
