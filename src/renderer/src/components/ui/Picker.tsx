/*
 * Combines a button that shows the chosen option with a popover that holds a searchable list and
 * optional further controls. The parent owns the chosen value, while the picker keeps only whether
 * it is open, where it may open and, inside the list, the search text. A choice travels from the
 * list through the picker to the parent, and then closes the popover unless there are further
 * controls. Contexts inside the popover give nested layers a place to attach and shield the search
 * field from the surrounding field's label.
 */
import { Check, ChevronsUpDown } from 'lucide-react';
import { Popover } from 'radix-ui';
import { type ReactElement, type ReactNode, useId, useMemo, useRef, useState } from 'react';
import { cx } from '../../lib/cx';
import { FieldContext, useField } from './field-context';
import { LayerContext, useLayer } from './layer-context';
import { PickerList } from './PickerList';
import { findOptions } from './picker-rules';
import { Skeleton } from './Skeleton';
import { TEXT_CONTROL } from './text-control';

export interface PickerOption<Value extends string> {
  /**
   * Must be unique within the options, because the list uses it as the key of the row.
   */
  readonly value: Value;
  readonly label: string;
  /** A badge at the end of the option. */
  readonly end?: ReactNode;
  readonly disabled?: boolean;
}

interface ListProps<Value extends string> {
  /** Undefined while loading. */
  readonly options: readonly PickerOption<Value>[] | undefined;
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  /** The placeholder of the search field. */
  readonly searchLabel: string;
  /** The text of the list when nothing matches. */
  readonly nothingFound: string;
  /** A control beside the search field that filters the options. */
  readonly filter?: ReactNode;
}

interface Props<Value extends string> extends ListProps<Value> {
  readonly placeholder?: string;
  readonly disabled?: boolean;
  /** A warning icon beside the chosen value. */
  readonly mark?: ReactNode;
  /** The accessible name, when no Field or SettingRow provides one. */
  readonly label?: string;
  /** A button that replaces the field, such as a FilterButton. */
  readonly trigger?: ReactElement;
  /**
   * Styles the built-in button, so it has no effect together with `trigger`.
   */
  readonly className?: string;
  /** Further controls that depend on the value. With them, the list stays open after a choice. */
  readonly children?: ReactNode;
}

/** The list opens above its field when there is less space than this below. */
const MIN_HEIGHT = 240;

