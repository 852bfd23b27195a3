/** For tests: a repository with branches, worktrees and conversations, and an Engine and a host that work on it. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { GitStatus } from '#core/engine/git.ts'
import { jobRequestFingerprint, type JobRequest } from '#core/engine/jobFingerprint.ts'
import type { JobOperation } from '#core/engine/jobs.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, type World } from '#renderer/foundation/state/testing/world.ts'

const home = '/work'
/**
 * `treePath('fix')` gives `/work/.ridavuz/worktrees/fix`.
 */
export const treePath = (name: string) => `${home}/.ridavuz/worktrees/${name}`

/**
 * An ordinary managed worktree. `more` is spread last, so what it says wins over the defaults.
 */
const tree = (path: string, branch: string | null, more: Partial<WorktreeEntry> = {}): WorktreeEntry => ({
  ...{ path, branch, head: '9b12ac4f00', main: false, managed: true, locked: false, prunable: false },
  ...more,
})

const agents = [
  { id: 'petrel', name: 'Petrel' },
  { id: 'heron', name: 'Heron' },
].map((agent) => ({ ...agent, state: 'installed', runnable: true, version: '2.1' }))

/**
 * The value is the name in lower case: `Petrel 2` gets `petrel 2`, which is why `current` is
 * written that way below.
 */
const choices = (...names: string[]) => names.map((name) => ({ value: name.toLowerCase(), name }))
const controls = [
  { id: 'model', kind: 'model', current: 'petrel 2', choices: choices('Petrel 2', 'Petrel 1') },
  { id: 'config:thought_level', kind: 'config', current: 'high', choices: choices('Low', 'High') },
]

/** Whatever pages send here: each route has some of it. */
interface Sent extends Pick<JobRequest, 'command' | 'env' | 'purpose'> {
  name: string
  trusted: boolean
  branch: string
  base?: string
  path: string
  workspace?: string
  operation_key: string
  timeout_ms: number
  expected_workspace: string
}

interface Repository {
  /** `.ridavuz/worktrees.toml` */
  setup?: string
  /**
   * How things stand at the beginning; a request to the trust route changes it later.
   */
  trusted?: boolean
  /** Answers how a job ends, by its command. */
  exitCode?(command: string): number
  /**
   * Asked before the routes below. Undefined passes the request on to them, so a test can replace
   * a single route and keep the others.
   */
  answer?: World['answer']
}

