/** Returns the form of a word that fits the count, such as "entry" for 1 and "entries" for 3. */
export function pluralize(count: number, one: string, many: string): string {
  return count === 1 ? one : many
}
