import { useHostTexts } from '../../../locales/useHostTexts';
import type { InstallFailure } from '../../../stores/install-state';

/** The reasons of a failed creation, in the user's language. */
export function useFailureTexts() {
  const { failureText, causeText } = useHostTexts();

  /**
   * The likely causes, the most likely first. If the host knows what to do, its text replaces the first
   * description.
   */
  const causesOf = ({ failure, errorInfo }: InstallFailure) =>
    (errorInfo?.descriptions ?? [])
      .filter(({ category }) => category !== 'unknown')
      .map((cause, index) => {
        const { title, description } = causeText(cause, errorInfo ?? {});
        const isPrimary = failure && index === 0;
        return {
          category: cause.category,
          title,
          description: isPrimary ? failureText(failure) : description,
        };
      });

  /** The failure itself, for when no cause was found. */
  const reasonOf = ({ failure, message }: InstallFailure): string =>
    failure ? failureText(failure) : message;

  return { causesOf, reasonOf };
}
