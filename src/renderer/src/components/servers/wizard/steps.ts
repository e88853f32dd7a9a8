import type { ComponentType } from 'react';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { hasAllVersions, type StepRule } from '#shared/rules/wizard-config';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';
import type { TextKey } from '../../../locales/keys';
import { additionsDone } from './content/additions-under-way';
import { WizardModlikeSelectionStep } from './content/WizardModlikeSelectionStep';
import { ChosenPackNote } from './pack/ChosenPackNote';
import { hasWholePack } from './pack/choosing-pack';
import { PackStep } from './pack/PackStep';
import { PerformanceStep } from './performance/PerformanceStep';
import { placeServer } from './performance/place-server';
import { ReviewStep } from './review/ReviewStep';
import { ServerTypeStep } from './server-type/ServerTypeStep';
import { WorldSetupStep } from './world/WorldSetupStep';

/** What decides whether the user can go on. */
export interface WizardState {
  readonly config: WizardConfig;
  readonly isCheckingJavaCompatibility: boolean;
  readonly javaCompatibilityError: string | undefined;
  /** The user wants to bring a world along and has not chosen it yet, or it is still being looked at. */
  readonly isWorldAwaited: boolean;
  /** There is a server for the chosen version. */
  readonly hasServer: boolean;
  /** Some version of the game runs all mods or plugins that were added. */
  readonly goesTogether: boolean;
}

interface WizardStep extends StepRule {
  readonly label: TextKey<'setup'>;
  /** Next waits until this is true; absent where every choice is good. */
  readonly isComplete?: (state: WizardState) => boolean;
  /** What speaks against going on. The user can overrule it by holding Next. */
  readonly objection?: (state: WizardState) => string | undefined;
  /** What was begun on this step and Next waits for. It may add to the choices. */
  readonly ready?: () => Promise<void>;
  /**
   * Runs when the user goes on, and answers what became of the choices. What it throws is told, and the user stays.
   */
  readonly settle?: (config: WizardConfig) => Promise<WizardConfigChange>;
  /**
   * Reads and changes the stores, and never leads on by itself. It comes with the wizard, so that a step appears at
   * once; one that brings much along is given as `loadLater`.
   */
  readonly Screen: ComponentType;
  /** Stands beside Next: what was chosen, where the screen itself may have turned to something else. */
  readonly Note?: ComponentType;
}

/** The way to a new server. The wizard walks this table; a new step is an entry here. */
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
    isComplete: ({ config }) => hasWholePack(config),
    Screen: PackStep,
    Note: ChosenPackNote,
  },
  ...(['mods', 'plugins'] as const).map(
    (content): WizardStep => ({
      id: 'plugins',
      label: `setup.wizard.step.${content}`,
      isFor: ({ serverType, isModpack }) => !isModpack && SERVER_KINDS[serverType].content === content,
      ready: additionsDone,
      Screen: WizardModlikeSelectionStep,
    }),
  ),
  {
    id: 'world',
    label: 'setup.wizard.step.world',
    isComplete: ({ config, isCheckingJavaCompatibility, isWorldAwaited, hasServer, goesTogether }) =>
      hasAllVersions(config) && hasServer && goesTogether && !isCheckingJavaCompatibility && !isWorldAwaited,
    objection: ({ javaCompatibilityError }) => javaCompatibilityError,
    Screen: WorldSetupStep,
  },
  {
    id: 'performance',
    label: 'setup.wizard.step.performance',
    settle: placeServer,
    Screen: PerformanceStep,
  },
  {
    id: 'review',
    label: 'setup.wizard.step.review',
    Screen: ReviewStep,
  },
];
