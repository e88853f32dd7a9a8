// Sets the theme before the first paint, so that no other theme flashes up. ThemeProvider takes over afterwards.
try {
  const stored = localStorage.getItem('vezorivarive-ui-theme') ?? '';
  const desktop = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  const theme = stored === 'system' ? desktop : stored;
  // The theme classes of themes.ts, which this script cannot import.
  if (/^(light|dark|quorl|(halloween|xmas)-(light|dark)|catppuccin-mocha)$/.test(theme)) {
    document.documentElement.classList.add(theme);
  }
} catch {
  // Without local storage, the default theme of the style sheet applies.
}
