/** One line of the table. Values without a unit are in milliseconds. */
export type Measurement = {
  name: string;
  value: number;
  unit?: 'kB' | 'MB' | 'requests' | 'sign-ins';
  /** The value to compare with: the same work without the program, or in a small case. */
  yardstick?: number;
  /** The highest value allowed. */
  goal?: number;
};
