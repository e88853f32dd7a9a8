/**
 * Where the outside services are. A JSON file named by `VEZORIVARIVE_SERVICES` replaces any of these, which is
 * how the sandbox and other installations of the backend are reached. No key stands here: an empty text means
 * that the service is not set up and is not used.
 */
export interface ServiceAddresses {
  /** Any of them answering means that the machine is online. */
  readonly connectivityProbes: readonly string[];
  readonly analytics: { readonly endpoint: string; readonly projectKey: string };
  readonly backend: { readonly url: string; readonly anonymousKey: string };
}

export const DEFAULT_SERVICES: ServiceAddresses = {
  connectivityProbes: [
    'https://www.google.com/generate_204',
    'https://1.1.1.1/cdn-cgi/trace',
    'https://www.cloudflare.com/cdn-cgi/trace',
  ],
  analytics: { endpoint: 'https://us.i.posthog.com', projectKey: '' },
  backend: { url: '', anonymousKey: '' },
};