export function createRepository({ setup, trusted = true, exitCode = () => 0, answer }: Repository = {}) {
  const world = createWorld()
  // Changed in place by the routes and the host, and handed out as it is, so a test sees each
  // worktree that was added or removed. `ran` and `operations` work alike.
  const worktrees = [tree(home, 'main', { main: true, managed: false })]
  const operations: JobOperation[] = []
  const ran: string[] = []
  // One flag for all folders: trusting any worktree changes the answer for every conversation.
  let isTrusted = trusted
  const status: GitStatus = {
    ...{ git_repo: true, status_unavailable: false, detached: false, branch: 'main', head: '9b12ac4', head_oid: 'h' },
    ...{ staged: 0, unstaged: 0, untracked: 0, files: [], branch_preconditions: true, named_push: true },
    ...{ branches: ['main', 'audit-index', 'sync-names', 'typed-events'], remotes: ['origin'], ahead: 0, behind: 0 },
  }

  async function runJob(path: string, sent: Sent) {
    // `/v1/threads/new-1/jobs` splits into an empty piece, `v1`, `threads`, `new-1` and `jobs`, so
    // the id is at index 3.
    const threadId = path.split('/')[3]!
    const { command, env, operation_key: key, purpose, timeout_ms: timeoutMs, expected_workspace: workspace } = sent
    const code = exitCode(command)
    ran.push(command)
    // A job is over as soon as it is asked for. The operation is `completed` whatever happens, and
    // the exit code decides the rest: 1 gives `Failed` with a text on stderr, 0 gives `Completed`.
    const operation = {
      ...{ id: key, store_id: 's', thread_id: threadId, workspace, cwd: workspace, purpose },
      ...{ created_at_ms: 1, updated_at_ms: 1, status: 'completed', job_id: `job-${ran.length}` },
      ...{ job_status: code ? 'Failed' : 'Completed', exit_code: code },
    } as unknown as JobOperation
    operations.push(operation)
    const request: JobRequest = { threadId, workspace, command, env, timeoutMs, purpose }
    const job = {
      ...{ job_id: operation.job_id, thread_id: threadId, command, status: operation.job_status, exit_code: code },
      ...{ stale: false, stdout_tail: `$ ${command}`, stderr_tail: code ? 'It went wrong' : '' },
    }
    // The fingerprint is computed from the fields that were sent, under the key that came with
    // them, so that it fits this very request.
    return ok({ operation, job, request_fingerprint: await jobRequestFingerprint(key, request) })
  }

  function answerEngine(line: string, { path, body }: RequestEnvelope) {
    const sent = body as Sent
    // Whatever follows a question mark is cut off, or routes with a query wouldn't meet their
    // case.
    const [route] = line.split('?')
    switch (route) {
      case 'GET /v1/runtime/info': {
        const able = ['worktrees', 'thread_scoped_git_writes', 'thread_scoped_reads', 'job_operations']
        const capabilities = Object.fromEntries(able.map((name) => [name, true]))
        const more = {
          service: '',
          runtime_api_version: '',
          ridavuz_version: '',
          auth_required: true,
          bind_host: '',
          port: 1,
        }
        const needed = { threads: true, turns: true, event_replay: true, turn_operation_idempotency: true }
        return ok({ ...more, capabilities: { ...capabilities, ...needed }, job_operation_store_id: 's' })
      }
      case 'GET /v1/agents/external':
        return ok({ agents })
      case 'GET /v1/agents/external/petrel/options':
        return ok({ controls })
      case 'GET /v1/git':
        return ok(status)
      case 'POST /v1/git/branch':
        // Kept in the shared status, so that later readings of git and of the workspace name the
        // new branch.
        status.branch = sent.name
        return ok({ ok: true, current: status })
      case 'GET /v1/workspace/status':
        return ok({ workspace: home, workspace_trusted: isTrusted, branch: status.branch, git_repo: true })
      case 'POST /v1/workspace/trust':
        isTrusted = sent.trusted
        return ok({ workspace_trusted: isTrusted })
      case 'GET /v1/workspace/files/read':
        // The setup file exists only if the test gave its text. Any other file is answered with
        // 404.
        return setup && path.includes('worktrees.toml') ? ok({ content: setup, encoding: 'utf-8' }) : refusal(404)
      case 'GET /v1/worktrees':
        return ok({ repository: home, worktrees })
      case 'POST /v1/worktrees': {
        // Slashes become dashes, which keeps the folder one level deep: the branch `team/fix`
        // lands in `team-fix`.
        const made = tree(treePath(String(sent.branch).replaceAll('/', '-')), sent.branch)
        worktrees.push(made)
        return ok({ path: made.path, branch: sent.branch, base: sent.base ?? 'main', head: 'h', repository: home })
      }
      case 'POST /v1/worktrees/remove':
        worktrees.splice(
          worktrees.findIndex((one) => one.path === sent.path),
          1,
        )
        return ok({ ok: true, path: sent.path, branch: null })
      case 'GET /v1/job-operations':
        return ok({ operations })
      case 'POST /v1/threads': {
        // The present request is counted already, so the first conversation is `new-1`. Comparing
        // the whole path keeps requests such as `/v1/threads/new-1/jobs` out of the count.
        const id = `new-${world.fake.asked('POST /v1/threads').filter((one) => one.path === path).length}`
        world.thread(id, { title: id, workspace: sent.workspace ?? home })
        return ok({ thread: { id } })
      }
    }
    // These paths carry an id, so they can't be cases of the switch and are told by how they begin
    // and end.
    if (route?.startsWith('POST') && route.endsWith('/jobs')) return runJob(path, sent)
    if (route?.startsWith('DELETE')) world.remove(path.split('/')[3]!)
    // Undefined leaves a route that isn't known here without an answer from this function.
    return route?.startsWith('DELETE') ? ok() : undefined
  }
  world.answer = (line, request) => answer?.(line, request) ?? answerEngine(line, request)

  const host = {
    worktrees: {
      // The list of worktrees is copied: the array itself changes in place, and a list already
      // given to a page must not change with it.
      inspect: async () => ({
        ...{ repository: home, worktrees: [...worktrees], local: status.branches },
        remote: ['main', 'probe-endpoint'].map((name) => ({ remote: 'origin', name })),
      }),
      // Says the same of whatever path is asked for, with 2 staged and 1 unstaged making the 3
      // dirty files.
      preview: async (path: string) => ({
        ...{ kind: 'ready', path, branch: 'settings-kit', head: 'h', detached: false, managed: true },
        ...{ counts: { staged: 2, unstaged: 1, untracked: 0 }, dirtyFiles: 3, ahead: 2, behind: 1, baseBranch: 'main' },
      }),
      // Fails each time, so that a test can see the refusal's message on the page.
      fetch: async () => ({ ok: false, message: 'No way to origin' }),
      prune: async () => {
        // `filter` makes a list of its own first, so taking entries out of `worktrees` meanwhile
        // skips none.
        for (const gone of worktrees.filter(({ prunable }) => prunable)) worktrees.splice(worktrees.indexOf(gone), 1)
        return { ok: true, pruned: 1 }
      },
      // Whatever source is asked for, the same worktree is made, and it counts as the person's
      // own. If it still isn't trusted, that comes from what the caller knows, such as
      // `isProposal`.
      attach: async () => {
        worktrees.push(tree(treePath('probe-endpoint'), 'probe-endpoint'))
        return { kind: 'attached', path: treePath('probe-endpoint'), branch: 'probe-endpoint', own: true }
      },
      pullRequest: async () => ({
        ...{ kind: 'found', number: 411, title: 'Probe endpoint for interrupted uploads', url: '', state: 'OPEN' },
        ...{ branch: 'probe-endpoint', crossRepository: false, worktree: null, local: false, remote: 'origin' },
      }),
    },
  } as unknown as Partial<HostApi>

  return {
    ...{ world, host, worktrees, status, ran, operations },
    /** What was asked of the Engine, with what came along. */
    sent: (line: string) => world.fake.asked(line).map(({ body }) => body),
    // One name serves as folder and branch. `void` drops the new length that `push` returns.
    addTree: (name: string, more: Partial<WorktreeEntry> = {}) => void worktrees.push(tree(treePath(name), name, more)),
  }
}
