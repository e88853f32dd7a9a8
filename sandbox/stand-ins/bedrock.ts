import { readFile } from 'node:fs/promises';
import type { Reply } from '../reply';
import { StandIn } from '../stand-in';
import { zipOf } from '../zip';

/**
 * The keys are the part of the address after `bin-`. `linux-preview` has no entry, so its link in
 * the list leads to a 404.
 */
const PROGRAMS: Readonly<Record<string, string>> = {
  linux: 'bedrock_server',
  win: 'bedrock_server.exe',
};

/** A release archive in the vendor's layout that contains the stand-in game. */
async function archive(system: string, version: string): Promise<Buffer> {
  const pack = JSON.stringify({ header: { name: 'Vanilla', version } });
  // The program finds `definitions/game.jar` relative to the working folder, so it must be started
  // from the unpacked folder.
  return zipOf({
    [PROGRAMS[system] ?? '']: `#!/bin/sh\nexec java -cp definitions/game.jar Game bedrock ${version}\n`,
    'definitions/game.jar': await readFile('sandbox/game/game.jar'), // relative to the project folder, like the server jars
    'config/default/permissions.json': '{"allowed_modules":["@minecraft/server"]}',
    'behavior_packs/vanilla/manifest.json': pack,
    'resource_packs/vanilla/manifest.json': pack,
    'release-notes.txt': `Version ${version}\n`,
    'bedrock_server_how_to.html': '<h1>Bedrock Dedicated Server</h1>',
    'packetlimitconfig.json': '{"limitGroups":[]}',
    'allowlist.json': '[]',
    'permissions.json': '[]',
    'server.properties': 'server-name=Dedicated Server\n',
  });
}

/** The game vendor's service with the current Bedrock server. */
export function bedrock() {
  const current: {
    version: string;
    /** Replaces the list of links. */
    answer?: Reply;
  } = { version: '1.26.60.2' };
  // May use `standIn`, which is declared further down, because it runs only during a request.
  const linkFor = (system: string, version: string) =>
    `${standIn.url}/bedrockdedicatedserver/bin-${system}/bedrock-server-${version}.zip`;

  const links = () => [
    { downloadType: 'serverBedrockWindows', downloadUrl: linkFor('win', current.version) },
    { downloadType: 'serverBedrockLinux', downloadUrl: linkFor('linux', current.version) },
    { downloadType: 'serverBedrockPreviewLinux', downloadUrl: linkFor('linux-preview', '1.26.70.21') },
  ];

  const standIn = new StandIn(
    'bedrock',
    {
      'GET /api/v1.0/download/links': () => current.answer ?? { json: { result: { links: links() } } },
      'GET /bedrockdedicatedserver/bin-:system/bedrock-server-:version.zip': async (_request, params) => {
        const { system = '', version = '' } = params;
        return PROGRAMS[system] ? { body: await archive(system, version) } : { status: 404 };
      },
    },
    (url) => ({ bedrockLinks: `${url}/api/v1.0/download/links` }),
  );
  return Object.assign(standIn, { current });
}
