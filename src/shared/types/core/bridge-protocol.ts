/**
 * What travels between the page's bridge and the host, as JSON. `args` are in the order of the call; a value
 * that JSON does not know arrives as null or not at all.
 */
export type FromPage =
  | {
      readonly kind: 'request';
      readonly id: number;
      readonly channel: string;
      readonly args: readonly unknown[];
    }
  | { readonly kind: 'message'; readonly channel: string; readonly args: readonly unknown[] };

export type ToPage =
  | { readonly kind: 'answer'; readonly id: number; readonly value?: unknown }
  | { readonly kind: 'refusal'; readonly id: number; readonly message: string }
  | { readonly kind: 'event'; readonly channel: string; readonly args: readonly unknown[] };
