/** Reads a patch, in the form of version control or in that of agents ("*** Update File: …"). */
export interface PatchFacts {
  /** Each once, in order. A file that was moved has its new name. */
  files: string[]
  added: number
  removed: number
}

const hunkHead = /^@@\S*\s+-\d+(?:,(\d+))?\s+\+\d+(?:,(\d+))?(?:\s|$)/
const agentHead = /^\*{3}\s+(?:Update File|Add File|Delete File|Move to):\s*(.*?)\s*$/

export function readPatch(patch: string): PatchFacts {
  const lines = patch.split('\n')
  const files = new Set<string>()
  let added = 0
  let removed = 0
  /** Lines of the old and of the new file that the hunk still has. Within it "--- x" is a line that was removed. */
  let oldLeft = 0
  let newLeft = 0
  let oldPath: string | undefined

  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    const sign = line[0]
    if (line.startsWith('@@')) {
      const head = hunkHead.exec(line)
      oldLeft = head ? Number(head[1] ?? 1) : oldLeft
      newLeft = head ? Number(head[2] ?? 1) : newLeft
      continue
    }
    // A head that promised too many lines doesn't swallow the next file.
    const isNextFile = line.startsWith('--- ') && lines[at + 1]?.startsWith('+++ ')
    if ((oldLeft > 0 || newLeft > 0) && !isNextFile) {
      if (sign === '+') added++
      if (sign === '-') removed++
      if (sign !== '+' && sign !== '\\') oldLeft--
      if (sign !== '-' && sign !== '\\') newLeft--
      continue
    }
    oldLeft = newLeft = 0
    if (line.startsWith('--- ')) oldPath = headPath(line)
    else if (line.startsWith('+++ ')) files.add(headPath(line) ?? oldPath ?? '')
    else if (line.startsWith('diff --git ')) oldPath = undefined
    else if (sign === '+') added++
    else if (sign === '-') removed++
    else if (sign === '*') files.add(agentHead.exec(line)?.[1] ?? '')
  }
  files.delete('')
  return { files: [...files], added, removed }
}

/** Undefined where there is no file: before it was made, after it was removed. */
function headPath(line: string): string | undefined {
  const path = line.slice(4).split('\t', 1)[0]!.trim()
  return /^\/?dev\/null$/.test(path) ? undefined : path.replace(/^[ab]\//, '')
}
