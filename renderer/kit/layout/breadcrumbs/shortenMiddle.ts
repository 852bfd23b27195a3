/** At most `max` characters: the middle gives way, as both ends tell names apart. */
export function shortenMiddle(text: string, max: number): string {
  const characters = [...text]
  if (characters.length <= max) return text
  const kept = Math.max(0, max - 1)
  const end = Math.floor(kept / 2)
  return `${characters.slice(0, Math.ceil(kept / 2)).join('')}…${end ? characters.slice(-end).join('') : ''}`
}
