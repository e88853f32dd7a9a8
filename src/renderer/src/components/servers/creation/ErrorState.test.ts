/*
 * Renders the failure panel to static HTML and checks which texts a user would read, then checks
 * the Markdown report as a plain string. Install states are made with the store's own functions,
 * so a case only has to name a step and its causes, or a failure from the host. The markup is
 * reduced to an ordered list of texts, which fixes the order on the screen as well as the wording.
 * No DOM is needed, and effects and click handlers do not run in this kind of rendering.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { MemoryRouter } from 'react-router';
import { beforeAll, expect, it } from 'vitest';
import { textsReady } from '../../../locales/i18n';
import { createInitialInstallState, failed, type InstallState } from '../../../stores/install-state';
import { ErrorState } from './ErrorState';
import { errorReport } from './error-report';

// Vitest waits for a promise returned from this hook, so the texts are loaded before the first
// render. Without it, the English texts expected below could be missing.
beforeAll(() => textsReady);

const config = {
  serverType: 'vanilla',
  serverDirectory: '/servers/a',
  ram: 4096,
  javaPath: 'jdk-21',
} as const;

/**
 * MemoryRouter supplies the router context without a browser address.
 */
const markupOf = (install: InstallState): string =>
  renderToStaticMarkup(createElement(MemoryRouter, null, createElement(ErrorState, { install })));

/** The texts shown for a failure with these causes at this step. */
function textsOf(currentStep: number, categories: readonly string[]): readonly string[] {
  // Title and description are derived from the category, so an expected text shows both which
  // cause was used and which of its fields.
  const descriptions = categories.map((category) => ({
    category,
    title: `${category} title`,
    description: `${category} description`,
  }));
  // An empty list of causes falls back to 'unknown', which keeps the primary category a string.
  const errorInfo = {
    ...{ categories, descriptions, matchedLines: [], title: '', description: '' },
    primaryCategory: categories[0] ?? 'unknown',
  };
  const install = failed(
    { ...createInitialInstallState('a', config), currentStep },
    { message: 'The service is gone', errorInfo },
  );
  // Icons are removed first, then the markup is cut at each tag and the empty pieces between
  // neighbouring tags are dropped. React escapes characters such as apostrophes and ampersands, so
  // an expected text with one of them would have to be written in its escaped form.
  return markupOf(install)
    .replace(/<svg.*?<\/svg>/g, '')
    .split(/<[^>]+>/)
    .filter(Boolean);
}

const GENERAL =
  'We encountered an issue while setting up your server. You can try again or check the console output.';
const ACTIONS = ['Try Again', 'Change Choices', 'Copy Diagnostics', 'Discord Support'];

// At step 0 the title speaks of the setup, at step 1 of the launch, unless a cause can only occur
// during preparation, as with server_already_running. The cause 'unknown' is not listed: alone it
// leads to the general text with the raw message below it, and next to another cause it
// disappears.
it.each<[step: number, causes: readonly string[], shown: readonly string[]]>([
  [0, ['strange_files'], ['Server setup failed', 'STRANGE_FILES', 'strange_files description']],
  [1, ['strange_game'], ['Server launch failed', 'STRANGE_GAME', 'strange_game description']],
  [
    1,
    ['unknown', 'server_already_running'],
    ['Server setup failed', 'SERVER_ALREADY_RUNNING', 'server_already_running description'],
  ],
  [1, ['unknown'], ['Server launch failed', 'SERVER/STARTUP_FAILED', GENERAL, 'The service is gone']],
  [
    1,
    ['one', 'two'],
    [
      'Server launch failed',
      'ONE',
      'one description',
      'Other possible causes detected:',
      'two title',
      'TWO',
      'two description',
    ],
  ],
])('explains a failure at step %i with the causes %j', (step, causes, shown) => {
  // The buttons come last in each case, whatever the causes are, so their labels are appended here
  // instead of being repeated in the table.
  expect(textsOf(step, causes)).toEqual([...shown, ...ACTIONS]);
});

it('shows the advice of the host instead of the likely cause', () => {
  const [category, title, description] = ['download_error', 'Download failed', 'Check your connection.'];
  const install = failed(createInitialInstallState('a', config), {
    message: 'answered 503',
    failure: { code: 'serviceRefuses', values: { service: 'meta.fabricmc.net', status: 503 } },
    errorInfo: {
      ...{ categories: [category], matchedLines: [], primaryCategory: category, title, description },
      descriptions: [{ category, title, description }],
    },
  });
  // The badge still comes from the category, while the description is built from the code and the
  // values of the failure, here the service name and the status 503.
  const markup = markupOf(install);
  expect(markup).toContain('DOWNLOAD_ERROR');
  expect(markup).toContain(
    'meta.fabricmc.net cannot help at the moment (error 503). Try again in a few minutes.',
  );
  expect(markup).not.toContain(description);
});

it('the report contains the failure, the end of the console and details of the computer', () => {
  const shown = { title: 'Server setup failed', code: 'DISK_FULL', description: 'Free up some space.' };
  // A fixed time makes the timestamp predictable. The report prints it in UTC, so the time zone of
  // the computer does not matter.
  const now = new Date('2026-03-04T05:06:07.089Z');
  const head = [
    '### Error Report',
    '- **Title**: Server setup failed',
    '- **Error Code**: `DISK_FULL`',
    '- **Description**: Free up some space.',
    '- **Timestamp**: 2026-03-04T05:06:07.089Z',
  ].join('\n');
  // With an empty log and no diagnostics, the report ends after the head, without an empty log
  // section.
  expect(errorReport(shown, { log: [] }, now)).toBe(head);

  // Both limits apply here. Of these 61 lines the last 50 remain: 49 with 50 characters, 49 line
  // breaks and the 11 characters of the error make 2510. The cut to 2000 then leaves 1988
  // characters before the last line break and the error.
  const log = [...Array.from({ length: 60 }, (_, id) => `${id}`.padEnd(50, '.')), 'ERROR: Full'];
  const report = errorReport(shown, { log, diagnostics: '## This Computer' }, now);
  // If the head or the section title differs, the split gives one piece only, and the empty
  // default makes the next check fail with a readable message.
  const [, around = ''] = report.split(`${head}\n\n### Recent Log Context\n`);
  expect(around).toMatch(/^```\n[\s\S]{1988}\nERROR: Full\n```\n\n## This Computer$/);
});
