// Runs before anything is painted, so that no other theme flashes up first. What it does for the first moment,
// ThemeProvider does from then on.
try {
  const stored = localStorage.getItem('vezorivarive-ui-theme') ?? '';
  const desktop = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  const theme = stored === 'system' ? desktop : stored;
  if (/^(light|dark|quorl|(halloween|xmas)-(light|dark)|catppuccin-mocha)$/.test(theme)) {
    document.documentElement.classList.add(theme);
  }
} catch {
  // Without local storage the style sheet's default theme stands.
}
