/*
 * Offers terminal commands for updating a packaged installation, one tab per package manager.
 * PackageCommands takes the detected manager from the update information to pick the first tab,
 * then passes the command of the selected tab to CommandLine, which shows it and copies it on a
 * click. Nothing is executed here: the user runs the command. CommandLine knows nothing of package
 * managers, so other dialogs can give it any command.
 */
import { Check, Copy } from 'lucide-react';
import { useState } from 'react';
import type { UpdateInfo } from '#shared/types/contract/app/updates';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Tabs } from '../../ui/Tabs';
import { useCopy } from '../../ui/useCopy';

/**
 * The keys are also the tab ids and, through Manager, the allowed values of the tab state, so a
 * new manager needs an entry here and in MANAGERS.
 */
const COMMANDS = {
  apt: 'sudo apt update && sudo apt --only-upgrade install vezorivarive',
  snap: 'sudo snap refresh vezorivarive',
  flatpak: 'flatpak update com.vezorivarive.app',
} as const;

type Manager = keyof typeof COMMANDS;

const MANAGERS = [
  { id: 'apt', label: 'APT / Deb' },
  { id: 'snap', label: 'Snap' },
  { id: 'flatpak', label: 'Flatpak' },
] as const;

const isManager = (name: string): name is Manager => name in COMMANDS;

interface LineProps {
  readonly title: string;
  readonly command: string;
}

/** A command for a terminal, with a button to copy it. */
export function CommandLine({ title, command }: LineProps) {
  const { t } = useTranslation('common');
  const { copied, copy } = useCopy();
  const isCopied = copied !== undefined;
  return (
    <div className="flex flex-col gap-2 rounded-xl border border-line-strong p-3">
      <p className="flex items-center justify-between gap-4 text-xs text-muted">
        {title}
        <Button size="small" onClick={() => copy(command)}>
          {isCopied ? <Check aria-hidden /> : <Copy aria-hidden />}
          {t(isCopied ? 'update.copied' : 'update.copyCommand')}
        </Button>
      </p>
      <code className="font-mono text-xs wrap-anywhere">{command}</code>
    </div>
  );
}

/** The update command of each package manager, starting with the one in use. */
export function PackageCommands({ info }: { readonly info: UpdateInfo }) {
  const { t } = useTranslation('common');
  const { detectedManager: detected, updateCommand } = info;
  // Only the starting value: a manager without a tab, such as 'direct', starts on 'apt', and later
  // changes come from the tabs.
  const [manager, setManager] = useState<Manager>(isManager(detected) ? detected : 'apt');
  // The command from the host wins only on the tab of the detected manager. With 'snap' detected
  // and an updateCommand set, the Snap tab shows that command, while the APT tab shows the one
  // from COMMANDS. A missing or empty updateCommand falls back to COMMANDS too.
  const command = (manager === detected && updateCommand) || COMMANDS[manager];
  return (
    <div className="flex flex-col gap-2">
      <p>{t('update.packageManager')}</p>
      <Tabs label={t('update.packageManager')} tabs={MANAGERS} value={manager} onValueChange={setManager}>
        <CommandLine title={t('update.runInTerminal')} command={command} />
      </Tabs>
      <p className="text-xs text-muted">{t('update.detectedManager', { manager: detected.toUpperCase() })}</p>
    </div>
  );
}
