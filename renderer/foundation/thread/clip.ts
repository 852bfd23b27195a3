/** One line of at most `length` characters, its end replaced by "…". Never cuts a character in two. */
export function clip(text: string, length: number) {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > length ? `${start(line, length - 1)}…` : line
}

/** The first `length` UTF-16 units, less half a character at the end. */
export const start = (text: string, length: number) => text.slice(0, length).replace(/[\ud800-\udbff]$/, '')
