import type { ComponentType } from 'react';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { hasAllVersions, type StepRule } from '#shared/rules/wizard-config';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';
import type { TextKey } from '../../../locales/keys';
import { waitForAdditions } from './content/running-additions';
import { WizardModlikeSelectionStep } from './content/WizardModlikeSelectionStep';
import { ChosenPackNote } from './pack/ChosenPackNote';
import { hasPackRequirements } from './pack/choosing-pack';
import { PackStep } from './pack/PackStep';
import { PerformanceStep } from './performance/PerformanceStep';
import { placeServer } from './performance/place-server';
import { ReviewStep } from './review/ReviewStep';
import { ServerTypeStep } from './server-type/ServerTypeStep';
import { waitForGeyser } from './version/geyser-search';
import { WorldSetupStep } from './world/WorldSetupStep';

/** The state that decides whether the user can continue. */
export interface WizardState {
  readonly config: WizardConfig;
  readonly isCheckingJavaCompatibility: boolean;
  readonly javaCompatibilityError: string | undefined;
  /** The user wants to import a world, but has not chosen one yet or it is still being checked. */
  readonly isWorldAwaited: boolean;
  /** A server program exists for the chosen version. */
  readonly hasServer: boolean;
  /** At least one game version supports all added mods or plugins. */
  readonly goesTogether: boolean;
}

interface WizardStep extends StepRule {
  readonly label: TextKey<'setup'>;
  /** Next is disabled until this returns true. Omitted if every choice is valid. */
  readonly isComplete?: (state: WizardState) => boolean;
  /** A reason not to continue. The user can overrule it by holding Next. */
  readonly objection?: (state: WizardState) => string | undefined;
  /** Running work of this step that Next waits for. It may still change the configuration. */
  readonly ready?: () => Promise<void>;
  /**
   * Runs when the user clicks Next, and returns the resulting changes. If it throws, the user sees the reason
   * and stays.
   */
  readonly onNext?: (config: WizardConfig) => Promise<WizardConfigChange>;
  /**
   * Reads and changes the stores, but never navigates. The screens load with the wizard, so that steps appear
   * at once; for a large one, use `loadLater`.
   */
  readonly Screen: ComponentType;
  /** Shown beside Next: the current choice, when the screen itself may show something else. */
  readonly Note?: ComponentType;
}

/** The steps of the wizard, in order. Add new steps here. */
export const WIZARD_STEPS: readonly WizardStep[] = [
  {
    id: 'flavor',
    label: 'setup.wizard.step.serverType',
    Screen: ServerTypeStep,
  },
  {
    id: 'modpack',
    label: 'setup.wizard.step.modpack',
    isFor: ({ isModpack }) => isModpack === true,
    isComplete: ({ config }) => hasPackRequirements(config),
    Screen: PackStep,
    Note: ChosenPackNote,
  },
  // One step, named after the content that the server type supports.
  ...(['mods', 'plugins'] as const).map(
    (content): WizardStep => ({
      id: 'plugins',
      label: `setup.wizard.step.${content}`,
      isFor: ({ serverType, isModpack }) => !isModpack && SERVER_KINDS[serverType].content === content,
      ready: waitForAdditions,
      Screen: WizardModlikeSelectionStep,
    }),
  ),
  {
    id: 'world',
    label: 'setup.wizard.step.world',
    isComplete: ({ config, isCheckingJavaCompatibility, isWorldAwaited, hasServer, goesTogether }) =>
      hasAllVersions(config) && hasServer && goesTogether && !isCheckingJavaCompatibility && !isWorldAwaited,
    objection: ({ javaCompatibilityError }) => javaCompatibilityError,
    ready: waitForGeyser,
    Screen: WorldSetupStep,
  },
  {
    id: 'performance',
    label: 'setup.wizard.step.performance',
    onNext: placeServer,
    Screen: PerformanceStep,
  },
  {
    id: 'review',
    label: 'setup.wizard.step.review',
    Screen: ReviewStep,
  },
];
