/** One measured value, beside what it is measured against. */
export interface Figure {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  /** What the same machine does in the same run without us. */
  readonly yardstick?: string;
  readonly yardstickValue?: number;
  /** The most that `value` may be. */
  readonly limit?: number;
}

export const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
