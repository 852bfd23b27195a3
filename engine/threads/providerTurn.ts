import type { Turn } from '#engine/agent/provider.ts'
import type { ItemRecord, TurnRecord, Usage } from '#engine/records.ts'
import { sinceCompaction } from './compaction.ts'
import { cut } from './cut.ts'
import { newId } from './ids.ts'
import { itemsBefore, saveItem } from './items.ts'
import { createMemory } from './memory.ts'
import { askPerson } from './question.ts'
import { about, createText } from './text.ts'
import { beginTool } from './tool.ts'
import { loadTurn, saveTurn } from './turns.ts'
import type { Work } from './work.ts'

export interface Start {
  threadId: string
  turnId: string
  /** The folder to work in, links resolved. */
  workspace: string | null
  prompt: string
  images: { mime: string; dataBase64: string }[]
  /** Null: as the conversation is set when the provider asks. */
  model: string | null
  effort: string | null
}

/** What a provider is given to work with: each call is stored, numbered and told before it comes back. */
export function turnFor(work: Work, start: Start): Turn {
  const { threadId, turnId } = work
  return {
    ...start,
    signal: work.signal,
    get model() {
      return start.model ?? work.thread().model ?? null
    },
    get effort() {
      return start.effort ?? work.thread().reasoning_effort ?? null
    },
    get provider() {
      const { model_provider: kind = null, model_provider_id: routeId = null } = work.thread()
      return { kind, routeId }
    },
    memory: createMemory(work),
    history: () => sinceCompaction(work.read((sql) => itemsBefore(sql, threadId, turnId))),
    posture: () => work.thread().permission_posture ?? 'ask',
    hasSteers: work.hasSteers,
    takeSteers: work.takeSteers,
    reply: (kind = 'agent_message') => createText(work, kind),
    tool: (call) => beginTool(work, call),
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
    usage: (usage) =>
      work.commit((sql) => {
        const turn = loadTurn(sql, threadId, turnId)
        if (turn) saveTurn(sql, { ...turn, usage: addUsage(turn, usage) })
        return [{ event: 'turn.usage', turn_id: turnId, payload: { usage } }]
      }),
  }
}

/** A turn may ask its model several times. */
function addUsage({ usage = { output_tokens: 0 } }: TurnRecord, more: Usage): Usage {
  const sum = { ...usage }
  for (const name of ['output_tokens', 'input_tokens', 'total_tokens'] as const) {
    const tokens = more[name]
    if (tokens !== undefined) sum[name] = (sum[name] ?? 0) + tokens
  }
  return sum
}
