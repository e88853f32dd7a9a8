/**
 * The look that everything into which one writes or chooses has in common. It works on the control itself and on
 * a frame around it.
 */
export const TEXT_CONTROL = [
  'w-full rounded-lg border border-line-strong bg-field transition-colors',
  'focus-visible:border-accent focus-visible:outline-[3px] focus-visible:outline-offset-0 focus-visible:outline-accent-soft',
  'has-[input:focus-visible]:border-accent has-[input:focus-visible]:outline-[3px] has-[input:focus-visible]:outline-accent-soft',
  'aria-invalid:border-danger has-aria-invalid:border-danger disabled:opacity-45 has-[input:disabled]:opacity-45',
].join(' ');
