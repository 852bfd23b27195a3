/** Each path once, relative to the folder; null when a line names something outside of it. */
export function parseWritablePaths(text: string): string[] | null {
  const paths = new Set<string>()
  for (const line of text.split(/\r?\n/)) {
    if (!line.trim()) continue
    const path = line.replaceAll('\\', '/')
    const parts = path.split('/').filter((part) => part !== '' && part !== '.')
    const leadsOut = parts.some((part) => part.trimEnd() === '..') || /^[a-z]:/i.test(parts[0] ?? '')
    if (path.startsWith('/') || /[\0\r]/.test(path) || leadsOut) return null
    paths.add(parts.join('/') || '.')
  }
  return [...paths]
}
