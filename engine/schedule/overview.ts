/** What a run can look up without commands: the folder's history, what has changed there, and the other conversations. */
import { basename } from 'node:path'
import { gitUnquoted } from '#core/git/names.ts'
import { z } from '#core/schema.ts'
import type { Turn } from '#engine/agent/provider.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { openAsks } from '#engine/threads/asks.ts'
import { cut } from '#engine/threads/cut.ts'
import { loadItem } from '#engine/threads/items.ts'
import { listThreads } from '#engine/threads/threads.ts'
import { cutLines, deed, done, rowLimit } from '#engine/tools/deeds/deed.ts'
import { defineTool, tell } from '#engine/tools/model/define.ts'
import type { Tool, ToolCall } from '#engine/tools/tool.ts'
import type { Fence } from '#engine/tools/fence/fence.ts'
import type { Git, GitAnswer } from '#engine/workspace/git.ts'
import type { GitDiff } from '#engine/workspace/gitDiff.ts'

export interface OverviewNeeds {
  git: Pick<Git, 'graph' | 'status' | 'diff'>
  /** What the agent may not read there. */
  fenceFor(folder: string): Promise<Pick<Fence, 'isSecret'>>
  store: Pick<Store, 'read'>
  now(): number
  /** When the routine that runs in this turn last ran to its end. */
  lastRun(turn: Turn): string | undefined
}

const mostCommits = 200
const mostConversations = 40
const mostLetters = 40_000
const day = 86_400_000

const since = z
  .string()
  .optional()
  .describe(
    'A date or time, such as 2026-03-02T08:00. Leave it out for when this automation last ran to its end, or else for a day ago',
  )

export function overviewTools({ git, fenceFor, store, now, lastRun }: OverviewNeeds): Tool[] {
  const timeOf = (given: string | undefined, turn: Turn) => {
    const text = given ?? lastRun(turn)
    const at = text === undefined ? now() - day : Date.parse(/^\d+-\d+-\d+$/.test(text) ? `${text}T00:00` : text)
    if (Number.isNaN(at)) throw new Error(`“${text}” is no time. Write it as 2026-03-02T08:00.`)
    return at
  }

  /** A row with what was found, which is also what the model reads. */
  async function look(
    { turn, id }: ToolCall,
    name: string,
    input: object,
    summary: string,
    find: () => Promise<string>,
  ) {
    const call = { kind: 'tool_call', name, input: { ...input }, summary } as const
    const outcome = await deed({ turn, callId: id }, call, async (row) => {
      const text = await find()
      await row.end({ status: 'completed', ...cutLines(text, rowLimit) })
      return done(text)
    })
    return tell(outcome, (text) => text)
  }

  return [
    defineTool({
      name: 'git_history',
      description:
        'Lists the commits of this branch since a time, the newest first, and the files with changes that are in none yet.',
      input: z.object({ since }),
      looksOnly: true,
      run: (input, call) =>
        look(call, 'git_history', input, 'Look at the history', async () => {
          const from = timeOf(input.since, call.turn)
          const folder = folderOf(call.turn)
          const [{ commits }, { branch, files }] = [
            known(await git.graph(folder, mostCommits)),
            known(await git.status(folder)),
          ]
          const lines = commits
            .filter(({ timestamp }) => Date.parse(timestamp) >= from)
            .map(
              ({ short, timestamp, author, subject }) => `${short} ${localTime(timestamp)} ${author.name}: ${subject}`,
            )
          const changed = files.slice(0, mostCommits).map(({ status, path }) => `${status} ${path}`)
          return [
            `Commits${branch ? ` on ${branch}` : ''} since ${localTime(from)}: ${lines.length || 'none'}`,
            ...lines,
            `Files with changes that are in no commit: ${files.length || 'none'}`,
            ...changed,
          ].join('\n')
        }),
    }),

    defineTool({
      name: 'git_changes',
      description: 'Shows what has changed in the files since a commit, also what is in no commit yet.',
      input: z.object({
        after: z
          .string()
          .trim()
          .min(1)
          .max(200)
          .default('HEAD')
          .describe('The commit. Leave it out for what is in none yet'),
      }),
      looksOnly: true,
      run: (input, call) =>
        look(call, 'git_changes', input, 'Look at the changes', async () => {
          const base = input.after === 'HEAD' ? null : input.after
          const folder = folderOf(call.turn)
          const fence = await fenceFor(folder)
          const changes = known(await git.diff(folder, mostLetters, base))
          const { files, truncated } = changes
          const diff = withoutSecrets(changes, fence)
          const names = files.map(
            ({ path, added, deleted }) =>
              `${path} +${added ?? '?'} -${deleted ?? '?'}${fence.isSecret(path) ? ', off limits for agents' : ''}`,
          )
          const rest = truncated ? '\n[There is more. Read the files for the rest.]' : ''
          return files.length ? `${names.join('\n')}\n\n${diff}${rest}` : 'No file that git follows has changed.'
        }),
    }),

    defineTool({
      name: 'list_sessions',
      description:
        'Lists the person’s other sessions, that is conversations, which wait for them, work, or have ended since a time.',
      input: z.object({ since }),
      looksOnly: true,
      run: (input, call) =>
        look(call, 'list_sessions', input, 'Look at the other sessions', async () => {
          const from = timeOf(input.since, call.turn)
          const lines = store.read((sql) =>
            listThreads(sql, { limit: 200 }, new Date(now()).toISOString())
              .filter(({ id, latest_turn_id }) => id !== call.turn.threadId && latest_turn_id)
              .filter((thread) => isOpen(thread) || Date.parse(thread.updated_at) >= from)
              .sort((a, b) => b.pending_attention_count - a.pending_attention_count)
              .slice(0, mostConversations)
              .map((thread) => describe(sql, thread, call.turn)),
          )
          return lines.join('\n') || 'No other conversation waits, works, or has ended since.'
        }),
    }),
  ]
}

