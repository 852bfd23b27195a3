import type { Author } from '#core/engine/turns.ts'
import type { Turn, TurnKind } from '#engine/agent/provider.ts'
import { endedSince } from '#engine/jobs/kept.ts'
import type { ItemRecord, ThreadSummary, TurnRecord, Usage } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { sinceCompaction } from './compaction.ts'
import { cut } from './cut.ts'
import { newId } from './ids.ts'
import { itemsBefore, saveItem } from './items.ts'
import { createMemory } from './memory.ts'
import { askPerson } from './question.ts'
import { about, createText } from './text.ts'
import { beginTool } from './tool.ts'
import { loadTurn, saveTurn, turnBeforeBegan } from './turns.ts'
import { followCalls } from './watch.ts'
import type { Work } from './work.ts'

export interface Start {
  threadId: string
  turnId: string
  /** The folder to work in, links resolved. */
  workspace: string | null
  prompt: string
  author?: Author | undefined
  images: { mime: string; dataBase64: string }[]
  /** Null: as the conversation is set when the provider asks. */
  model: string | null
  effort: string | null
  /** Nothing but that is wanted, and this kept in mind. */
  makeRoom?: string
  /** Whose model that is. Where it isn't named either, as the conversation is set. */
  provider?: { kind: string | null; routeId: string | null }
  /** Where it isn't the person who has just said something. */
  kind?: Extract<TurnKind, 'run'>
}

export type InstructionsFor = (thread: ThreadSummary) => string | null

const onlyItsOwn: InstructionsFor = ({ system_prompt }) => system_prompt ?? null

/** What a provider is given to work with: each call is stored, numbered and told before it comes back. */
export function turnFor(work: Work, start: Start, instructionsFor = onlyItsOwn): Turn {
  const { threadId, turnId } = work
  return {
    ...start,
    makeRoom: start.makeRoom ?? null,
    get kind() {
      const { mode, helps } = work.thread()
      return start.kind ?? (helps ? 'worker' : mode === 'plan' ? 'plan' : 'ordinary')
    },
    signal: work.signal,
    stopped: work.stopped,
    get model() {
      return start.model ?? work.thread().model ?? null
    },
    get effort() {
      return start.effort ?? work.thread().reasoning_effort ?? null
    },
    instructions: instructionsFor(work.thread()),
    get provider() {
      if (start.provider) return start.provider
      const { model_provider: kind = null, model_provider_id: routeId = null, executor = null } = work.thread()
      // Nothing holds an agent program to what a run may do.
      return { kind, routeId, program: start.kind === 'run' ? null : executor }
    },
    memory: createMemory(work),
    endedSince: () => work.read((sql) => endedSince(sql, threadId, turnBeforeBegan(sql, threadId, turnId))),
    history: (since) => sinceCompaction(work.read((sql) => itemsBefore(sql, threadId, turnId, since))),
    posture: () => work.thread().permission_posture ?? 'ask',
    bounds() {
      const { helps } = work.thread()
      return helps ? { writable: helps.writable_paths ?? null } : null
    },
    isPlanning: () => work.thread().mode === 'plan',
    namedFiles: () => work.thread().named_files ?? [],
    hasSteers: work.hasSteers,
    takeSteers: work.takeSteers,
    takeAsides: work.takeAsides,
    reply: (kind = 'agent_message') => createText(work, kind),
    tool: (call) => beginTool(work, call),
    follow: () => followCalls(work),
    ask: (questions) => askPerson(work, questions),
    status: (summary, detail) =>
      work.commit((sql, at) => {
        const item: ItemRecord = {
          id: newId('item'),
          turn_id: turnId,
          kind: 'status',
          status: 'completed',
          summary,
          ...(detail === undefined ? {} : { detail: cut(detail, 1_000_000) }),
          started_at: at,
          ended_at: at,
        }
        saveItem(sql, threadId, item)
        return [{ event: 'item.completed', ...about(item), payload: { item } }]
      }),
    usage(usage, by) {
      const add = (sql: Sql) => {
        const turn = loadTurn(sql, threadId, turnId)
        if (turn) saveTurn(sql, { ...turn, ...(by && whoWasAsked(turn, by)), usage: addUsage(turn, usage) })
      }
      // Also what the person has stopped has its price.
      if (work.signal.aborted) return work.write(add)
      return work.commit((sql) => {
        add(sql)
        return [{ event: 'turn.usage', turn_id: turnId, payload: { usage } }]
      })
    },
  }
}

const whoWasAsked = (turn: TurnRecord, by: { provider: string; model: string; contextTokens: number }) => ({
  effective_provider: turn.effective_provider ?? by.provider,
  effective_model: turn.effective_model ?? by.model,
  context_tokens: by.contextTokens,
})

/** A turn may ask its model several times. Only how long the person has waited for the first word doesn't add up. */
export function addUsage({ usage }: TurnRecord, more: Usage): Usage {
  if (!usage) return more
  const sum = { ...usage, first_token_ms: usage.first_token_ms ?? more.first_token_ms }
  for (const name of adding) {
    const amount = more[name]
    if (amount !== undefined) sum[name] = (sum[name] ?? 0) + amount
  }
  if (more.cost) {
    const { usd, usd_priced } = usage.cost ?? { usd: 0, usd_priced: true }
    sum.cost = { usd: usd + more.cost.usd, usd_priced: usd_priced && more.cost.usd_priced }
  }
  return sum
}

const adding = [
  'output_tokens',
  'input_tokens',
  'total_tokens',
  'reasoning_tokens',
  'prompt_cache_hit_tokens',
  'prompt_cache_miss_tokens',
  'prompt_cache_write_tokens',
  'request_ms',
] as const
