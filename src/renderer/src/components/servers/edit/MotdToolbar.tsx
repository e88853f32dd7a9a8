/*
 * Draws the colour swatches, style buttons, template menu and clear button for a message, and
 * turns each click into a callback. The message itself is not kept here: codes leave through
 * `onCode`, whole templates through `onPreset`, so the caller decides where a code lands. The only
 * state is in the custom colour popover, which holds its typed text and whether it is open. That
 * popover passes its result through the same `onCode` as the fixed buttons.
 */
import {
  Bold,
  Italic,
  Palette,
  RemoveFormatting,
  Sparkles,
  Strikethrough,
  Trash2,
  Underline,
  WandSparkles,
} from 'lucide-react';
import { DropdownMenu, Popover } from 'radix-ui';
import { useState } from 'react';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { useLayer } from '../../ui/layer-context';
import { MENU_SURFACE } from '../../ui/menu-entries';
import { Tooltip } from '../../ui/Tooltip';
import { MOTD_PRESETS } from './motd-presets';
import { hexToMinecraftColorCode, MINECRAFT_COLORS } from './motd-text';

/**
 * These codes include the "§", while those in `MINECRAFT_COLORS` are the bare character and get it
 * when clicked. `name` builds the keys for the label and the aria text, `tooltip` the key for the
 * hint; they differ where the hint has a text of its own. `as const` keeps the names literal, so
 * the keys built from them stay literal types too.
 */
const FORMATS = [
  { code: '§l', name: 'bold', tooltip: 'bold', icon: Bold },
  { code: '§o', name: 'italic', tooltip: 'italic', icon: Italic },
  { code: '§n', name: 'underline', tooltip: 'underline', icon: Underline },
  { code: '§m', name: 'strikethrough', tooltip: 'strikethrough', icon: Strikethrough },
  { code: '§k', name: 'obfuscated', tooltip: 'obfuscatedTooltip', icon: Sparkles },
  { code: '§r', name: 'reset', tooltip: 'resetTooltip', icon: RemoveFormatting },
] as const;

interface Props {
  /**
   * Adds only the button for free colours; the 16 fixed ones are shown either way.
   */
  readonly hasCustomColours: boolean;
  /**
   * Receives a complete code, ready to insert: "§a", "§l", or 14 characters such as
   * "§x§0§0§4§5§9§b" for a custom colour.
   */
  readonly onCode: (code: string) => void;
  /**
   * Receives the full text of a template, codes and line break included, not a piece to insert.
   */
  readonly onPreset: (motd: string) => void;
  /**
   * Runs on the first click, without a question, so any confirmation or undo is up to the caller.
   */
  readonly onClear: () => void;
}

/** Buttons for colours, styles and message templates. */
export function MotdToolbar({ hasCustomColours, onCode, onPreset, onClear }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap gap-1">
        {MINECRAFT_COLORS.map(({ code, name, hex }) => {
          // A swatch has no visible text, so the translated name goes into both its tooltip and
          // its aria label.
          const colour = t(`motd.colors.${name}`);
          return (
            <Tooltip key={code} text={`${colour} §${code}`}>
              <button
                type="button"
                aria-label={t('motd.toolbar.colorAria', { code, name: colour })}
                onClick={() => onCode(`§${code}`)}
                style={{ background: hex }}
                className="size-7 rounded-md border border-line-strong transition-transform hover:scale-110 motion-reduce:transition-none"
              />
            </Tooltip>
          );
        })}
        {hasCustomColours && <CustomColour onCode={onCode} />}
      </div>
      <div className="flex flex-wrap items-center gap-1">
        {FORMATS.map(({ code, name, tooltip, icon: Icon }) => (
          <Tooltip key={code} text={`${t(`motd.toolbar.${tooltip}`)} ${code}`}>
            <Button
              size="small"
              className="px-2!"
              aria-label={t(`motd.toolbar.${name}Aria`)}
              onClick={() => onCode(code)}
            >
              <Icon aria-hidden />
              {t(`motd.toolbar.${name}`)}
            </Button>
          </Tooltip>
        ))}
        <div className="ml-auto flex gap-1">
          <Presets onPreset={onPreset} />
          <IconButton size="small" label={t('motd.toolbar.clearAll')} onClick={onClear}>
            <Trash2 />
          </IconButton>
        </div>
      </div>
    </div>
  );
}

