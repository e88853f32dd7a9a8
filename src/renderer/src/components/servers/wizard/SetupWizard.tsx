/*
 * Shows the current step of the wizard and moves between steps. The choices live in stores;
 * useWizardState condenses them into one object, by which each step judges whether it is complete
 * or has an objection. Going on first awaits the step's ready, then its onNext, and checks after
 * each wait that the user is still at the same place before it applies the result. A failure is
 * shown in the footer until the choices change. Leaving the wizard runs the cleanup in endVisit.
 */
import { type MouseEvent, Suspense, useEffect, useRef, useState } from 'react';
import { adjacentStep, stepsFor } from '#shared/rules/wizard-config';
import { failureText } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerConfigStore } from '../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../stores/useVersionSelectorStore';
import { useWorldSetupStore } from '../../../stores/useWorldSetupStore';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { ScrollArea } from '../../ui/ScrollArea';
import { Steps } from '../../ui/Steps';
import { closeDownloadPages } from './content/running-additions';
import { HoldToContinue } from './HoldToContinue';
import { creationOf } from './review/useLaunch';
import { StepProblem } from './step-problem';
import { WIZARD_STEPS, type WizardState } from './steps';
import { hasServerFor } from './version/choose-defaults';
import { useKnownVersions } from './version/useVersionLists';
import { findVersionConflict } from './version/version-conflict';

function useWizardState(): WizardState {
  const config = useServerConfigStore((state) => state.config);
  const { isCheckingJavaCompatibility, javaCompatibilityError } = useVersionSelectorStore();
  const { isImporting, selectedTab } = useWorldSetupStore();
  const versions = useKnownVersions(config.serverType, config.selectedMinecraftVersion);
  // Built anew on each render from three stores and the known versions. A world counts as awaited
  // during an import, and also while the import tab is open with no world chosen.
  return {
    config,
    isCheckingJavaCompatibility,
    javaCompatibilityError,
    isWorldAwaited: isImporting || (selectedTab === 'import' && !config.importedWorld),
    hasServer: hasServerFor(config.serverType, versions, config.selectedMinecraftVersion),
    goesTogether: !findVersionConflict(config),
  };
}

/**
 * Runs when the wizard closes. A started creation has its own copy of the choices. Without one, files already
 * downloaded are deleted; if the user continues later, the host downloads them again.
 */
function endVisit(): void {
  closeDownloadPages();
  const { config, reset } = useServerConfigStore.getState();
  // Only a started creation resets the store. Otherwise the choices stay there for a later visit,
  // and a failure to clear the downloaded files is ignored.
  if (creationOf(config)) reset();
  else
    void host()
      .clearCfCache()
      .catch(() => {});
}

/**
 * What the footer shows in place of the step's note. Errors other than a StepProblem have a title
 * only.
 */
interface Refusal {
  readonly title: string;
  readonly description?: string;
}

