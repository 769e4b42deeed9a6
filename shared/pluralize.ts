export function pluralize(count: number, one: string, many: string): string {
  return count === 1 ? one : many
}
