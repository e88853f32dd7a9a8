import { ShoppingBag } from 'lucide-react';
import { useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { openProductPage } from '../../../lib/product-pages';
import { failureIn } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';

const PAGE = '/item-shop';

/** Opens the shop of the product's site in the browser, for whoever is signed in with their account. */
export function ItemShopButton() {
  const { t } = useTranslation('common');
  const [isOpening, setIsOpening] = useState(false);
  const open = async () => {
    setIsOpening(true);
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.GET_AUTHENTICATED_WEB_URL, { redirect: PAGE });
      if (answer.success) await host().openExternal(answer.url);
      else if (failureIn(answer).code === 'notSignedIn') openProductPage('website', PAGE);
      else throw answer;
    } catch (problem) {
      toastFailure(t('common.sidebar.couldNotOpenItemShop'), problem);
    }
    setIsOpening(false);
  };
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