/** The wizard for a new server. All steps share one panel of constant height. */
export function SetupWizard() {
  const { t } = useTranslation('setup');
  const state = useWizardState();
  const { config } = state;
  const { currentStep, setStep, updateConfig } = useServerConfigStore();
  const steps = stepsFor(WIZARD_STEPS, config);
  // The list of steps depends on the choices, so the stored step may no longer be part of it; the
  // first step is shown then.
  const step = steps.find(({ id }) => id === currentStep) ?? steps[0];
  const [isSettling, setIsSettling] = useState(false);
  // The config is kept along with the reason, because comparing the two objects later tells
  // whether the refusal still applies.
  const [refused, setRefused] = useState<{ readonly config: typeof config; readonly why: Refusal }>();
  const pressedOn = useRef<string>(undefined);

  // The effect returns endVisit without calling it, so it runs when the wizard unmounts. This has
  // to stay above the early return, since hooks must run on every render.
  useEffect(() => endVisit, []);
  if (!step) return null;

  const go = (distance: 1 | -1) => {
    // Read from the store, because goNext may have updated the config just before, and the config
    // of this render would not show that yet. The next step can depend on it.
    const { config: newest } = useServerConfigStore.getState();
    setStep(adjacentStep(WIZARD_STEPS, newest, step.id, distance));
  };
  const goNext = async () => {
    // The button that is held has no loading state, so this check is what stops a second run
    // there.
    if (isSettling) return;
    // A step with nothing to wait for moves on at once, without showing the loading state.
    if (!step.ready && !step.onNext) return go(1);
    const { attempt } = useServerConfigStore.getState();
    // True while neither the attempt nor the step has changed since the click. It reads the store
    // anew each time, as the values of this render are outdated after a wait.
    const isStillHere = () => {
      const now = useServerConfigStore.getState();
      return now.attempt === attempt && now.currentStep === step.id;
    };
    setIsSettling(true);
    let settled = config;
    try {
      await step.ready?.();
      if (!isStillHere()) return;
      // Read again, because the config may have changed while ready was waiting. If ready fails
      // instead, the refusal belongs to the config of the click.
      settled = useServerConfigStore.getState().config;
      const change = await step.onNext?.(settled);
      // The user has gone back or changed something meanwhile, so the result is outdated.
      if (!isStillHere() || useServerConfigStore.getState().config !== settled) return;
      // Must come before the move, which picks the next step from the updated config.
      if (change) updateConfig(change);
      go(1);
    } catch (error) {
      const why =
        error instanceof StepProblem
          ? { title: t(error.title), description: t(error.description) }
          : { title: failureText(error) };
      setRefused({ config: settled, why });
    } finally {
      // Also runs after the early returns above, so the button never stays in its loading state.
      setIsSettling(false);
    }
  };

  /** Ignores the second click of a double click, which would skip a step. */
  const onPress =
    (move: () => void) =>
    ({ detail }: MouseEvent) => {
      // The detail of a click counts quick clicks in a row. The first click on step A has 1,
      // stores A and moves on; the second has 2 but finds another step on screen, so it is
      // dropped. Clicks made by keyboard have 0 and pass. Back and Next share the stored step.
      const isSecondClick = detail > 1 && pressedOn.current !== step.id;
      pressedOn.current = step.id;
      if (!isSecondClick) move();
    };

  const isFirst = step === steps[0];
  const isLast = step === steps.at(-1);
  // A step without a condition of its own can be left at any time. An objection matters only once
  // the step is complete; until then the plain, disabled button is shown.
  const canContinue = step.isComplete?.(state) ?? true;
  const objection = step.objection?.(state);
  // The refusal applies only to the choices that caused it.
  const refusal = refused?.config === config ? refused.why : undefined;
  const { Screen, Note } = step;
  return (
    <main className="flex h-full items-center justify-center p-4 max-[1070px]:pt-16">
      <div className="flex h-full max-h-158.5 w-full max-w-235.5 flex-col overflow-hidden rounded-xl border bg-surface shadow-card">
        <header className="flex h-14 shrink-0 items-center border-b px-6">
          <Steps
            label={t('common.sidebar.createServer')}
            steps={steps.map(({ id, label }) => ({ id, label: t(label) }))}
            current={step.id}
            onSelect={setStep}
            className="w-full"
          />
        </header>
        {/* A container, so that a step can fill the height. */}
        <div className="@container-size min-h-0 flex-1">
          <ScrollArea key={step.id} fade className="h-full">
            <div className="flex min-h-[100cqh] animate-appear flex-col gap-5 p-6">
              <Suspense>
                <Screen />
              </Suspense>
            </div>
          </ScrollArea>
        </div>
        <footer className="flex min-h-14 shrink-0 items-center gap-4 border-t px-6 py-2">
          {!isFirst && (
            <Button variant="quiet" className="-ml-3" onClick={onPress(() => go(-1))}>
              {t('setup.wizard.back')}
            </Button>
          )}
          <div className="min-w-0 flex-1">
            {refusal ? (
              <Notice form="line" tone="error" title={refusal.title}>
                {refusal.description}
              </Notice>
            ) : (
              Note && <Note />
            )}
          </div>
          {!isLast &&
            (objection && canContinue ? (
              <HoldToContinue
                onHeld={() => {
                  // Clears the overruled error before going on; goNext itself does not look at
                  // objections.
                  useVersionSelectorStore.getState().setJavaCompatibilityError('');
                  void goNext();
                }}
              />
            ) : (
              <Button
                variant="main"
                className="min-w-24"
                disabled={!canContinue}
                loading={isSettling}
                onClick={onPress(() => void goNext())}
              >
                {t('setup.wizard.next')}
              </Button>
            ))}
        </footer>
      </div>
    </main>
  );
}
