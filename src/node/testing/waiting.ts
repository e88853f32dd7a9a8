import { afterAll, vi } from 'vitest';

/* On a busy machine, many things take longer than the second that `vi.waitFor` waits by default. */

const { waitFor } = vi;
vi.waitFor = (check, options = 10_000) => waitFor(check, options);

// Modules of the window load their texts by themselves, and a file that ends earlier would count as failed.
afterAll(() => vi.dynamicImportSettled());
