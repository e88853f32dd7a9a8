/** In the colour of the surrounding text. */
export function GoogleLogo() {
  return (
    <svg viewBox="0 0 24 24" aria-hidden className="fill-none stroke-current stroke-[3.5]">
      <path d="M18.5 6.2A8.5 8.5 0 1 0 20.5 12H12.5" />
    </svg>
  );
}
