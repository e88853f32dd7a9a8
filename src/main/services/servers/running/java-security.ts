import { createHash, randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { readTextWithTimeout, withFolderTimeout } from '#node/folders/folder-timeout';
import { JsonFile } from '#node/json-file';
import { findLaunchFileIn } from '#node/launch-file';
import { services } from '#node/services';
import { isManagedStartScript } from '#shared/rules/launch-files';
import type { FailureCode } from '#shared/texts/failures';
import type { JavaSecurityAction, JavaSecurityAdvisory } from '#shared/types/contract/servers/running';
import type {
  JavaSecurityRefusal,
  ManagedJavaUpdateResult,
  StartedServer,
  StartServerBody,
} from '#shared/types/control/game';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { type ChannelEvent, handle } from '../../../channels';
import type { Desktop, ShellWindow } from '../../../shell';
import { sendToRenderer } from '../../app/broadcast';
import { askService, type McServerConnection, McServerHttpError } from '../control-service';
import { checkJavaRuns, nameOfJava } from '../java';

/*
 * Java has a flaw on some processors, against which the control service adds a start option. If the service cannot verify
 * that the option works, the user decides whether to start anyway.
 */

/** The control service ends after a minute without requests, but the user may take longer to decide. */
const KEEP_ALIVE_MS = 20_000;

export interface JavaSecurityParts {
  readonly mainWindow: () => ShellWindow | undefined;
  readonly desktop: Pick<Desktop, 'openPath' | 'openLink'>;
}

interface StartContext {
  readonly serverId: string;
  readonly serverDirectory: string;
  readonly serverName?: string;
  readonly signal?: AbortSignal;
  /** The time left for services on the internet. */
  readonly outsideMs?: number;
  /** The user may be away, so the start fails instead of asking. */
  readonly isUnattended?: boolean;
  /** Accepts an earlier agreement to the same script and Java. */
  readonly reusesAgreement?: boolean;
  /** Called with the path of the Java that the server uses from now on. */
  readonly onRuntimeResolved?: (javaPath: string) => unknown;
}

interface Pending {
  readonly advisory: JavaSecurityAdvisory;
  readonly serverDirectory: string;
  readonly decide: (isApproved: boolean) => void;
}

const pending = new Map<string, Pending>();
/** The digests of the script and Java that the user has agreed to, by server. */
const agreedLaunches = new JsonFile<Readonly<Record<string, string>>>(
  join(application.userDataDir, 'agreed-launches.json'),
  {
    parse: (read) =>
      typeof read === 'object' && read !== null ? (read as Readonly<Record<string, string>>) : undefined,
    initial: () => ({}),
  },
);
/** The digests of the script and Java of the last successful start, by server. */
const lastLaunches = new Map<string, string>();
let parts: JavaSecurityParts | undefined;

const advisories = () => Array.from(pending.values(), ({ advisory }) => advisory);
const publish = () => sendToRenderer(IPC_CHANNELS.JAVA_SECURITY_UPDATED, advisories());

function setStage(id: string, stage: JavaSecurityAdvisory['stage']): void {
  const request = pending.get(id);
  if (request) pending.set(id, { ...request, advisory: { ...request.advisory, stage } });
  publish();
}

const REASONS: readonly unknown[] = ['custom-script', 'verification-failed'];

/** Reads a refusal that the user can override; undefined for any other error. */
function readRefusal(error: unknown) {
  if (!(error instanceof McServerHttpError) || error.status !== 428) return undefined;
  try {
    const { code, reason, managedJavaUpdate }: JavaSecurityRefusal = JSON.parse(error.responseBody);
    if (code !== 'JAVA_SECURITY_ADVISORY_REQUIRED' || !REASONS.includes(reason)) return undefined;
    return { reason, managedJavaUpdate };
  } catch {
    return undefined;
  }
}

/** Asks the user whether to start anyway. The start waits for the answer. */
function askForApproval(
  service: McServerConnection,
  reason: JavaSecurityAdvisory['reason'],
  { serverId, serverDirectory, serverName, signal }: StartContext,
): Promise<boolean> {
  const window = parts?.mainWindow();
  if (!window || window.destroyed || signal?.aborted) return Promise.resolve(false);
  const id = randomUUID();
  return new Promise((resolve) => {
    const decide = (isApproved: boolean) => {
      if (!pending.delete(id)) return;
      clearInterval(keepAlive);
      signal?.removeEventListener('abort', cancel);
      publish();
      resolve(isApproved);
    };
    const cancel = () => decide(false);
    const keepAlive = setInterval(() => {
      if (window.destroyed) cancel();
      else askService(service, 'GET /health').catch(cancel);
    }, KEEP_ALIVE_MS).unref();
    signal?.addEventListener('abort', cancel);
    const advisory: JavaSecurityAdvisory = {
      id,
      serverId,
      serverName: serverName || basename(serverDirectory),
      reason,
      stage: 'advisory',
      canOpenFiles: ['127.0.0.1', 'localhost', '[::1]'].includes(new URL(service.url).hostname),
    };
    pending.set(id, { advisory, serverDirectory, decide });
    publish();
    window.show().catch((error) => console.error('[JavaSecurity] The window cannot be shown:', error));
  });
}

/** Creates a function that reports updates of the Java runtime, and failed ones, to the window, each once per start. */
function runtimeNotices(serverId: string): (update: ManagedJavaUpdateResult | undefined) => void {
  const reported = new Set<string>();
  return (update) => {
    const { status, major } = update ?? {};
    if ((status !== 'updated' && status !== 'failed') || !Number.isInteger(major) || Number(major) < 8)
      return;
    const version = typeof update?.version === 'string' ? update.version.slice(0, 100) : undefined;
    const news = JSON.stringify([status, major, version]);
    if (reported.has(news)) return;
    reported.add(news);
    sendToRenderer(IPC_CHANNELS.JAVA_RUNTIME_UPDATE, { serverId, status, major: Number(major), version });
  };
}

/**
 * Identifies what a start runs: the Java, and the text of a script that the application does not manage. Throws if the
 * folder does not respond.
 */
async function identifyLaunch(folder: string, javaPath = ''): Promise<string> {
  const file = await withFolderTimeout(folder, () => findLaunchFileIn(folder));
  const text = file && !file.endsWith('.jar') ? await readTextWithTimeout(join(folder, file)) : '';
  // A start converts the line ends of a script that was written on Windows.
  const script = isManagedStartScript(text) ? '' : text.replaceAll('\r\n', '\n');
  return createHash('sha256')
    .update(JSON.stringify([await nameOfJava(javaPath), script]))
    .digest('hex');
}

/** Without a readable file, the user is asked again. */
const isAgreed = async (serverId: string, launch: string): Promise<boolean> =>
  (await agreedLaunches.read().catch(() => undefined))?.[serverId] === launch;

const saveAgreement = (serverId: string, launch: string): Promise<unknown> =>
  agreedLaunches
    .update((agreed) => ({ ...agreed, [serverId]: launch }))
    .catch((error) => console.error('[JavaSecurity] The agreement was not saved:', messageOf(error)));

/** The failures of a start that needs the user's agreement while the user may be away. */
const AGREEMENT_FAILURES = {
  'custom-script': 'scriptAgreementNeeded',
  'verification-failed': 'agreementNeeded',
} as const satisfies Readonly<Record<JavaSecurityAdvisory['reason'], FailureCode>>;

export const needsAgreement = (code: FailureCode): boolean =>
  Object.values<FailureCode>(AGREEMENT_FAILURES).includes(code);

/** Sends a request, and sends it again with the user's agreement if the service requires that. */
async function withAgreement<Answer>(
  request: (agreed: StartServerBody) => Promise<Answer>,
  service: McServerConnection,
  { javaPath }: StartServerBody,
  context: StartContext,
  reportRuntime: ReturnType<typeof runtimeNotices>,
): Promise<Answer> {
  const { serverId, serverDirectory, serverName, signal, isUnattended, reusesAgreement } = context;
  try {
    return await request({});
  } catch (error) {
    const refusal = readRefusal(error);
    if (!refusal) throw error;
    reportRuntime(refusal.managedJavaUpdate);
    const java = refusal.managedJavaUpdate?.javaPath ?? javaPath;
    // A Java that cannot run needs another message than one that cannot be verified.
    if (refusal.reason === 'verification-failed' && java) await checkJavaRuns(java);
    if (!reusesAgreement || !(await isAgreed(serverId, await identifyLaunch(serverDirectory, javaPath)))) {
      if (isUnattended) {
        const server = serverName || basename(serverDirectory);
        throw new FailureError(AGREEMENT_FAILURES[refusal.reason], { server });
      }
      const isApproved = await askForApproval(service, refusal.reason, context);
      if (!isApproved || signal?.aborted) throw new FailureError('agreementRefused');
      // The user may have changed the script before the answer.
      await saveAgreement(serverId, await identifyLaunch(serverDirectory, javaPath));
    }
    return request({ allowUnprotectedJava: true });
  }
}

/**
 * Asks for the agreement that the next start needs before the server stops, so that a refusal keeps it running.
 */
export async function agreeToRestart(
  service: McServerConnection,
  body: StartServerBody,
  context: StartContext,
): Promise<void> {
  const { serverId, serverDirectory, signal } = context;
  const launch = await identifyLaunch(serverDirectory, body.javaPath);
  if (launch === lastLaunches.get(serverId) || (await isAgreed(serverId, launch))) return;
  const check = (agreed: StartServerBody) =>
    askService(service, 'POST /start/check', { body: { ...body, ...agreed }, signal });
  await withAgreement(check, service, body, context, () => {});
}

/**
 * Starts a server through its control service. If the service cannot verify the Java, the user is asked first. The
 * agreement also holds for restarts, scheduled starts and starts with the application, as long as script and Java stay
 * the same.
 */
export async function startMcServerWithSecurity(
  service: McServerConnection,
  body: StartServerBody,
  context: StartContext,
): Promise<StartedServer> {
  const { serverId, serverDirectory, signal, outsideMs, onRuntimeResolved } = context;
  throwIfAborted(signal);
  const reportRuntime = runtimeNotices(serverId);
  const start = (agreed: StartServerBody) =>
    askService(service, 'POST /start', { body: { ...body, ...agreed }, signal, outsideMs });
  const started = await withAgreement(start, service, body, context, reportRuntime);
  const launch = await identifyLaunch(serverDirectory, body.javaPath).catch(() => undefined);
  if (launch) lastLaunches.set(serverId, launch);

  const { javaSecurityStatus, managedJavaUpdate: runtime } = started;
  const isInUse = runtime?.status === 'updated' || runtime?.status === 'current';
  if (isInUse && typeof runtime.javaPath === 'string' && javaSecurityStatus !== 'unverified') {
    await onRuntimeResolved?.(runtime.javaPath);
  }
  reportRuntime(runtime);
  if (javaSecurityStatus === 'mitigated') sendToRenderer(IPC_CHANNELS.JAVA_SECURITY_MITIGATED, { serverId });
  return started;
}

async function act(
  { advisory: { id, stage, canOpenFiles }, serverDirectory, decide }: Pending,
  action: JavaSecurityAction,
  { desktop }: JavaSecurityParts,
): Promise<void> {
  switch (action) {
    case 'cancel':
      return decide(false);
    case 'files':
      if (!canOpenFiles) throw new Error('Server files are on a remote host');
      return desktop.openPath(serverDirectory);
    case 'blog':
      return desktop.openLink(`https://${services().webDomain}/blog/java-security`);
    case 'request-start':
      return setStage(id, 'confirmation');
    case 'back':
      return setStage(id, 'advisory');
    case 'confirm-start':
      if (stage !== 'confirmation') throw new Error('Confirmation required');
      return decide(true);
    default:
      throw new Error('Unknown security action');
  }
}

export function registerJavaSecurityHandlers(given: JavaSecurityParts): void {
  parts = given;
  const isMainWindow = ({ window }: ChannelEvent) => window === given.mainWindow();
  handle(IPC_CHANNELS.JAVA_SECURITY_PENDING, (event) => {
    if (!isMainWindow(event)) throw new Error('Unauthorized security request');
    return advisories();
  });
  handle(IPC_CHANNELS.JAVA_SECURITY_ACTION, async (event, id, action) => {
    if (!isMainWindow(event) || typeof id !== 'string' || typeof action !== 'string') {
      throw new Error('Invalid security action');
    }
    const request = pending.get(id);
    if (request) await act(request, action, given);
  });
}
