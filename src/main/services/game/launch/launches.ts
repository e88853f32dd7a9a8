import { isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { failureOf } from '#node/failure';
import { runSteps, type Step } from '#node/steps';
import { formatStage, type Stage, stageOf } from '#shared/texts/stages';
import type {
  ClientLaunchEvents,
  ClientLaunchOptions,
  ClientLaunchResult,
  LaunchRefusal,
} from '#shared/types/contract/game/launch';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { environmentFailureOf } from '../accounts';
import type { Game } from './game';
import { AccessDenied, endGame, getCurrentOptions, Launch } from './launch';
import { LaunchReport } from './report';

export type LaunchWorkflow = readonly Step<Launch>[];

type Line = ClientLaunchEvents['CLIENT_LAUNCH_LOG'][0];

interface Preparation {
  readonly cancellation: AbortController;
  readonly over: Promise<unknown>;
}

/** Prepares one launch at a time. The window shows only the game that was started last. */
export class Launches {
  #preparation: Preparation | undefined;
  /** The game that was started last, until it has ended. */
  #game: Game | undefined;
  /** Resolves when the window was informed about the game's end. */
  #following: Promise<void> | undefined;
  #cancelling: Promise<unknown> | undefined;
  /** The log lines of the launch in preparation. */
  #sentLines: Line[] = [];

  constructor(private readonly workflow: LaunchWorkflow) {}

  /** Resolves when the game runs. A launch in preparation is cancelled; running games continue. */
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

  /** Cancels the launch in preparation, or else ends the last game. Resolves when its processes have ended. */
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

  /** Cancels the launch in preparation, and waits for a game that the player has just cancelled. */
  async settle(): Promise<void> {
    await Promise.all([this.cancelPreparation(), this.#cancelling]);
  }

  /** Sends the launch in preparation to a page that has reloaded. */
  sendState(): void {
    if (!this.#preparation) return;
    sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_STARTED, {});
    for (const line of this.#sentLines) sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_LOG, line);
  }

  async #prepare(options: ClientLaunchOptions, signal: AbortSignal): Promise<ClientLaunchResult> {
    const report = new LaunchReport(options);
    this.#sentLines = [];
    let isPreparing = true;
    let launch: Launch | undefined;
    const sendLine = (line: Line) => {
      if (!line.isTransient) report.addLine(line.log);
      if (isPreparing) {
        if (this.#sentLines.at(-1)?.isTransient) this.#sentLines.pop();
        this.#sentLines.push(line);
      } else if (this.#preparation || this.#game !== launch?.game) return;
      sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_LOG, line);
    };
    const onStage = (stage: Stage) => sendLine({ log: formatStage(stage), phrase: stage });
    const onText = (log: string, isTransient: boolean) =>
      sendLine({ log, ...(isTransient && { isTransient }) });
    sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_STARTED, {});
    onStage(stageOf('launchBegins'));
    try {
      launch = new Launch(await getCurrentOptions(options), onStage, onText);
      await runSteps('LaunchClient', this.workflow, { context: launch, signal });
      if (signal.aborted) await endGame(launch); // the launch was cancelled at the moment when the game started
      throwIfAborted(signal);
      this.#preparation = undefined; // from here on, the game's end is reported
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
      return reportFailure(error, signal.aborted || isAbort(error), report, onStage);
    } finally {
      isPreparing = false;
    }
  }

  async #follow(game: Game, report: LaunchReport): Promise<void> {
    this.#game = game;
    const end = await game.ended.catch((error) =>
      console.error("[LaunchClient] Could not read the game's output:", error),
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

function reportFailure(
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
  const error = environmentFailureOf(thrown) ?? thrown;
  const message = messageOf(error);
  report.failed(message);
  onStage(stageOf('launchFailed', { detail: message }));
  const refusal = launchRefusalOf(error, message);
  // A page that has reloaded does not get the answer of the request, so this event is sent too.
  sendToRenderer(IPC_CHANNELS.CLIENT_LAUNCH_ENDED, { exitCode: null, refusal });
  return refusal;
}

function launchRefusalOf(error: unknown, message: string): LaunchRefusal {
  if (!(error instanceof AccessDenied)) return { success: false, message, failure: failureOf(error) };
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
