/*
 * Lays out the gallery as one page: a header with a way back and a theme selection, and below it
 * the sections in a scroll area. The sections take no props and share nothing through this page,
 * so they can be moved or removed one by one.
 */
import { ChevronLeft } from 'lucide-react';
import { useNavigate } from 'react-router';
import { IconButton } from '../../ui/IconButton';
import { ScrollArea } from '../../ui/ScrollArea';
import { Select } from '../../ui/Select';
import { useTheme } from '../../ui/theme/ThemeProvider';
import { THEME_CLASSES, type Theme } from '../../ui/theme/themes';
import { Buttons } from './Buttons';
import { Choices } from './Choices';
import { Colours } from './Colours';
import { Feedback } from './Feedback';
import { Layers } from './Layers';
import { Lists } from './Lists';
import { Notices } from './Notices';
import { People } from './People';
import { Projects } from './Projects';
import { States } from './States';
import { TextFields } from './TextFields';
import { Wizard } from './Wizard';

/**
 * 'system' is added by hand because it is a choice of its own beside the entries of
 * `THEME_CLASSES`. The names are shown untranslated as labels.
 */
const THEMES: readonly Theme[] = [...THEME_CLASSES, 'system'];

/**
 * Every component in every state, as a reference for new screens and a visual check after changes. English
 * only.
 */
export function ComponentsPage() {
  const { theme, setTheme } = useTheme();
  const navigate = useNavigate();
  // The column has the full height and the header keeps its own. `min-h-0` lets the scroll area
  // shrink below the height of its content; without it, a flex item would grow with the sections
  // and push them out of the page.
  return (
    <div className="flex h-full flex-col">
      <header className="flex items-center gap-2 border-b px-5 py-3">
        <IconButton label="Back" onClick={() => navigate('/')} className="-ml-2">
          <ChevronLeft />
        </IconButton>
        <h1 className="flex-1 text-xl font-semibold">Components</h1>
        <Select
          label="Theme"
          className="max-w-48"
          value={theme}
          onValueChange={setTheme}
          options={THEMES.map((value) => ({ value, label: value }))}
        />
      </header>
      <ScrollArea className="min-h-0 flex-1">
        <div className="mx-auto flex max-w-4xl flex-col gap-8 p-5">
          <Colours />
          <Buttons />
          <TextFields />
          <Choices />
          <Wizard />
          <Notices />
          <Projects />
          <People />
          <Layers />
          <Lists />
          <Feedback />
          <States />
        </div>
      </ScrollArea>
    </div>
  );
}
