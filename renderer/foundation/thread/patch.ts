/** Reads a patch, in the form of version control or in that of agents ("*** Update File: …"). */
export interface PatchFacts {
  /** Each once, in order. A file that moves has its new name. */
  files: string[]
  added: number
  removed: number
}

const hunkHead = /^@@\S*\s+-\d+(?:,(\d+))?\s+\+\d+(?:,(\d+))?(?:\s|$)/
const agentHead = /^\*{3}\s+(?:Update File|Add File|Delete File|Move to):\s*(.*)$/

export function readPatch(patch: string): PatchFacts {
  const lines = patch.split(/\r?\n/)
  const files = new Set<string>()
  let [added, removed] = [0, 0]
  /** Lines of the old and of the new file that the hunk still has: in a hunk "--- x" is a line that was removed. */
  let [oldLeft, newLeft] = [0, 0]
  let oldPath: string | undefined

  for (const [at, line] of lines.entries()) {
    if (line.startsWith('@@')) {
      const head = hunkHead.exec(line)
      if (head) [oldLeft, newLeft] = [Number(head[1] ?? 1), Number(head[2] ?? 1)]
      continue
    }
    const inHunk = oldLeft > 0 || newLeft > 0
    // A hunk whose head promised too much ends where the next file begins.
    const isHead = /^(?:---|\+\+\+) /.test(line) && (!inHunk || (line[0] === '-' && lines[at + 1]?.startsWith('+++ ')))
    if (isHead) {
      [oldLeft, newLeft] = [0, 0]
      const path = headPath(line)
      if (line[0] === '-') oldPath = path
      else if (path ?? oldPath) files.add((path ?? oldPath)!)
      continue
    }
    if (line[0] === '+') added++
    if (line[0] === '-') removed++
    if (inHunk && line[0] !== '\\') {
      if (line[0] !== '+') oldLeft--
      if (line[0] !== '-') newLeft--
    }
    if (inHunk) continue
    if (line.startsWith('diff --git ')) oldPath = undefined
    const path = agentHead.exec(line)?.[1]?.trim()
    if (path) files.add(path)
  }
  return { files: [...files], added, removed }
}

/** Undefined where there is no file, before it was made or after it was removed. */
function headPath(line: string): string | undefined {
  const path = line.slice(4).split('\t', 1)[0]!.trim()
  return /^\/?dev\/null$/.test(path) ? undefined : path.replace(/^[ab]\//, '') || undefined
}
