/**
 * The common look of text fields and selects. It works on the control itself and on a frame around it.
 */
export const TEXT_CONTROL = [
  'w-full rounded-lg border border-line-strong bg-field transition-colors',
  'focus-visible:border-accent focus-visible:outline-[3px] focus-visible:outline-offset-0 focus-visible:outline-accent-soft',
  'has-[input:focus-visible]:border-accent has-[input:focus-visible]:outline-[3px] has-[input:focus-visible]:outline-accent-soft',
  'aria-invalid:border-danger has-aria-invalid:border-danger disabled:opacity-45 has-[input:disabled]:opacity-45',
].join(' ');

/** The list of options below a control: as wide as the control, and limited by the height of the window. */
export const OPTION_LIST =
  'z-50 max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) animate-appear overflow-hidden rounded-lg border border-line-strong bg-card p-1 shadow-card';
