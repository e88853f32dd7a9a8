/*
 * Draws a row of icon buttons that act on the log and keeps no state of its own. Whether the
 * search or the full screen is on comes in through props, and a click only calls back to the
 * parent, which then passes the new state down. The look of the buttons therefore follows the
 * parent and not the click.
 */
import { Copy, Download, Maximize2, Minimize2, Search, Share2 } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { IconButton } from '../../../ui/IconButton';

interface Props {
  readonly isSearching: boolean;
  readonly toggleSearch: () => void;
  /** There are no lines to copy or save. */
  readonly isEmpty: boolean;
  readonly copy: () => void;
  readonly download: () => void;
  readonly share: () => void;
  readonly isFullScreen: boolean;
  /**
   * Receives the wanted state and not a toggle: when isFullScreen is false, a click passes true.
   */
  readonly setFullScreen: (isFullScreen: boolean) => void;
}

/** Actions for the displayed lines. */
export const LogActions = memo(function LogActions(props: Props) {
  const { t } = useTranslation('dashboard');
  const { isSearching, toggleSearch, isEmpty, copy, download, share, isFullScreen, setFullScreen } = props;
  return (
    <div className="ml-auto flex gap-1">
      <IconButton label={t('aria.search')} aria-pressed={isSearching} onClick={toggleSearch}>
        <Search />
      </IconButton>
      <IconButton label={t('logs.copyLogsTitle')} disabled={isEmpty} onClick={copy}>
        <Copy />
      </IconButton>
      <IconButton label={t('logs.downloadLogTitle')} disabled={isEmpty} onClick={download}>
        <Download />
      </IconButton>
      <IconButton label={t('logs.shareLogTitle')} disabled={isEmpty} onClick={share}>
        <Share2 />
      </IconButton>
      <IconButton
        label={t(isFullScreen ? 'logs.exitFullscreen' : 'logs.openFullscreen')}
        onClick={() => setFullScreen(!isFullScreen)}
      >
        {isFullScreen ? <Minimize2 /> : <Maximize2 />}
      </IconButton>
    </div>
  );
});
