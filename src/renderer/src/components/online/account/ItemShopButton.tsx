/*
 * Renders a sidebar icon button that asks the host for an authenticated address of one fixed page
 * and opens it, with the plain product page as the fallback when nobody is signed in.
 */
import { ShoppingBag } from 'lucide-react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { host } from '../../../lib/host';
import { openPage } from '../../../lib/open-page';
import { openProductPage } from '../../../lib/product-pages';
import { failureIn } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';

const PAGE = '/item-shop';

/** Opens the product's web shop in the browser, already signed in with the user's account. */
export function ItemShopButton() {
  const { t } = useTranslation('common');
  const { isBusy: isOpening, during } = useBusy();
  const open = () =>
    during(async () => {
      const answer = await host().ipc.invoke(IPC_CHANNELS.GET_AUTHENTICATED_WEB_URL, { redirect: PAGE });
      // A missing sign-in is no error here: the same page opens without an account. Another
      // failure is thrown, so that it reaches `during` along with the message passed as its second
      // argument.
      if (answer.success) await openPage(answer.url);
      else if (failureIn(answer).code === 'notSignedIn') openProductPage('website', PAGE);
      else throw answer;
    }, t('common.sidebar.couldNotOpenItemShop'));
  return (
    <IconButton
      label={t('common.sidebar.itemShop')}
      tooltipSide="right"
      loading={isOpening}
      onClick={() => void open()}
    >
      <ShoppingBag aria-hidden />
    </IconButton>
  );
}
