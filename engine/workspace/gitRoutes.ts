/** Git in a checkout, for the person: how it stands, and what they do about it. */
import { GitExpectation, gitLines } from '#core/engine/git.ts'
import type { Answered } from '#core/engine/line.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { answers, type Query } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, text } from '#engine/http/route.ts'
import { plainText } from '#engine/run/output.ts'
import type { Said } from './askGit.ts'
import { createGitState, type GitState, isAsExpected } from './gitState.ts'
import type { Inside } from './paths.ts'
import { count, createScope, type ScopeNeeds } from './scope.ts'

interface Asked {
  query: Query<'thread_id'>
  body: Record<string, unknown>
}

/**
 * Each route built with `change` answers in the shape declared for staging: what git said, and the
 * state afterwards.
 */
type Done = Answered<(typeof gitLines)['POST /v1/git/stage']>
type File = GitState['files'][number]

export function gitRoutes(needs: ScopeNeeds): Route[] {
  const { git, trust } = needs.workspaces
  const { acts } = git
  const within = createScope(needs)
  const stateOf = createGitState(git)
  // The last promise queued for each checkout, by its root. Only `change` goes through it; the two
  // GET routes read without waiting.
  const turns = new Map<string, Promise<unknown>>()

  /** One after the other for each checkout, from looking at it to having changed it. */
  function inTurn<T>(folder: string, work: () => Promise<T>): Promise<T> {
    // `work` is passed twice so that it also runs after a turn that failed. Otherwise one
    // rejection would be handed on to everybody waiting behind it.
    const turn = (turns.get(folder) ?? Promise.resolve()).then(work, work)
    turns.set(folder, turn)
    // Only the last in the queue clears the entry. If an earlier turn deleted it while a later one
    // waited, a newcomer would find no queue and run beside that one.
    const leave = () => turns.get(folder) === turn && turns.delete(folder)
    turn.then(leave, leave)
    return turn
  }

  // Callers tell the two results apart by `'status' in`: an answer has that key, a state has none
  // at its top level.
  async function look({ root }: Inside): Promise<GitState | Answer<never>> {
    const found = await stateOf(root)
    if (found.kind === 'none') return problem(409, 'no_repository', 'This folder belongs to no repository.')
    return found.kind === 'known' ? found.state : failed(found.reason)
  }

  type Work = (state: GitState, folder: string, body: Asked['body']) => Promise<Said | Answer<never>>

  /** Does something in the state that the person has seen, or nothing. Where files are meant, something must have come of it. */
  const change = (work: Work, isMeant: (file: File) => boolean = () => false) =>
    within((inside, { body }: Asked) =>
      inTurn(inside.root, async (): Promise<Answer<Done>> => {
        // A missing `expect` is read as an empty object, and `isAsExpected` compares only the
        // fields that are given.
        const expected = GitExpectation.safeParse(body.expect ?? {})
        if (!expected.success) return problem(400, 'invalid_body', 'That is no state that could be expected.')
        const before = await look(inside)
        if ('status' in before) return before
        // Compared inside the turn, so no other change through these routes can slip in between
        // this look and the work.
        if (!isAsExpected(before, expected.data)) return stateChanged()
        const said = await work(before, inside.root, body)
        if ('status' in said) return said
        if (!said.ok) return failed(said.problem || said.output.toString())
        const current = await look(inside)
        if ('status' in current) return current
        // Git can succeed and still leave the revision as it was. That counts as a failure only if
        // `isMeant` picks a file from the earlier state. Commit, branch and push keep the default,
        // which picks none, so a push that leaves the revision alone is fine.
        if (current.revision === before.revision && before.files.some(isMeant)) {
          const why = 'What has changed in a repository inside this one is staged and discarded there.'
          return problem(409, 'nothing_changed', why)
        }
        // The new state goes along, so the caller has the marks for its next `expect` without
        // asking again.
        return ok({ ok: true, output: shown(`${said.output}\n${said.problem}`), current })
      }),
    )

  /** Does something with the files that are meant, of those that have changed. Who means all has solved no conflict. */
  const changeFiles = (
    isMeant: (file: File) => boolean,
    work: (folder: string, files: File[]) => Promise<Said | Answer<never>>,
  ) => {
    // A conflicted file is reached only by its own name: `all` goes through `isOpen`, named paths
    // through `isMeant` alone.
    const isOpen = (file: File) => file.status !== 'conflicted' && isMeant(file)
    return change(async (state, folder, { all, paths }) => {
      if (all === true) return work(folder, state.files.filter(isOpen))
      const names = Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : []
      if (!names.length) return problem(400, 'invalid_body', 'Which files?')
      const files = names.map((name) => state.files.find(({ path }) => path === name))
      const missing = names.filter((_, at) => !files[at])
      // One unknown name stops the whole request before git is called, and the answer lists those
      // names. Known files that are not meant are dropped silently, so `work` can get an empty
      // list.
      return missing.length ? stateChanged(missing) : work(folder, (files as File[]).filter(isMeant))
    }, isOpen)
  }

  return answers(gitLines, {
    'GET /v1/git': within(async ({ root }, { query }) => {
      const found = await stateOf(root)
      if (found.kind === 'known') {
        // The caller sends back the mark it last got. If it still fits, the empty `files` means
        // "as before", not that nothing has changed in the checkout.
        const isKnown = found.state.mark === query.get('unless')
        return ok(isKnown ? { git_repo: true, workspace: root, unchanged: true, files: [] } : found.state)
      }
      // A repository that could not be read is still reported as one, unlike a folder without any.
      // Neither is an error here, whereas `look` refuses both.
      const isThere = found.kind === 'unavailable'
      return ok({ git_repo: isThere, workspace: root, files: [], ...(isThere && { status_unavailable: true }) })
    }),

    'GET /v1/git/graph': within(async ({ root }, { query }) => {
      const limit = Math.max(1, Math.min(count(query, 'limit') ?? 30, 500))
      // One commit more than wanted shows whether others follow: for 30 it asks for 31, and if 31
      // come, the last is cut off and `truncated` is true.
      const graph = await git.graph(root, limit + 1)
      if (graph.kind === 'unavailable') return failed(graph.reason)
      const commits = graph.kind === 'known' ? graph.commits : []
      return ok({ commits: commits.slice(0, limit), truncated: commits.length > limit })
    }),

    'POST /v1/git/stage': changeFiles(
      ({ worktree }) => worktree !== ' ',
      async (folder, files) => {
        // A renaming in the worktree needs both names: for a.ts moved to b.ts, staging b.ts alone
        // would leave the removal of a.ts unstaged.
        const paths = files.flatMap((file) => [file.path, ...(file.worktree === 'R' ? [file.old_path!] : [])])
        // Filters are commands from git's configuration that run on staging, so an untrusted
        // folder is asked which files need one before anything is staged.
        const filtered = (await trust.isTrusted(folder)) ? [] : await acts.filtered(folder, paths)
        if (filtered.length) {
          return withFiles(
            409,
            'folder_not_trusted',
            'Git needs a filter for these files: trust the folder first.',
            filtered,
          )
        }
        return acts.stage(folder, paths)
      },
    ),
    'POST /v1/git/unstage': changeFiles(
      ({ staged, status }) => staged || status === 'conflicted',
      (folder, files) =>
        acts.unstage(
          folder,
          files.flatMap((file) => [file.path, ...(file.index === 'R' ? [file.old_path!] : [])]),
        ),
    ),
    'POST /v1/git/discard': changeFiles(
      ({ status, worktree }) => status !== 'untracked' && status !== 'conflicted' && worktree !== ' ',
      (folder, files) =>
        acts.discard(
          folder,
          files.map((file) => (file.worktree === 'R' ? file.old_path! : file.path)),
        ),
    ),

    'POST /v1/git/commit': change(async ({ staged, merging }, folder, body) => {
      const message = text(body.message)?.trim()
      if (!message) return problem(400, 'invalid_body', 'A commit needs a message.')
      // The state lists only files within this folder, so the person would not have seen these in
      // it.
      const elsewhere = await acts.stagedElsewhere(folder)
      if (elsewhere.length) {
        return withFiles(409, 'staged_elsewhere', 'Files outside of this folder are staged too.', elsewhere)
      }
      // Git would say so too, but looks into every module first.
      if (!staged && !merging) return problem(409, 'nothing_staged', 'Nothing is staged.')
      // A merge can get here with nothing staged, since concluding it takes a commit even where no
      // file differs.
      return acts.commit(folder, message)
    }),

    'POST /v1/git/branch': change(async (_, folder, { name, create }) => {
      // Git would take a name with a leading hyphen for an option.
      if (typeof name !== 'string' || !name || name.startsWith('-')) {
        return problem(400, 'invalid_body', 'That is no name for a branch.')
      }
      return acts.switchTo(folder, name, create === true)
    }),

    'POST /v1/git/push': change(async (state, folder, body) => {
      const branch = text(body.branch) ?? state.branch
      const remotes = state.remotes ?? []
      if (!branch) return problem(409, 'no_branch', 'No branch is checked out.')
      if (!state.branches?.includes(branch)) return problem(409, 'no_branch', `There is no branch ${branch}.`)
      // A remote named in the body comes first; without one, or with an empty name, `remoteFor`
      // chooses.
      const remote = text(body.remote) || (await acts.remoteFor(folder, branch, remotes))
      if (!remote) return problem(409, 'no_remote', 'This repository has no remote to push to.')
      // Git also accepts an address in place of a remote's name. This lets through only remotes
      // that the state lists, whoever chose them.
      if (!remotes.includes(remote)) return problem(409, 'no_remote', `There is no remote ${remote}.`)
      return acts.push(folder, { branch, remote, follow: body.set_upstream === true })
    }),
  })
}

/** A remote's address, or what a hook writes, can hold a password. */
const shown = (text: string) => redactSecrets(plainText(text)).trim()

/** With git's own words, or those of a hook. */
const failed = (words: string) => problem(422, 'git_failed', shown(words) || 'Git gives no reason.')

/**
 * The cast lets an error carry `files` beside it and still fit any route's answer type.
 */
const withFiles = (status: number, code: string, message: string, files: string[]): Answer<never> => ({
  status,
  body: { error: { code, message }, files } as never,
})

/**
 * The list stays empty when the expectation failed as a whole, and holds names when `changeFiles`
 * could not find them.
 */
const stateChanged = (files: string[] = []) =>
  withFiles(409, 'git_state_changed', 'The repository has changed since. Look again first.', files)
