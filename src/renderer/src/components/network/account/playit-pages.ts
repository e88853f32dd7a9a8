import { openPage } from '../../../lib/open-page';
import { services } from '../../../lib/services';

const { site } = services.tunnels;

export const PLAYIT_PAGES = {
  account: `${site}/account`,
  login: `${site}/login`,
  /** The last page of this wizard shows the code that links a new account. */
  newAccount: `${site}/account/setup/wizard/new-account/third-party/third-party-select`,
} as const;

export const openPlayitPage = (page: keyof typeof PLAYIT_PAGES): void => void openPage(PLAYIT_PAGES[page]);
