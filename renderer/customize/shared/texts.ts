/** Whether each word of the search occurs somewhere in the fields. */
export function matchesEveryWord(search: string, fields: readonly (string | null | undefined)[]): boolean {
  const text = fields.join(' ').toLocaleLowerCase()
  return search
    .trim()
    .toLocaleLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
}
