import { expect, it } from 'vitest';
import { failureOf } from '#shared/texts/failures';
import type { WizardConfig } from '#shared/types/wizard-config';
import { createInitialInstallState } from '../../../stores/install-state';
import { installReport } from './wizard-install-report';

const CONFIG: WizardConfig = {
  serverType: 'fabric',
  serverName: 'Cove',
  selectedMinecraftVersion: '1.21.4',
  serverDirectory: '/srv/cove',
  ram: 0,
  javaPath: '',
};
