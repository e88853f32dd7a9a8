/*
 * Checks which addresses `assertTrustedJavaUrl` accepts and which make it throw. Each row is
 * parsed first, so the rule sees a normalized address and not the text as written.
 */
import { expect, test } from 'vitest';
import { assertTrustedJavaUrl } from './vendor';

test.each([
  ['https://api.adoptium.net/v3/assets/latest/21/hotspot', true],
  ['https://api.adoptium.net:443/v3', true],
  ['https://packages.adoptium.net/artifactory/api/gpg/key/public', true],
  ['https://github.com/adoptium/temurin21-binaries/releases/download/jdk.tar.gz', true],
  ['https://release-assets.githubusercontent.com/github-production-release-asset/1?sig=a', true],
  ['http://api.adoptium.net/v3', false],
  ['https://api.adoptium.net:8443/v3', false],
  ['https://user@api.adoptium.net/v3', false],
  ['https://api.adoptium.net.example.org/v3', false],
  ['https://github.com/somebody/temurin21-binaries/jdk.tar.gz', false],
  ['https://github.com/adoptium/temurin/%2e%2e/%2e%2e/somebody/jdk.tar.gz', false],
])('Java may be downloaded from %s: %s', (url, isTrusted) => {
  // Parsing drops the default port 443, and resolves the `%2e%2e` segments, which leaves the path
  // `/somebody/jdk.tar.gz` in the last row.
  const check = () => assertTrustedJavaUrl(new URL(url));
  if (isTrusted) check();
  else expect(check).toThrow('Untrusted Java update URL');
});
