import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { LoadingState } from '../../ui/LoadingState';
import { OfflineState } from '../../ui/OfflineState';
import { retryBackend } from './retry-backend';

/** Shown when the user is signed in, but the profile has not been loaded since the application started. */
export function AccountPlaceholder({ className }: { readonly className?: string }) {
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);
  return isOutOfReach ? (
    <OfflineState onRetry={retryBackend} className={className} />
  ) : (
    <LoadingState className={className} />
  );
}
