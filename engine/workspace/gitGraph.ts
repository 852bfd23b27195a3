/** Commits as `git log` lists them, each in eight lines that end with a zero. */
export interface GitCommit {
  id: string
  short: string
  parents: string[]
  author: { name: string; email: string }
  timestamp: string
  refs: string[]
  subject: string
}

export const graphFormat = `--format=tformat:${['%H', '%h', '%P', '%an', '%ae', '%aI', '%D', '%s'].join('%x00')}`

export function readGraph(text: string): GitCommit[] {
  const lines = text.split('\0')
  const commits: GitCommit[] = []
  for (let at = 0; at + 7 < lines.length; at += 8) {
    const [id, short, parents, name, email, timestamp, refs, subject] = lines.slice(at, at + 8) as string[]
    commits.push({
      id: id!,
      short: short!,
      parents: parents!.split(' ').filter(Boolean),
      author: { name: name!, email: email! },
      timestamp: timestamp!,
      refs: refs!.split(', ').filter(Boolean),
      subject: subject!,
    })
  }
  return commits
}
