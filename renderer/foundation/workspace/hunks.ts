/** A file's patch as its hunks. */
export interface HunkLine {
  type: ' ' | '+' | '-'
  text: string
  /** The file ends with it, and no line feed follows. */
  open?: true | undefined
}

export interface UnifiedHunk {
  /** Where it begins in the old file and in the new one. Where it has no lines there: the line before. */
  oldStart: number
  oldCount: number
  newStart: number
  header: string
  lines: HunkLine[]
}

const head = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,\d+)? @@/

export function parseUnifiedHunks(patch: string): UnifiedHunk[] {
  const hunks: UnifiedHunk[] = []
  for (const line of patch.split('\n')) {
    const [header, oldStart, oldCount, newStart] = head.exec(line) ?? []
    const type = line[0] ?? ' '
    if (header) {
      const starts = { oldStart: Number(oldStart), newStart: Number(newStart) }
      hunks.push({ ...starts, oldCount: Number(oldCount ?? 1), header: line, lines: [] })
    } else if (type === ' ' || type === '+' || type === '-') hunks.at(-1)?.lines.push({ type, text: line.slice(1) })
    else if (type === '\\') markOpen(hunks.at(-1)?.lines.at(-1))
  }
  for (const hunk of hunks) dropTail(hunk)
  return hunks
}

function markOpen(line: HunkLine | undefined) {
  if (line) line.open = true
}

/** What follows the last line feed of a patch is no line of the file. */
function dropTail({ lines, oldCount }: UnifiedHunk) {
  for (let tooMany = lines.filter(isOld).length - oldCount; tooMany > 0; tooMany--) {
    const last = lines.at(-1)
    if (last?.type !== ' ' || last.text !== '') return
    lines.pop()
  }
}

export const isOld = ({ type }: HunkLine) => type !== '+'
export const isNew = ({ type }: HunkLine) => type !== '-'

/** The one line that tells how the end of the file has changed: it alone has no line feed, before or now. */
export function changedEnd<Line extends HunkLine>(lines: readonly Line[]): Line | null {
  const changed = lines.filter(({ type }) => type !== ' ')
  const [one, another] = changed.filter(({ open }) => open)
  return one && !another && changed.some(({ type }) => type !== one.type) ? one : null
}

const lineText = ({ type, text, open }: HunkLine) => `${type}${text}${open ? '\n\\ No newline at end of file' : ''}`

export const hunkText = ({ header, lines }: Pick<UnifiedHunk, 'header' | 'lines'>): string =>
  [header, ...lines.map(lineText)].join('\n')

/** The line of the new file at which the changes begin. */
export function firstChangedLine(patch: string | null): number | null {
  for (const { newStart, lines } of parseUnifiedHunks(patch ?? '')) {
    const before = lines.findIndex(({ type }) => type !== ' ')
    if (before >= 0) return Math.max(1, newStart + before)
    if (newStart > 0) return newStart
  }
  return null
}
