/*
 * Lists the defined shortcuts in a dialog, grouped by category in the order of the definitions. It
 * takes no props: the store holds the open flag, so other components can open it, and closing
 * writes back to the same flag. The ids and categories also form the text keys, so a new
 * definition needs matching texts under `shortcuts.action` and `shortcuts.category`.
 */
import { useTranslation } from '../../../locales/useTranslation';
import { useShortcutsStore } from '../../../stores/useShortcutsStore';
import { Dialog } from '../../ui/Dialog';
import { SHORTCUT_DEFINITIONS } from './definitions';
import { KeyCombo } from './KeyCombo';

export function KeyboardShortcutsModal() {
  const { t } = useTranslation('settings');
  const open = useShortcutsStore((state) => state.isReferenceModalOpen);
  const setOpen = useShortcutsStore((state) => state.setReferenceModalOpen);
  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      title={t('shortcuts.title')}
      description={t('shortcuts.description')}
    >
      <div className="flex flex-col gap-5">
        {SHORTCUT_DEFINITIONS.map(({ category, shortcuts }) => (
          <section key={category}>
            <h3 className="mb-1 text-xs font-medium text-muted">{t(`shortcuts.category.${category}`)}</h3>
            <ul>
              {shortcuts.map(({ id, keys }) => (
                <li
                  key={id}
                  className="flex min-h-9 items-center justify-between gap-6 border-b last:border-b-0"
                >
                  {t(`shortcuts.action.${id}`)}
                  <KeyCombo keys={keys} />
                </li>
              ))}
            </ul>
          </section>
        ))}
      </div>
    </Dialog>
  );
}
