/** One line of the report. */
export interface Figure {
  label: string;
  value: string;
  goal?: string;
  ok?: boolean;
}

/** A time in milliseconds and the longest that it may be. */
export const under = (label: string, time: number, goal: number, value = `${time.toFixed(time < 10 ? 1 : 0)} ms`): Figure => ({
  label,
  value,
  goal: `${goal.toLocaleString('en')} ms`,
  ok: time <= goal,
});
