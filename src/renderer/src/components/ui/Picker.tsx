import { useVirtualizer } from '@tanstack/react-virtual';
import { Check, ChevronsUpDown, Search } from 'lucide-react';
import { Popover } from 'radix-ui';
import {
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react';
import { cx } from '../../lib/cx';
import { FieldContext, useField } from './field-context';
import { Input } from './Input';
import { LayerContext, useLayer } from './layer-context';
import { findOptions, moveInList } from './picker-rules';
import { ScrollArea } from './ScrollArea';
import { Skeleton } from './Skeleton';
import { TEXT_CONTROL } from './text-control';

export interface PickerOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  /** A badge at the end of the line. */
  readonly end?: ReactNode;
  readonly disabled?: boolean;
}

interface ListProps<Value extends string> {
  /** Undefined while they are on their way. */
  readonly options: readonly PickerOption<Value>[] | undefined;
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  /** The placeholder of the search. */
  readonly searchLabel: string;
  /** What the list says when nothing matches. */
  readonly nothingFound: string;
  /** Stands beside the search: lets more into the list, or less. */
  readonly filter?: ReactNode;
}

interface Props<Value extends string> extends ListProps<Value> {
  readonly placeholder?: string;
  readonly disabled?: boolean;
  /** Stands beside the chosen value: a sign that something is wrong with it. */
  readonly mark?: ReactNode;
  /** The accessible name, where no Field or SettingRow gives one. */
  readonly label?: string;
  /** A button that takes the place of the field, such as a FilterButton. */
  readonly trigger?: ReactElement;
  readonly className?: string;
  /** Further choices that depend on the value, each an element of its own. With them, the list stays open. */
  readonly children?: ReactNode;
}

/** The room that a list needs below its field; with less, it opens above. */
const LEAST_HEIGHT = 240;

/** One of many, found by typing. The list opens below its field. */
export function Picker<Value extends string>(props: Props<Value>) {
  const { placeholder, disabled, mark, label, trigger, className, children, ...list } = props;
  const { options, value, onValueChange } = list;
  const { id, 'aria-labelledby': fieldLabel, ...wiring } = useField();
  const valueId = useId();
  const around = useLayer();
  const field = useRef<HTMLButtonElement>(null);
  const [panel, setPanel] = useState<HTMLElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [fitsBelow, setFitsBelow] = useState(true);
  const chosen = options?.find((option) => option.value === value);

  const changeOpen = (open: boolean) => {
    const bottom = field.current?.getBoundingClientRect().bottom ?? 0;
    if (open) setFitsBelow(window.innerHeight - bottom >= LEAST_HEIGHT);
    setIsOpen(open);
  };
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
            {/* The label outside is that of the value, not of what is in here. */}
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

const ROW_HEIGHT = 28;

function SearchableList<Value extends string>(props: ListProps<Value> & { readonly rows: number }) {
  const { options, value, onValueChange, searchLabel, nothingFound, filter, rows } = props;
  const [search, setSearch] = useState('');
  const found = useMemo(() => findOptions(options ?? [], search), [options, search]);
  const [active, setActive] = useState(() =>
    Math.max(
      0,
      found.findIndex((option) => option.value === value),
    ),
  );
  const position = Math.min(active, found.length - 1);
  const listId = useId();
  const viewport = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer({
    count: found.length,
    getScrollElement: () => viewport.current,
    estimateSize: () => ROW_HEIGHT,
    initialOffset: Math.max(0, position - 1) * ROW_HEIGHT,
    initialRect: { width: 0, height: rows * ROW_HEIGHT },
    paddingStart: 4,
    paddingEnd: 4,
    scrollPaddingStart: 4,
    // Above the rows that fade.
    scrollPaddingEnd: 40,
    overscan: 4,
  });

  const choose = (option: PickerOption<Value> | undefined) => {
    if (option && !option.disabled) onValueChange(option.value);
  };
  const press = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const next = moveInList(event, position, found.length, rows - 1);
    if (next !== undefined && found.length > 0) {
      setActive(next);
      virtualizer.scrollToIndex(next);
    } else if (event.key === 'Enter') choose(found[position]);
    else return;
    event.preventDefault();
  };
  const searchFor = (text: string) => {
    setSearch(text);
    setActive(0);
    virtualizer.scrollToOffset(0);
  };

  const height = Math.min(options?.length || rows, rows) * ROW_HEIGHT + 8;
  return (
    <>
      <div className="flex shrink-0 items-center gap-3 border-b p-1.5">
        <Input
          role="combobox"
          aria-label={searchLabel}
          aria-expanded
          aria-autocomplete="list"
          aria-controls={listId}
          aria-activedescendant={found[position] && `${listId}-${position}`}
          icon={<Search aria-hidden />}
          placeholder={searchLabel}
          value={search}
          onChange={(event) => searchFor(event.target.value)}
          onKeyDown={press}
        />
        {filter && <div className="shrink-0 pr-1.5">{filter}</div>}
      </div>
      <div className="flex min-h-9 flex-col" style={{ height }}>
        <ScrollArea fade viewportRef={viewport} className="min-h-0 flex-1">
          <div
            id={listId}
            role="listbox"
            aria-label={searchLabel}
            aria-busy={!options}
            className="relative"
            style={{ height: found.length ? virtualizer.getTotalSize() : undefined }}
          >
            {virtualizer.getVirtualItems().map(({ index, start }) => {
              const option = found[index];
              if (!option) return null;
              const isChosen = option.value === value;
              return (
                // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are pressed in the search field.
                // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the search field.
                <div
                  key={option.value}
                  id={`${listId}-${index}`}
                  role="option"
                  aria-selected={isChosen}
                  aria-disabled={option.disabled}
                  aria-setsize={found.length}
                  aria-posinset={index + 1}
                  onPointerMove={() => setActive(index)}
                  onClick={() => choose(option)}
                  style={{ transform: `translateY(${start}px)`, height: ROW_HEIGHT }}
                  className={cx(
                    'absolute inset-x-1 flex items-center gap-2 rounded-md px-2',
                    index === position && 'bg-raised',
                    isChosen && 'font-medium',
                    option.disabled ? 'text-faint' : 'cursor-pointer',
                  )}
                >
                  <span className="min-w-0 flex-1 truncate">{option.label}</span>
                  {option.end}
                  {isChosen && <Check className="size-4 shrink-0 text-accent" aria-hidden />}
                </div>
              );
            })}
          </div>
          {!options &&
            Array.from({ length: rows }, (_, row) => row).map((row) => (
              <div key={row} className="flex h-7 items-center px-3">
                <Skeleton className="h-3 w-24" />
              </div>
            ))}
          {options && found.length === 0 && (
            <p role="status" className="absolute inset-0 grid place-items-center px-3 text-center text-muted">
              {nothingFound}
            </p>
          )}
        </ScrollArea>
      </div>
    </>
  );
}
