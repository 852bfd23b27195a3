/** What `git status` writes for programs, in its second form, with zeros between the lines. */
export interface GitStatus {
  /** None while no branch is checked out. */
  branch: string | null
  /** The whole name of the last commit, if there is one. */
  head: string | null
  /** Counted where there is one and it is still there. */
  upstream: { name: string; ahead: number; behind: number } | null
  staged: number
  unstaged: number
  untracked: number
  files: ChangedFile[]
  /** What makes the next commit differ from the last one. Where it is the same, so is the index. */
  index: string[]
}

export interface ChangedFile {
  /** From the folder, with "/". */
  path: string
  /** Where a renamed file comes from. */
  oldPath?: string
  status: 'untracked' | 'conflicted' | 'added' | 'deleted' | 'modified' | 'renamed' | 'copied'
  /** Git's letters for the index and for the file; a blank where nothing has changed. */
  letters: { index: string; worktree: string }
  /** What git knows of it. */
  line: string
}

/** `prefix` leads to the folder from the top of the repository. What lies elsewhere is left out. */
export function readStatus(text: string, prefix: string): GitStatus {
  const status: GitStatus = {
    ...{ branch: null, head: null, upstream: null, staged: 0, unstaged: 0, untracked: 0 },
    ...{ files: [], index: [] },
  }
  let upstream = ''
  const inside = (path: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : null)
  const add = (path: string, file: Omit<ChangedFile, 'path'>, from?: string) => {
    const own = inside(path)
    const oldPath = from !== undefined && file.status === 'renamed' ? inside(from) : null
    if (own !== null) status.files.push({ path: own, ...file, ...(oldPath !== null && { oldPath }) })
  }
  const lines = text.split('\0')
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    const [kind, state = '', ...rest] = line.split(' ')
    if (kind === '#') {
      const value = rest.join(' ')
      if (state === 'branch.head' && value !== '(detached)') status.branch = value
      if (state === 'branch.oid' && value !== '(initial)') status.head = value
      if (state === 'branch.upstream') upstream = value
      const [, ahead, behind] = (state === 'branch.ab' && /^\+(\d+) -(\d+)$/.exec(value)) || []
      if (ahead) status.upstream = { name: upstream, ahead: Number(ahead), behind: Number(behind) }
    } else if (kind === '?') {
      status.untracked++
      add(line.slice(2), { status: 'untracked', letters: { index: '?', worktree: '?' }, line })
    } else if (kind === 'u') {
      status.unstaged++
      status.index.push(line)
      add(rest.slice(8).join(' '), { status: 'conflicted', letters: lettersOf(state), line })
    } else if (kind === '1' || kind === '2') {
      const letters = lettersOf(state)
      const path = rest.slice(kind === '1' ? 6 : 7).join(' ')
      // The name before a renaming follows as a line of its own.
      const from = kind === '2' ? lines[++at] : undefined
      if (letters.worktree !== ' ') status.unstaged++
      if (letters.index !== ' ') {
        status.staged++
        const [, , mode, , , id] = rest
        status.index.push([letters.index, mode, id, path, from].join(' '))
      }
      add(path, { status: wordFor(letters), letters, line }, from)
    }
  }
  return status
}

const lettersOf = (state: string) => ({
  index: state[0]!.replace('.', ' '),
  worktree: state[1]!.replace('.', ' '),
})

function wordFor({ index, worktree }: ChangedFile['letters']): ChangedFile['status'] {
  if (worktree === 'D' || index === 'D') return 'deleted'
  if (index === 'A' || worktree === 'A') return 'added'
  if (index === 'R' || worktree === 'R') return 'renamed'
  return index === 'C' || worktree === 'C' ? 'copied' : 'modified'
}
