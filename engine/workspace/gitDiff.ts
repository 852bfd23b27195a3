/** What has changed since a commit, as patches. */
import { gitUnquoted } from '#core/git/names.ts'
import { gitDiffOptions } from '#core/git/options.ts'
import type { AskGit, Said } from './askGit.ts'

export interface GitDiff {
  files: {
    path: string
    added: number | null
    deleted: number | null
    /** Another one whenever the content is. */
    revision: string | null
  }[]
  diff: string
  truncated: boolean
}

export interface FileDiff {
  diff: string
  /** Git doesn't follow it, and so has nothing to compare. */
  untracked: boolean
  truncated: boolean
}

const format = ['-c', 'core.quotePath=false', '-c', 'diff.noprefix=false', '-c', 'diff.mnemonicPrefix=false']
const shape = ['--unified=3', '--find-renames', '--relative']
/** Of one file. */
const largest = 4 * 1024 * 1024

export function createGitDiff({ ask }: Pick<AskGit, 'ask'>) {
  /** Tracked files against the last commit, or against where they left `base`. Answers what went wrong in words. */
  async function all(folder: string, limit: number, base: string | null): Promise<GitDiff | string> {
    const from = await startOf(folder, base)
    if ('problem' in from) return from.problem
    const options = ['--numstat', '--patch', '-z']
    // The list of files comes first and doesn't count.
    const said = await compare(folder, from.commit, options, [], limit + 4 * 1024 * 1024)
    return said.ok ? readDiff(said.output, limit, said.truncated) : said.problem
  }

  async function one(
    folder: string,
    path: string,
    base: string | null,
    ignoresSpace: boolean,
  ): Promise<FileDiff | string> {
    const from = await startOf(folder, base)
    if ('problem' in from) return from.problem
    const options = ['--patch', ...(ignoresSpace ? ['--ignore-all-space'] : [])]
    let said = await compare(folder, from.commit, options, [path], largest)
    if (said.ok && /^new file mode /m.test(said.output.toString('utf8', 0, 2000))) {
      // Looked at alone, a renamed file is a new one.
      const renamed = await compare(folder, from.commit, ['--name-status', '--diff-filter=R', '-z'], [], largest)
      const names = renamed.output.toString().split('\0')
      const at = names.findIndex((name, place) => place % 3 === 2 && name === path)
      if (at > 0) said = await compare(folder, from.commit, options, [names[at - 1]!, path], largest)
    }
    if (!said.ok) return said.problem
    const { output, truncated } = said
    const diff = output.toString('utf8', 0, truncated ? output.lastIndexOf(10) + 1 : output.length)
    return { diff, truncated, untracked: !diff && !(await isKnown(folder, path)) }
  }

  const isKnown = async (folder: string, path: string) =>
    (await ask(folder, () => ['--literal-pathspecs', 'ls-files', '-z', '--', path])).output.length > 0

  async function compare(
    folder: string,
    from: string,
    options: string[],
    paths: string[],
    limit: number,
  ): Promise<Said> {
    const start = (from: string) =>
      ask(
        folder,
        (more) => {
          const what = ['diff', ...gitDiffOptions, ...shape, ...options, ...more, from, '--', ...paths]
          return [...format, '--literal-pathspecs', ...what]
        },
        limit,
      )
    const said = await start(from)
    if (said.ok || from !== 'HEAD' || !/(ambiguous argument|bad revision) 'HEAD'/.test(said.problem)) return said
    // Nothing was ever committed: all that is staged is new.
    const empty = await ask(folder, () => ['hash-object', '-t', 'tree', '/dev/null'])
    return empty.ok ? start(empty.output.toString().trim()) : empty
  }

  /** The last commit, or the last one that this branch and another have in common. */
  async function startOf(folder: string, base: string | null): Promise<{ commit: string } | { problem: string }> {
    if (base === null) return { commit: 'HEAD' }
    const other = await ask(folder, () => ['rev-parse', '--verify', '--quiet', '--end-of-options', `${base}^{commit}`])
    if (!other.ok) return { problem: other.problem || `There is no branch ${base}.` }
    const common = await ask(folder, () => ['merge-base', 'HEAD', other.output.toString().trim()])
    if (common.ok) return { commit: common.output.toString().trim() }
    return { problem: common.problem || `${base} has nothing in common with this branch.` }
  }

  return { all, one }
}

/** First a line for each file, then, after an empty one, the changes themselves. */
export function readDiff(output: Buffer, limit: number, cut: boolean): GitDiff {
  const files: GitDiff['files'] = []
  let at = 0
  const next = () => {
    const end = output.indexOf(0, at)
    const text = output.toString('utf8', at, end < 0 ? output.length : end)
    at = end < 0 ? output.length : end + 1
    return text
  }
  while (at < output.length) {
    const line = next()
    if (!line) break
    const [added, deleted, ...names] = line.split('\t') as [string, string, ...string[]]
    const name = names.join('\t')
    // A renamed file has both its names on lines of their own.
    if (!name) next()
    const path = name || next()
    files.push({ path, added: countOf(added), deleted: countOf(deleted), revision: null })
  }
  const patch = output.subarray(at)
  const revisions = revisionsIn(patch.toString())
  for (const file of files) file.revision = revisions.get(file.path) ?? null
  const whole = patch.length <= limit && !cut
  const kept = patch.subarray(0, limit)
  return { files, truncated: !whole, diff: kept.toString('utf8', 0, whole ? kept.length : kept.lastIndexOf(10) + 1) }
}

/** What git calls the files as they are now. It says so before the changes of each, also of those that are cut off. */
function revisionsIn(patch: string): Map<string, string> {
  const heads = patch.matchAll(/^diff --git .* ("?b\/.*)\n(?:(?!diff )[a-z].*\n)*?index [\da-f]+\.\.([\da-f]+)/gm)
  return new Map(Array.from(heads, ([, path, revision]) => [gitUnquoted(path!).slice(2), revision!]))
}

/** Binary files have no lines to count. */
const countOf = (text: string) => (/^\d+$/.test(text) ? Number(text) : null)
