/** Who does the work in a conversation: the Engine itself, or an agent from outside. */
import { z } from '#core/schema.ts'
import { orNull, read, record, someWords, words } from '#core/records/open.ts'
import { agentNameOf } from './runnableAgents.ts'

/**
 * `acp` stands here for every agent from outside, also those whose record says `cli` or
 * `external`.
 */
export type ExecutorInfo =
  | { kind: 'native'; key: 'native' }
  | { kind: 'acp'; key: `acp:${string}`; id: string; name: string; model?: string; thoughtLevel?: string }
  | { kind: 'unknown'; key: 'unknown' }

/**
 * Blank text becomes null, so a model of `' '` counts as none.
 */
const trimmed = orNull(words).transform((text) => text?.trim() || null)

const Executor = record(() => ({
  kind: z.enum(['acp', 'cli', 'external']),
  agent_id: someWords,
  agent_name: trimmed,
  agent_version: orNull(words),
  transport: orNull(z.enum(['acp', 'cli'])),
  model: trimmed,
  thought_level: trimmed,
}))

export interface OutsideAgent {
  id: string
  name: string
  version: string | null
  transport?: 'acp' | 'cli'
  model?: string
  thoughtLevel?: string
}

/** Null for what names no agent from outside. */
export function parseExecutor(executor: unknown): OutsideAgent | null {
  const agent = read(Executor, executor)
  if (!agent) return null
  const { kind, agent_id: id, agent_name, agent_version: version, model, thought_level: thoughtLevel } = agent
  // Without a transport of its own, only the kind `cli` implies one; `acp` and `external` leave
  // the field out.
  const transport = agent.transport ?? (kind === 'cli' ? kind : null)
  // The name this page knows for the id goes before the one in the record, and the bare id comes
  // last. Optional fields are left out when empty, while `version` is there as null.
  return {
    id,
    name: agentNameOf(id) ?? agent_name ?? id,
    version: version ?? null,
    ...(transport && { transport }),
    ...(model && { model }),
    ...(thoughtLevel && { thoughtLevel }),
  }
}

/**
 * Looks at the kind alone: a record that passes here can still give null in `parseExecutor`, for
 * instance when its other fields don't fit.
 */
export const isOutsideAgent = (executor: { kind: string } | null | undefined): boolean =>
  ['acp', 'cli', 'external'].includes(executor?.kind ?? '')

export function threadExecutor(summary: { executor: unknown } | null | undefined): ExecutorInfo {
  // A summary without an executor means the Engine itself; no summary at all means nobody knows
  // yet, and falls through to `unknown`.
  if (summary && !summary.executor) return { kind: 'native', key: 'native' }
  const agent = parseExecutor(summary?.executor)
  if (!agent) return { kind: 'unknown', key: 'unknown' }
  const { id, name, model, thoughtLevel } = agent
  // The key rests on the id alone, so another name or model leaves it unchanged.
  return { kind: 'acp', key: `acp:${id}`, id, name, ...(model && { model }), ...(thoughtLevel && { thoughtLevel }) }
}
