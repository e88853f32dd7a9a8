/*
 * Starts the window: it installs the page-wide behaviour, finds the element to draw in, and
 * renders the application once the texts of the stored language are loaded.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { App } from './app/App';
import { ignoreMisdirectedDoubleClicks } from './app/ignore-misdirected-double-clicks';
import { suppressPageBehaviour } from './app/suppress-page-behaviour';
import { ScreenBoundary } from './components/ui/ScreenBoundary';
import { ThemeProvider } from './components/ui/theme/ThemeProvider';
import { DEFAULT_THEME, THEME_STORAGE_KEY } from './components/ui/theme/themes';
import { keepFocus } from './lib/keep-focus';
import { textsReady } from './locales/i18n';
import './styles/index.css';

suppressPageBehaviour();
ignoreMisdirectedDoubleClicks();
keepFocus();

const root = document.getElementById('root');
if (!root) throw new Error('The page has no element with the id "root".');
const reactRoot = createRoot(root);
/**
 * Only describes the tree. The components first run inside `render`, after `textsReady`, so the
 * first screen finds its texts instead of showing bare keys.
 */
const application = (
  <ThemeProvider defaultTheme={DEFAULT_THEME} storageKey={THEME_STORAGE_KEY}>
    <ScreenBoundary>
      <App />
    </ScreenBoundary>
  </ThemeProvider>
);
// `flushSync` also runs the effects before the first frame, so the host sends its data one frame earlier.
void textsReady.then(() => flushSync(() => reactRoot.render(application)));
