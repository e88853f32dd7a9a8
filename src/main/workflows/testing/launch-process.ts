import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { throwIfAborted } from '#node/cancellation';
import type { Stage } from '#shared/texts/stages';
import type { ClientLaunchOptions, ClientLaunchResult } from '#shared/types/contract/game/launch';
import { minecraftAccounts } from '../../services/game/accounts/current';
import { microsoftSignIn } from '../../services/game/accounts/microsoft';
import type { Launch } from '../../services/game/launch';
import { Launches } from '../../services/game/launch/launches';
import { launchGame } from '../launch-game';

/* A host without a window that launches the game. A launch can fail, be cancelled or end the host at any point. */

/** Points within the step "prepare mods". The others are the names of the steps. */
export const POINTS_WITHIN = ['a downloaded file', 'a placed mod'] as const;

export interface Trouble {
  readonly point: string;
  readonly kind: 'failure' | 'cancellation' | 'end';
}

export interface LaunchRequest {
  /** Signs the player in first. */
  readonly refreshToken?: string;
  readonly options?: ClientLaunchOptions;
  readonly trouble?: Trouble;
}

let trouble: Trouble | undefined;

/** Causes the requested trouble if the launch has reached its point. */
function reach(point: string): void {
  if (trouble?.point !== point) return;
  const { kind } = trouble;
  trouble = undefined;
  if (kind === 'end') process.kill(process.pid, 'SIGKILL');
  else if (kind === 'cancellation') void launches.cancelPreparation();
  else throw new Error(`Trouble at "${point}"`);
}

const launches = new Launches(
  launchGame.map((step) => ({
    ...step,
    async run(launch: Launch, signal: AbortSignal) {
      const { onStage } = launch;
      const watched = (stage: Stage) => {
        onStage(stage);
        if (stage.code === 'packFile') reach(POINTS_WITHIN[0]);
      };
      if (step.name === 'prepare mods') Object.assign(launch, { onStage: watched });
      await step.run(launch, signal);
      reach(step.name);
      throwIfAborted(signal);
    },
  })),
);

const { rename } = promises;
promises.rename = async (from, to) => {
  await rename(from, to);
  if (/client-instance[/\\]mods[/\\]/.test(String(to))) reach(POINTS_WITHIN[1]);
};
syncBuiltinESMExports();

process.on('message', async ({ refreshToken, options, trouble: requestedTrouble }: LaunchRequest) => {
  if (refreshToken) await minecraftAccounts.add(await microsoftSignIn.renew(refreshToken));
  trouble = requestedTrouble;
  const answer: ClientLaunchResult | undefined = options && (await launches.start(options));
  process.send?.({ answer });
});
process.on('disconnect', () => process.exit());
