/** "1 entry", "3 entries": the form that goes with the count. */
export function pluralize(count: number, one: string, many: string): string {
  return count === 1 ? one : many
}
