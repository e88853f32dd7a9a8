/*
 * Shows at most one strip: a pending policy update, or else an announcement. While mounted, it
 * fetches notices at intervals into a store, and noticesFor combines that store with the user's
 * preferences to decide what is due. Reviewing a policy only hands it to the store for the modal
 * dialog, whereas an announcement can be acted on or dismissed right here.
 */
import { CircleAlert, ExternalLink, Info, ShieldCheck, TriangleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { toastFailure } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import type { AppBanner, PolicyUpdate } from '../../../stores/notice-rules';
import { dismissBanner, fetchNotices, noticesFor, useNoticeStore } from '../../../stores/useNoticeStore';
import { useUserPreferencesGlobalStore } from '../../../stores/useUserPreferencesGlobalStore';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { followAction } from './follow-action';

/**
 * Five minutes: 5 times 60,000 gives 300,000 milliseconds.
 */
const POLL_MS = 5 * 60_000;

const LOOKS = {
  critical: { tone: 'error', badge: 'danger', icon: CircleAlert, word: 'noticeBanner.urgent' },
  warning: { tone: 'warning', badge: 'starting', icon: TriangleAlert, word: 'noticeBanner.notice' },
  info: { tone: 'plain', badge: 'accent', icon: Info, word: 'noticeBanner.announcement' },
} as const;

/** Announcements of the makers. While mounted, the banner checks for new ones. */
export function NoticeBanner() {
  // The interval first fires after a full period, so one fetch is started at once. Clearing the
  // timer on unmounting keeps a later mount from adding a second one.
  useEffect(() => {
    void fetchNotices();
    const timer = setInterval(() => void fetchNotices(), POLL_MS);
    return () => clearInterval(timer);
  }, []);
  const { banner, pendingPolicy } = noticesFor(useNoticeStore(), useUserPreferencesGlobalStore());
  // The policy comes first, so an announcement waits until no policy is pending.
  if (pendingPolicy) return <Review policy={pendingPolicy} />;
  return banner ? <Announcement banner={banner} /> : null;
}

/**
 * Has no way to dismiss it, and the button does not accept anything yet: it sets
 * activePolicyModal, which PolicyUpdateModal reads.
 */
function Review({ policy }: { readonly policy: PolicyUpdate }) {
  const { t } = useTranslation('common');
  return (
    <Notice
      form="strip"
      tone="warning"
      icon={<ShieldCheck />}
      title={
        <>
          <Badge tone="starting" className="max-[48rem]:hidden">
            {t('noticeBanner.policyUpdate')}
          </Badge>
          <span className="truncate">{policy.title}</span>
        </>
      }
      action={
        <Button size="small" onClick={() => useNoticeStore.getState().setActivePolicyModal(policy)}>
          {t('noticeBanner.reviewAgree')}
        </Button>
      }
    >
      {t('noticeBanner.policyUpdateDesc')}
    </Notice>
  );
}

function Announcement({ banner }: { readonly banner: AppBanner }) {
  const { t } = useTranslation('common');
  const { id, title, message, type, action_label: label, action_url: url } = banner;
  // The type comes with the notice, so a value other than the two named ones gets the look of
  // 'info' and LOOKS is never indexed with an unknown key.
  const { tone, badge, icon: Icon, word } = LOOKS[type === 'critical' || type === 'warning' ? type : 'info'];
  // A failure to save is reported in a toast, as nothing else handles the promise.
  const dismiss = () =>
    void dismissBanner(id).catch((error: unknown) => toastFailure(t('common.failedToSaveSettings'), error));
  return (
    <Notice
      form="strip"
      tone={tone}
      icon={<Icon />}
      title={
        <>
          <Badge tone={badge} className="max-[48rem]:hidden">
            {t(word)}
          </Badge>
          <span title={title} className="truncate">
            {title}
          </span>
        </>
      }
      action={
        label &&
        url && (
          <Button size="small" onClick={() => followAction(url)}>
            {label}
            {url.startsWith('http') && <ExternalLink aria-hidden />}
          </Button>
        )
      }
      onDismiss={banner.non_dismissable ? undefined : dismiss}
    >
      {message}
    </Notice>
  );
}
