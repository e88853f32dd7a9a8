/*
 * Renders one icon button for the Minecraft accounts in the store. With no account stored, a click
 * starts the sign-in at once; otherwise it opens a menu to switch, add, sign out or forget. The
 * component keeps no state: each entry calls a function of `minecraft-accounts`, and the button
 * and menu are built again from what the store then holds.
 */
import { LogOut, Trash2, UserRound, UserRoundPlus } from 'lucide-react';
import { useTranslation } from '../../locales/useTranslation';
import { Head } from '../ui/Head';
import { IconButton } from '../ui/IconButton';
import { Menu } from '../ui/Menu';
import type { MenuEntry } from '../ui/menu-entries';
import {
  forgetMinecraftAccount,
  openAuth,
  selectActiveAccount,
  selectIsBusy,
  signOutOfMinecraft,
  switchAccount,
  useMinecraftAccountsStore,
} from './minecraft-accounts';

/** Shows the active Microsoft account, with a menu to change it. */
export function MinecraftAccountButton() {
  const { t } = useTranslation('common');
  const accounts = useMinecraftAccountsStore(({ snapshot }) => snapshot.accounts);
  const active = useMinecraftAccountsStore(selectActiveAccount);
  const isBusy = useMinecraftAccountsStore(selectIsBusy);
  const label = t('common.sidebar.minecraftAccount');

  if (accounts.length === 0) {
    return (
      <IconButton label={label} tooltipSide="right" loading={isBusy} onClick={() => void openAuth()}>
        <UserRound aria-hidden />
      </IconButton>
    );
  }
  const leaving: readonly MenuEntry[] = [
    { kind: 'separator', id: 'end' },
    {
      kind: 'action',
      id: 'sign-out',
      label: t('common.sidebar.signOut'),
      icon: <LogOut aria-hidden />,
      onSelect: () => void signOutOfMinecraft(),
    },
    {
      kind: 'action',
      id: 'forget',
      label: t('joining.forgetAccount'),
      icon: <Trash2 aria-hidden />,
      danger: true,
      onSelect: () => void signOutOfMinecraft({ forget: true }),
    },
  ];
  // Compares objects, not ids, so `active` must be an element of this same array. Without an
  // active account nothing is removed, and the submenu offers every stored account.
  const others = accounts.filter((account) => account !== active);
  const forgetting: readonly MenuEntry[] = [
    {
      kind: 'submenu',
      id: 'forget-other',
      label: t('joining.forgetOther'),
      icon: <Trash2 aria-hidden />,
      entries: others.map(({ accountId, name }) => ({
        kind: 'action',
        id: accountId,
        label: name,
        danger: true,
        onSelect: () => void forgetMinecraftAccount(accountId),
      })),
    },
  ];
  // With A active and B stored as well, the menu holds the title, A checked, B, add, the submenu
  // with B, a separator, sign-out and forget. With A alone the submenu is dropped; with no active
  // account the last three are.
  return (
    <Menu
      side="right"
      entries={[
        { kind: 'heading', id: 'title', label },
        ...accounts.map(
          ({ accountId, name }): MenuEntry => ({
            kind: 'check',
            id: accountId,
            label: name,
            icon: <Head name={name} size="small" className="size-5!" />,
            checked: accountId === active?.accountId,
            // Unchecking the current account reports false, which is ignored: an account is left
            // by signing out, not by unchecking.
            onCheckedChange: (isChosen) => isChosen && void switchAccount(accountId),
          }),
        ),
        {
          kind: 'action',
          id: 'add',
          label: t('common.sidebar.addAccount'),
          icon: <UserRoundPlus aria-hidden />,
          onSelect: () => void openAuth(),
        },
        ...(others.length > 0 ? forgetting : []),
        ...(active ? leaving : []),
      ]}
    >
      <IconButton label={active ? `${label}: ${active.name}` : label} tooltipSide="right" loading={isBusy}>
        {!isBusy && (active ? <Head name={active.name} size="small" /> : <UserRound aria-hidden />)}
      </IconButton>
    </Menu>
  );
}