/** Chooses one of many options with a search. The list opens below the field. */
export function Picker<Value extends string>(props: Props<Value>) {
  // The rest goes to the list unchanged, so a new prop that is meant for the picker itself must be
  // taken out here.
  const { placeholder, disabled, mark, label, trigger, className, children, ...list } = props;
  const { options, value, onValueChange } = list;
  // The label is taken out of the wiring because the button joins it with `valueId`. A label
  // reference replaces the button's text as its accessible name, so without the second id the
  // chosen value would not be read out.
  const { id, 'aria-labelledby': fieldLabel, ...wiring } = useField();
  const valueId = useId();
  // The popover is rendered inside the surrounding layer if there is one, and otherwise in the
  // page body.
  const around = useLayer();
  const field = useRef<HTMLButtonElement>(null);
  // State instead of a ref: setting it renders again, so the layer context receives the element
  // once it exists.
  const [panel, setPanel] = useState<HTMLElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [fitsBelow, setFitsBelow] = useState(true);
  // Undefined while the options load or when the value is not among them. The button then shows
  // the raw value, or the placeholder if there is no value.
  const chosen = options?.find((option) => option.value === value);

  // Measures the space just before opening. In a window 800 pixels high, a field ending at 500
  // leaves 300, so the list is held below; one ending at 600 leaves 200, so Radix may move the
  // list above.
  const changeOpen = (open: boolean) => {
    const bottom = field.current?.getBoundingClientRect().bottom ?? 0;
    if (open) setFitsBelow(window.innerHeight - bottom >= MIN_HEIGHT);
    setIsOpen(open);
  };
  // Passed to the list after the spread props, so it takes the place of the parent's
  // `onValueChange` there.
  const choose = (next: Value) => {
    onValueChange(next);
    if (!children) setIsOpen(false);
  };

  return (
    <Popover.Root open={isOpen} onOpenChange={changeOpen}>
      <Popover.Trigger asChild ref={field} disabled={disabled}>
        {trigger ?? (
          <button
            type="button"
            id={id}
            {...wiring}
            aria-labelledby={fieldLabel && `${fieldLabel} ${valueId}`}
            aria-label={label && [label, chosen?.label].filter(Boolean).join(': ')}
            className={cx(
              TEXT_CONTROL,
              'flex h-8 items-center gap-2 pr-2 pl-2.5 text-left data-[state=open]:border-accent',
              className,
            )}
          >
            <span id={valueId} className={cx('min-w-0 truncate', !value && 'text-muted')}>
              {chosen?.label ?? value ?? placeholder}
            </span>
            {mark && <span className="text-starting [&>svg]:size-4">{mark}</span>}
            <ChevronsUpDown className="ml-auto size-4 shrink-0 text-muted" aria-hidden />
          </button>
        )}
      </Popover.Trigger>
      <Popover.Portal container={around?.element}>
        <Popover.Content
          ref={setPanel}
          align="start"
          sideOffset={4}
          collisionPadding={8}
          avoidCollisions={!fitsBelow}
          aria-label={label}
          aria-labelledby={fieldLabel}
          className="z-50 flex max-h-(--radix-popover-content-available-height) w-(--radix-popover-trigger-width) min-w-60 animate-appear flex-col overflow-hidden rounded-lg border border-line-strong bg-card shadow-card outline-none"
        >
          <LayerContext value={{ close: () => setIsOpen(false), element: panel }}>
            {/* The surrounding Field labels the value, not the controls in here. */}
            <FieldContext value={{}}>
              <SearchableList {...list} onValueChange={choose} rows={children ? 5 : 8} />
              {children && <div className="shrink-0 *:border-t *:px-3 *:py-2">{children}</div>}
            </FieldContext>
          </LayerContext>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/**
 * In pixels. The loading rows use `h-7`, which is the same height at the default font size, so
 * change both together.
 */
const ROW_HEIGHT = 28;

/**
 * Keeps the search text inside the popover content, which is removed on closing, so each opening
 * starts with an empty search. The height comes from all options, not the matching ones, so the
 * panel does not shrink while the user types. With 8 rows, 3 options give 3 * 28 + 8 = 92 pixels
 * and 20 options give 232. No options, or none loaded yet, also count as 8 rows. The extra 8
 * pixels are the margins of 4 above and below the rows.
 */
function SearchableList<Value extends string>(props: ListProps<Value> & { readonly rows: number }) {
  const { options, value, onValueChange, searchLabel, nothingFound, filter, rows } = props;
  const [search, setSearch] = useState('');
  // The fallback to an empty array stays inside the memo, so it does not create a new dependency
  // on each render while loading.
  const matchingOptions = useMemo(() => findOptions(options ?? [], search), [options, search]);
  return (
    <PickerList
      entries={matchingOptions}
      keyOf={(option) => option.value}
      value={value}
      isDisabled={({ disabled }) => disabled}
      onChoose={(option) => onValueChange(option.value)}
      search={search}
      onSearchChange={setSearch}
      searchLabel={searchLabel}
      isLoading={!options}
      rowHeight={ROW_HEIGHT}
      rows={rows}
      height={Math.min(options?.length || rows, rows) * ROW_HEIGHT + 8}
      hasMargin
      rowClass={({ disabled }, { isChosen, isActive }) =>
        cx(
          'flex gap-2 rounded-md px-2',
          isActive && 'bg-raised',
          isChosen && 'font-medium',
          disabled && 'text-faint',
        )
      }
      beside={filter && <div className="shrink-0 pr-1.5">{filter}</div>}
      instead={
        options ? (
          matchingOptions.length === 0 && (
            <p role="status" className="absolute inset-0 grid place-items-center px-3 text-center text-muted">
              {nothingFound}
            </p>
          )
        ) : (
          <LoadingRows count={rows} />
        )
      }
    >
      {({ label, end }, { isChosen }) => (
        <>
          <span className="min-w-0 flex-1 truncate">{label}</span>
          {end}
          {isChosen && <Check className="size-4 shrink-0 text-accent" aria-hidden />}
        </>
      )}
    </PickerList>
  );
}

/**
 * Fills the list while the options are undefined, with as many rows as its reserved height can
 * show.
 */
const LoadingRows = ({ count }: { readonly count: number }) =>
  Array.from({ length: count }, (_, row) => row).map((row) => (
    <div key={row} className="flex h-7 items-center px-3">
      <Skeleton className="h-3 w-24" />
    </div>
  ));
