/** Now, or right after those times. What is changed last is the latest, whatever the clocks of the computers say. */
export function laterThan(...known: (string | undefined)[]): string {
  const times = known.map((time) => Date.parse(time ?? "") + 1 || 0);
  return new Date(Math.max(Date.now(), ...times)).toISOString();
}