/**
 * Choosing an entry by mouse or keyboard hands over its text, and Radix then closes the menu.
 * `modal={false}` leaves the rest of the page usable while the menu is open.
 */
function Presets({ onPreset }: Pick<Props, 'onPreset'>) {
  const { t } = useTranslation('dashboard');
  // The menu is mounted inside the surrounding layer's element. Without one, `container` is
  // undefined and Radix uses the document's body.
  const around = useLayer();
  return (
    <DropdownMenu.Root modal={false}>
      <DropdownMenu.Trigger asChild>
        <Button size="small">
          <WandSparkles aria-hidden />
          {t('motd.toolbar.presets')}
        </Button>
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal container={around?.element}>
        <DropdownMenu.Content
          align="end"
          sideOffset={4}
          collisionPadding={8}
          className={`${MENU_SURFACE} max-h-(--radix-dropdown-menu-content-available-height) max-w-80 overflow-y-auto`}
        >
          {MOTD_PRESETS.map(({ name, motd }) => (
            <DropdownMenu.Item
              key={name}
              onSelect={() => onPreset(motd)}
              className="flex cursor-pointer flex-col rounded-md px-2 py-1 outline-none data-highlighted:bg-raised"
            >
              <span className="font-medium">{t(`motd.presets.${name}.name`)}</span>
              <span className="text-xs text-muted">{t(`motd.presets.${name}.desc`)}</span>
            </DropdownMenu.Item>
          ))}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

/**
 * The colour picker and the text field edit the same string, which may be incomplete while the
 * user types. With "#0045" there is no code: the field keeps the text, the button is disabled, and
 * the picker shows black, because a native colour input accepts only a full value.
 */
function CustomColour({ onCode }: Pick<Props, 'onCode'>) {
  const { t } = useTranslation('dashboard');
  const around = useLayer();
  // Controlled here so that `apply` can close the popover; Radix reports its own closing, such as
  // by Escape, through `onOpenChange`.
  const [isOpen, setIsOpen] = useState(false);
  // Lives outside the popover's content, so the last colour is still there when it opens again.
  const [colour, setColour] = useState('#00459b');
  // Derived on each render, so it cannot disagree with the text. Upper and lower case give the
  // same code: "#00459B" and "#00459b" both become "§x§0§0§4§5§9§b".
  const code = hexToMinecraftColorCode(colour);
  const apply = () => {
    // Enter in the text field gets here even while the button is disabled, so the check is needed
    // for invalid text.
    if (!code) return;
    onCode(code);
    setIsOpen(false);
  };
  return (
    <Popover.Root open={isOpen} onOpenChange={setIsOpen}>
      <Popover.Trigger asChild>
        <Button
          square
          size="small"
          title={t('motd.toolbar.customHexTooltip')}
          aria-label={t('motd.toolbar.customHexAria')}
        >
          <Palette aria-hidden />
        </Button>
      </Popover.Trigger>
      <Popover.Portal container={around?.element}>
        <Popover.Content
          sideOffset={6}
          collisionPadding={8}
          className="z-50 flex w-56 animate-appear flex-col gap-2 rounded-lg border border-line-strong bg-card p-3 shadow-card outline-none"
        >
          <strong className="font-medium">{t('motd.toolbar.customHexTitle')}</strong>
          <div className="flex gap-2">
            <input
              type="color"
              aria-label={t('motd.toolbar.customHexTitle')}
              value={code ? colour : '#000000'}
              onChange={(event) => setColour(event.target.value)}
              className="h-8 w-10 shrink-0 cursor-pointer rounded-lg border border-line-strong bg-field p-1"
            />
            <Input
              mono
              aria-label={t('motd.toolbar.customHexAria')}
              placeholder="#00459B"
              maxLength={7}
              className="min-w-0"
              value={colour}
              onChange={(event) => setColour(event.target.value)}
              onKeyDown={(event) => event.key === 'Enter' && apply()}
            />
          </div>
          <Button variant="soft" disabled={!code} onClick={apply}>
            {t('motd.toolbar.applyColor')}
          </Button>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
