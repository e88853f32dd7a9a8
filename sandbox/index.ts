// `npm run sandbox`: the application among stand-ins for the outside services. Further arguments go to the
// application; its user data and the rows of the hosted backend are kept for the next run.
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { HostedBackend } from './backend';
import { addSampleRows } from './backend/sample-rows';
import { GAME_LAUNCHER } from './game-launcher';
import { writeServicesFile } from './services-file';
import { type Answer, type Behaviour, StandIn } from './stand-in';
import { analytics } from './stand-ins/analytics';
import { bedrock } from './stand-ins/bedrock';
import { connectivity } from './stand-ins/connectivity';
import { contentDelivery } from './stand-ins/content-delivery';
import { geyser } from './stand-ins/geyser';
import { javaVendor } from './stand-ins/java-vendor';
import { latency } from './stand-ins/latency';
import { fabric, forge, neoForge, quilt } from './stand-ins/loaders';
import { logReports } from './stand-ins/log-reports';
import { microsoft } from './stand-ins/microsoft';
import { minecraft } from './stand-ins/minecraft';
import { modrinth } from './stand-ins/modrinth';
import { nameServer } from './stand-ins/name-server';
import { paper } from './stand-ins/paper';
import { productStatus } from './stand-ins/product-status';
import { resourcePacks } from './stand-ins/resource-packs';
import { router } from './stand-ins/router';
import { serverStatus } from './stand-ins/server-status';
import { stun } from './stand-ins/stun';
import { tunnelService } from './stand-ins/tunnel-service';
import { webApi } from './stand-ins/web-api';
import { TUNNEL_AGENT } from './tunnel-agent';

const java = await javaVendor();
const tunnels = tunnelService();
/**
 * The path is the same on each run, which lets data survive, and contains the user name, so that
 * users of one machine do not share a folder.
 */
const kept = (name: string) => join(tmpdir(), `vezorivarive-sandbox-${name}-${userInfo().username}`);
const cloud = new HostedBackend({
  keptFolder: kept('backend'),
  onMail: (email, code) => console.log(`Mail to ${email}: your code is ${code}`),
});
/**
 * The control server finds its targets here by name. It is not in the list itself, so an order
 * cannot stop it, and the services file does not mention it.
 */
const standIns: readonly StandIn[] = [
  java,
  connectivity(),
  analytics(),
  cloud,
  minecraft(),
  microsoft(),
  bedrock(),
  paper(),
  fabric(),
  quilt(),
  forge(),
  neoForge(),
  modrinth(),
  geyser(),
  contentDelivery(),
  tunnels,
  webApi(tunnels, cloud, kept('worlds')),
  latency(),
  nameServer(),
  stun(),
  router(),
  serverStatus(),
  resourcePacks(),
  logReports(),
  productStatus(),
];

const order = (carryOut: (standIn: StandIn, body: string) => unknown): Answer => {
  return async ({ body }, { name }) => {
    const standIn = standIns.find((candidate) => candidate.name === name);
    if (!standIn) return { status: 404, body: `There is no stand-in "${name}"\n` };
    await carryOut(standIn, body.toString());
    return { status: 204 };
  };
};

/** Lets the user of the sandbox make outside services slow, faulty or unreachable. */
const control = new StandIn('control', {
  'POST /:name': order((standIn, body) => standIn.behave(JSON.parse(body) as Behaviour)),
  'POST /:name/stop': order((standIn) => standIn.stop()),
  'POST /:name/start': order((standIn) => standIn.start()),
});

await Promise.all([control, ...standIns].map((standIn) => standIn.start()));
const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-services-'));
const servicesFile = join(folder, 'services.json');
writeServicesFile(standIns, servicesFile);
const people = await addSampleRows(cloud);
/**
 * Used twice: for the application started below and, as shell text, for the command of a second
 * user.
 */
const environment = {
  ...java.environment(),
  ...TUNNEL_AGENT,
  ...GAME_LAUNCHER,
  VEZORIVARIVE_SERVICES: servicesFile,
};
/**
 * Single quotes keep the shell from expanding a value. A quote inside it closes the text, adds an
 * escaped quote and opens it again: `it's` becomes `'it'\''s'`.
 */
const inShell = Object.entries(environment).map(
  ([name, value]) => `${name}='${value.replaceAll("'", `'\\''`)}'`,
);

console.log(`Stand-ins: ${standIns.map(({ name, url }) => `${name} ${url}`).join(', ')}
To disturb one:  curl -d '{"delayMs":3000}' ${control.url}/backend   (or "refuse", "cutAfter", "bytesPerSecond"; {} heals)
Codes that link an account for tunnels: FREE, PREMIUM, and FULL, which has too many agents
To end one:      curl -X POST ${control.url}/backend/stop   (and /start)
Accounts: any mail address, whose code appears here; there are ${people.join(', ')}
A second user:   ${inShell.join(' ')} npm start -- --user-data=DIR`);

const args = process.argv.slice(2);
// Only the form with `=` counts as a choice of the caller. Otherwise a fixed folder for this user
// goes in front of the other arguments.
if (!args.some((argument) => argument.startsWith('--user-data='))) {
  args.unshift(`--user-data=${join(tmpdir(), `vezorivarive-sandbox-${userInfo().username}`)}`);
}
const application = spawn(process.execPath, [join('dist', 'main.js'), ...args], {
  stdio: 'inherit',
  env: { ...process.env, ...environment },
});
// With a handler, Node no longer ends this process on the signal. It waits for the application to
// exit, and the handler below then cleans up.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill(signal));
// Covers the case that this process exits first, for example after an uncaught error. After a
// normal end the application is already gone and this does nothing.
process.on('exit', () => application.kill());

// The end of the application ends the sandbox. The code is null if a signal killed the
// application, which is reported as 1.
application.on('exit', async (code) => {
  await Promise.all([control, ...standIns].map((standIn) => standIn.stop()));
  rmSync(folder, { recursive: true, force: true });
  process.exit(code ?? 1);
});
