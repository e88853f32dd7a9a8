import { toast } from 'sonner';
import type { Failure } from '#shared/texts/failures';
import { failureText } from '../../../lib/failure-text';

/** The user is signed in, but parts of the account could not be loaded. */
export function showSignInWarnings({ warnings = [] }: { readonly warnings?: readonly Failure[] }): void {
  for (const failure of warnings) toast.warning(failureText({ failure }));
}
