/*
 * Draws one notification and, if its type has an entry in `QUESTIONS`, two buttons to accept or
 * reject it. An answer goes from the button through `sendAnswer` to the host, and a toast reports
 * the success. Accepting a friend request takes a detour through the privacy notice. The card
 * never removes itself: the parent tells it through `isGone` that it has been answered.
 */
import { Check, X } from 'lucide-react';
import { type HTMLAttributes, useState } from 'react';
import { toast } from 'sonner';
import { attempt } from '../../../lib/attempt';
import { cx } from '../../../lib/cx';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';
import { UserAvatar } from '../shared/UserAvatar';
import { type NotificationItem, sentenceOf } from './notification-items';
import { usePrivacyNotice } from './usePrivacyNotice';

type Answer = 'accept' | 'reject';

/** The notifications that the user can answer: the host's functions that take the answer, and the texts. */
const QUESTIONS = {
  friends: {
    title: 'friendsSidebar.friendRequest',
    // A function, so that `host()` is called when the user answers and not when the module loads.
    // It also maps the differently named friend functions to `accept` and `reject`, the keys by
    // which `sendAnswer` picks one.
    answers: () => ({ accept: host().friends.acceptRequest, reject: host().friends.rejectRequest }),
    declined: 'friendsSidebar.friendRequestDeclined',
    failed: {
      accept: 'friendsSidebar.failedToAcceptRequest',
      reject: 'friendsSidebar.failedToDeclineRequest',
    },
  },
  server_invites: {
    title: 'friendsSidebar.serverInvite',
    // These functions already have the names `accept` and `reject`, so the object needs no
    // mapping.
    answers: () => host().serverInvites,
    declined: 'friendsSidebar.serverInviteDeclined',
    failed: { accept: 'friendsSidebar.failedToAcceptInvite', reject: 'friendsSidebar.failedToDeclineInvite' },
  },
  whitelist_requests: {
    title: 'friendsSidebar.whitelistRequest',
    answers: () => host().whitelistRequests,
    declined: 'friendsSidebar.whitelistRequestDeclined',
    failed: {
      accept: 'friendsSidebar.failedToAcceptWhitelistRequest',
      reject: 'friendsSidebar.failedToDeclineRequest',
    },
  },
} as const;

interface Props {
  readonly item: NotificationItem;
  /** The user has answered, and the card only keeps its place. */
  readonly isGone: boolean;
  /**
   * Spread after the card's own attributes, so a `className` in here would replace the card's
   * styles.
   */
  readonly place: HTMLAttributes<HTMLElement>;
}

/**
 * A request of another user, with two answers. After an answer, it disappears when the backend has deleted
 * it.
 */
export function NotificationCard({ item, isGone, place }: Props) {
  const { t } = useTranslation('dashboard');
  const { id, type, senderId, sender } = item;
  // The answer on its way, which also tells which of the two buttons shows the spinner.
  const [running, setRunning] = useState<Answer>();
  const { agree, notice } = usePrivacyNotice();
  // Notifications of type `other` have no question. They get the general title and their sentence,
  // but no buttons.
  const question = type === 'other' ? undefined : QUESTIONS[type];

  // Does nothing while another answer is running, so a click on "reject" can't follow an "accept"
  // that is still being sent. The text for a failure goes to `attempt`, so after a failure it just
  // stops, and the buttons can be used again.
  const sendAnswer = async (answer: Answer) => {
    if (!question || running) return;
    setRunning(answer);
    const isSent = await attempt(t(question.failed[answer]), () =>
      question.answers()[answer]({ notificationId: id }),
    );
    setRunning(undefined);
    if (!isSent) return;
    // A rejection has a text per type in `QUESTIONS`. The texts for accepting are chosen here,
    // because two of them need the sender's name.
    if (answer === 'reject') toast(t(question.declined));
    else if (type === 'friends') toast.success(t('friendsSidebar.nowFriendsWith', { username: sender }));
    else if (type === 'server_invites') toast.success(t('friendsSidebar.serverInviteAccepted'));
    else toast.success(t('friendsSidebar.whitelisted', { username: sender }));
  };
  // For a friend request, sending is handed to `agree` as `proceed` instead of being started here.
  // The other types send at once. The notice itself is rendered at the end of the card, outside
  // the part that becomes inert.
  const accept = () => {
    const proceed = () => sendAnswer('accept');
    void (type === 'friends' ? agree({ username: sender, action: 'accept', proceed }) : proceed());
  };

  return (
    <li className="rounded-xl border bg-card p-2" {...place}>
      <div inert={isGone} className={cx('transition-opacity', isGone && 'opacity-40')}>
        <div className="flex items-center gap-2">
          <UserAvatar userId={senderId} username={sender} size="small" />
          <h3 className="min-w-0 flex-1 font-semibold wrap-anywhere">
            {t(question?.title ?? 'friendsSidebar.notification')}
          </h3>
          {question && (
            <span className="flex gap-1">
              <IconButton
                label={t('friendsSidebar.accept')}
                variant="soft"
                size="small"
                loading={running === 'accept'}
                onClick={accept}
              >
                <Check aria-hidden />
              </IconButton>
              <IconButton
                label={t('friendsSidebar.reject')}
                size="small"
                loading={running === 'reject'}
                onClick={() => void sendAnswer('reject')}
              >
                <X aria-hidden />
              </IconButton>
            </span>
          )}
        </div>
        <p className="mt-1 line-clamp-4 text-xs wrap-anywhere text-muted">{sentenceOf(item, t)}</p>
      </div>
      {notice}
    </li>
  );
}
