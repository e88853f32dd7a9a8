/*
 * Asks the user to agree to a policy update, and offers quitting as the alternative. The store's
 * activePolicyModal decides whether anything is shown, so the dialog has no open state of its own
 * and stays until that entry is cleared. Ticks are local to one policy; once each line is ticked,
 * the main button records the acceptance through the store.
 */
import { useState } from 'react';
import { toastFailure } from '../../../lib/failure-text';
import { useTranslation } from '../../../locales/useTranslation';
import type { PolicyUpdate } from '../../../stores/notice-rules';
import { acceptPolicyUpdate, useNoticeStore } from '../../../stores/useNoticeStore';
import { ProjectText } from '../../content/shared/ProjectText';
import { Button } from '../../ui/Button';
import { ButtonWithReason } from '../../ui/ButtonWithReason';
import { Checkbox } from '../../ui/Checkbox';
import { Dialog } from '../../ui/Dialog';
import { DialogBoundary } from '../DialogBoundary';
import { quitOrAsk } from '../quit-or-ask';

/** New terms. The user accepts them line by line, or quits the application. */
export function PolicyUpdateModal() {
  const policy = useNoticeStore((state) => state.activePolicyModal);
  if (!policy) return null;
  // After a rendering failure, the next attempt opens the dialog again.
  const close = () => useNoticeStore.setState({ activePolicyModal: undefined });
  // The key gives each policy a fresh component, so ticks made for one update do not count for the
  // next.
  return (
    <DialogBoundary key={policy.id} onFailure={close}>
      <Agreement policy={policy} />
    </DialogBoundary>
  );
}

function Agreement({ policy }: { readonly policy: PolicyUpdate }) {
  const { t } = useTranslation('common');
  // Holds the ids of the ticked lines, so two lines with the same id would be ticked together.
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const [isSaving, setIsSaving] = useState(false);
  // The user needs at least one line to tick.
  const items = policy.items?.length
    ? policy.items
    : [
        { id: 'tos', label: t('policy.fallbackTos') },
        { id: 'privacy', label: t('policy.fallbackPrivacy') },
        { id: 'eula', label: t('policy.fallbackEula') },
      ];
  // An empty list would count as agreed, since every is true for it. The fallback lines above
  // prevent that.
  const isAgreed = items.every(({ id }) => ticked.has(id));

  const tick = (id: string, isOn: boolean) => {
    // React compares the state by reference, so changing the existing set would not render the
    // dialog again.
    const next = new Set(ticked);
    if (isOn) next.add(id);
    else next.delete(id);
    setTicked(next);
  };
  // Does not close the dialog or clear the ticks itself, so the user need not tick again after a
  // failed save.
  const accept = async () => {
    setIsSaving(true);
    try {
      await acceptPolicyUpdate(policy.id);
    } catch (error) {
      toastFailure(t('common.failedToSaveSettings'), error);
    }
    // The catch block swallows the error, so this line also runs after a failure and the button
    // can be used again.
    setIsSaving(false);
  };

  return (
    <Dialog
      open
      // Only the two buttons close this dialog.
      onOpenChange={() => {}}
      isPersistent
      width="medium"
      title={policy.title || t('policy.fallbackTitle')}
      footer={
        <>
          <Button variant="quiet" onClick={() => void quitOrAsk()}>
            {t('policy.exitApp')}
          </Button>
          <ButtonWithReason
            variant="main"
            reason={isAgreed ? undefined : t('policy.checkAllTooltip')}
            loading={isSaving}
            onClick={() => void accept()}
          >
            {t('policy.agreeContinue')}
          </ButtonWithReason>
        </>
      }
    >
      <ProjectText>{policy.description || t('policy.fallbackDescription')}</ProjectText>
      <div className="mt-4 flex flex-col gap-2 border-t pt-4">
        {items.map(({ id, label }) => (
          <Checkbox key={id} checked={ticked.has(id)} onCheckedChange={(isOn) => tick(id, isOn)}>
            <ProjectText>{label}</ProjectText>
          </Checkbox>
        ))}
      </div>
    </Dialog>
  );
}
