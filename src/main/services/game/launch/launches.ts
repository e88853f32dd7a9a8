import { isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { failureOf } from '#node/failure';
import { type Step, walk } from '#node/steps';
import { type Stage, stageOf, wordStage } from '#shared/texts/stages';
import type {
  ClientLaunchEvents,
  ClientLaunchOptions,
  ClientLaunchResult,
  LaunchRefusal,
} from '#shared/types/contract/game/launch';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { outsideTroubleOf } from '../accounts';
import type { Game } from './game';
import { AccessRefused, endGame, Launch, optionsNow } from './launch';
import { LaunchReport } from './report';

export type LaunchRoad = readonly Step<Launch>[];

type Line = ClientLaunchEvents['CLIENT_LAUNCH_LOG'][0];

interface Preparation {
  readonly cancellation: AbortController;
  readonly over: Promise<unknown>;
}

/** One launch is prepared at a time. Of the games that are played, the window hears of the one that was started last. */
export class Launches {
  #preparation: Preparation | undefined;
  /** The last one that was started, while it is or may be played. */
  #game: Game | undefined;
  /** Until the window has heard of its end. */
  #following: Promise<void> | undefined;
  #cancelling: Promise<unknown> | undefined;
  /** What the window has heard of the launch that is being prepared. */
  #said: Line[] = [];

  constructor(private readonly road: LaunchRoad) {}

  /** Answers when the game runs. One that is still being prepared gives way; one that is played goes on. */
  async start(options: ClientLaunchOptions): Promise<ClientLaunchResult> {
    const before = this.#preparation;
    before?.cancellation.abort();
    const cancellation = new AbortController();
    const work = Promise.resolve(before?.over).then(() => this.#prepare(options, cancellation.signal));
    const preparation = { cancellation, over: work.catch(() => {}) };
    this.#preparation = preparation;
    try {
      return await work;
    } finally {
      if (this.#preparation === preparation) this.#preparation = undefined;
    }
  }

  /** Ends what is being prepared, or else the game that was started last. Answers when nothing of it is left. */
  async cancel(): Promise<void> {
    if (this.#preparation) return this.cancelPreparation();
    this.#cancelling = Promise.all([this.#cancelling, this.#endGame()]);
    await this.#cancelling;
  }

  async #endGame(): Promise<void> {
    await this.#game?.end();
    await this.#following;
    this.#game = undefined;
  }

  get isPreparing(): boolean {
    return this.#preparation !== undefined;
  }

  async cancelPreparation(): Promise<void> {
    this.#preparation?.cancellation.abort();
    await this.#preparation?.over;
  }

  /** Ends what is being prepared, and waits for the end of a game that the player has just cancelled. */
  async settle(): Promise<void> {
    await Promise.all([this.cancelPreparation(), this.#cancelling]);
  }

  /** Tells a page that was loaded anew of the launch that is being prepared. */
  tellPage(): void {
    if (!this.#preparation) return;
    sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_STARTED, {});
    for (const line of this.#said) sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_LOG, line);
  }

  async #prepare(options: ClientLaunchOptions, signal: AbortSignal): Promise<ClientLaunchResult> {
    const report = new LaunchReport(options);
    this.#said = [];
    let isPreparing = true;
    let launch: Launch | undefined;
    const say = (line: Line) => {
      if (!line.isPassing) report.addLine(line.log);
      if (isPreparing) {
        if (this.#said.at(-1)?.isPassing) this.#said.pop();
        this.#said.push(line);
      } else if (this.#preparation || this.#game !== launch?.game) return;
      sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_LOG, line);
    };
    const onStage = (stage: Stage) => say({ log: wordStage(stage), phrase: stage });
    const onText = (log: string, isPassing: boolean) => say({ log, ...(isPassing && { isPassing }) });
    sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_STARTED, {});
    onStage(stageOf('launchBegins'));
    try {
      launch = new Launch(await optionsNow(options), onStage, onText);
      await walk('LaunchClient', this.road, { on: launch, signal });
      if (signal.aborted) await endGame(launch); // in the very moment in which it had started
      throwIfAborted(signal);
      this.#preparation = undefined; // the end of this game may be told from here on
      report.markReady();
      const { title, description } = options.launchSuccessToast ?? {};
      const isToast = typeof title === 'string' && typeof description === 'string';
      sendToRenderer(
        IPC_CHANNELS.CLIENT_LAUNCH_READY,
        isToast ? { launchSuccessToast: { title, description } } : {},
      );
      if (launch.game) this.#following = this.#follow(launch.game, report);
      return { success: true };
    } catch (error) {
      return tellFailure(error, signal.aborted || isAbort(error), report, onStage);
    } finally {
      isPreparing = false;
    }
  }

  async #follow(game: Game, report: LaunchReport): Promise<void> {
    this.#game = game;
    const end = await game.ended.catch((error) =>
      console.error('[LaunchClient] The game cannot be followed:', error),
    );
    if (!end) return;
    if (end.wasCancelled) report.cancelled('launch');
    else if (end.exitCode === 0) report.succeeded();
    else report.failed();
    if (this.#game !== game) return;
    if (!this.#preparation) sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_ENDED, { exitCode: end.exitCode });
    this.#game = undefined;
  }
}

function tellFailure(
  thrown: unknown,
  wasCancelled: boolean,
  report: LaunchReport,
  onStage: (stage: Stage) => void,
): ClientLaunchResult {
  if (wasCancelled) {
    report.cancelled('prep');
    onStage(stageOf('launchCancelled'));
    sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_ENDED, { exitCode: null, cancelled: true });
    return { success: false, cancelled: true };
  }
  const error = outsideTroubleOf(thrown) ?? thrown;
  const message = messageOf(error);
  report.failed(message);
  onStage(stageOf('launchFailed', { detail: message }));
  const refusal = refusalOf(error, message);
  // A page that was loaded anew gets no answer.
  sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_ENDED, { exitCode: null, refusal });
  return refusal;
}

function refusalOf(error: unknown, message: string): LaunchRefusal {
  if (!(error instanceof AccessRefused)) return { success: false, message, failure: failureOf(error) };
  if (error.refusal === 'BANNED') return { success: false, banned: true, message };
  const { username, uuid } = error.player;
  return {
    success: false,
    notWhitelisted: true,
    serverId: error.serverId,
    minecraftUsername: username,
    minecraftId: uuid,
    message,
  };
}