const isOpen = ({ latest_turn_status: status, pending_attention_count: asks }: ThreadSummary) =>
  asks > 0 || status === 'in_progress'

function folderOf({ workspace }: Turn) {
  if (workspace === null) throw new Error('This conversation has no folder.')
  return workspace
}

/** The changes of those files that the agent may read. */
function withoutSecrets({ files, diff }: Pick<GitDiff, 'files' | 'diff'>, { isSecret }: Pick<Fence, 'isSecret'>) {
  const open = new Set(files.flatMap(({ path }) => (isSecret(path) ? [] : path)))
  return diff
    .split(/^(?=diff --git )/m)
    .filter((part) => {
      const [, path = ''] = /^diff --git .* ("?b\/.*)$/m.exec(part) ?? []
      const [, before] = /^rename from (.*)$/m.exec(part) ?? []
      return open.has(gitUnquoted(path).slice(2)) && !(before && isSecret(gitUnquoted(before)))
    })
    .join('')
}

function known<T>(answer: GitAnswer<T>): T {
  if (answer.kind === 'known') return answer
  throw new Error(answer.kind === 'none' ? 'This folder is under no version control.' : answer.reason)
}

export const localTime = (at: string | number) =>
  new Date(at).toLocaleString('en-GB', {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    year: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  })

const endings = { completed: 'has ended', failed: 'has failed', interrupted: 'was stopped', queued: 'waits' }

/** What was said is told of this folder alone. */
function describe(sql: Sql, thread: ThreadSummary, turn: Turn): string {
  const { id, title, preview, workspace, updated_at, latest_turn_status: status = 'completed' } = thread
  const isHere = workspace === turn.workspace
  const [ask] = thread.pending_attention_count ? openAsks(sql, id) : []
  const asked = ask?.kind === 'approval' ? ask.record.summary : ask?.record.request.questions[0]?.question
  const state = ask
    ? `waits for the person${isHere && asked ? `: ${asked}` : ''}`
    : status === 'in_progress'
      ? 'works'
      : endings[status]
  const where = isHere || !workspace ? '' : ` (in ${basename(workspace)})`
  const last = isHere && !ask && status === 'completed' ? lastWords(sql, id) : ''
  return `“${cut(title || preview || 'Untitled', 200)}”${where} ${state}, ${localTime(updated_at)}${last && `. Its last words: ${last}`}`
}

function lastWords(sql: Sql, thread: string) {
  const row = sql.get<{ id: string }>(
    "select id from items where thread = ? and kind = 'agent_message' order by n desc limit 1",
    thread,
  )
  return cut((row && loadItem(sql, row.id)?.detail?.replace(/\s+/g, ' ').trim()) || '', 300)
}
