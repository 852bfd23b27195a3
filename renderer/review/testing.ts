/** For tests: a folder with changes, as the Engine tells of it. */
import type { RequestResult } from '#core/records/requests.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'

export interface FakeChange {
  path: string
  /** Git's word. */
  status: string
  /** Hunks; without any the file is no text. */
  hunks?: string[]
  /**
   * For a renamed file. When absent it counts as `path`, and the patch then has no rename lines.
   */
  oldPath?: string
  /** It doesn't come with the list. */
  cut?: boolean
}

/**
 * Leaves out the first line of each hunk, so a hunk must begin with its `@@` line. For `@@ -1 +1,2
 * @@`, ` a`, `+b` it finds one `+` and no `-`.
 */
const count = (hunks: string[], sign: string) =>
  hunks.flatMap((hunk) => hunk.split('\n').slice(1)).filter((line) => line.startsWith(sign)).length

/**
 * Writes a patch the way git does. A status other than added or deleted gets no mode line, and a
 * file without hunks ends with the line for binary files.
 */
function patchOf({ path, status, hunks, oldPath = path }: FakeChange): string {
  const head = `diff --git a/${oldPath} b/${path}\n`
  const kind = { added: 'new file mode 100644\n', deleted: 'deleted file mode 100644\n' }[status] ?? ''
  const renamed = oldPath === path ? '' : `similarity index 90%\nrename from ${oldPath}\nrename to ${path}\n`
  if (!hunks) return `${head}${kind}${renamed}Binary files a/${oldPath} and b/${path} differ\n`
  const [from, to] = [
    status === 'added' ? '/dev/null' : `a/${oldPath}`,
    status === 'deleted' ? '/dev/null' : `b/${path}`,
  ]
  return `${head}${kind}${renamed}--- ${from}\n+++ ${to}\n${hunks.join('\n')}\n`
}

export function worldOfChanges(changes: FakeChange[]) {
  const world = createWorld()
  const asked: string[] = []
  // Read anew for each answer, so a test can replace `changes` midway and the next request tells
  // of the new ones.
  const state = { changes }

  function answer(line: string): RequestResult | undefined {
    // Drops the method before the first slash. The host is there only because `URL` needs one.
    const url = new URL(line.slice(line.indexOf('/')), 'http://engine')
    // Untracked files are missing from the workspace's diff, but the list of `/v1/git` has them.
    const known = state.changes.filter(({ status }) => status !== 'untracked')
    if (url.pathname === '/v1/workspace/diff') {
      // A cut file keeps its place and counts in `files`; only its patch is left out, and one such
      // file makes the whole truncated.
      return ok({
        git_repo: true,
        truncated: known.some(({ cut }) => cut),
        files: known.map(({ path, hunks }) => ({
          path,
          added: hunks ? count(hunks, '+') : null,
          deleted: hunks ? count(hunks, '-') : null,
          revision: `r${path}${hunks?.join().length}`,
        })),
        diff: known
          .filter(({ cut }) => !cut)
          .map(patchOf)
          .join(''),
      })
    }
    // Asked for by itself, a cut file does come with its patch.
    if (url.pathname === '/v1/diff') {
      const change = state.changes.find(({ path }) => path === url.searchParams.get('path'))
      return ok({ diff: change ? patchOf(change) : '', untracked: change?.status === 'untracked', truncated: false })
    }
    if (url.pathname === '/v1/runtime/info') return ok({ capabilities: { thread_scoped_git_writes: true } })
    if (url.pathname !== '/v1/git') return undefined
    const files = state.changes.map(({ path, status, oldPath }) => ({
      path,
      status,
      old_path: oldPath,
      rev: `c-${path}`,
    }))
    const branches = ['main', 'resume-offset']
    return ok({ git_repo: true, branch: 'resume-offset', default_branch: 'main', branches, remotes: ['origin'], files })
  }
  world.answer = (line) => {
    asked.push(line)
    return answer(line)
  }
  return { world, asked, state }
}
