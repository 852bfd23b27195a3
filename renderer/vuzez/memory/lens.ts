/** What the Engine remembers, as pages read and change it. Nothing here throws. */
import type { MemoryCommand, MemoryRecord } from '#core/engine/memory.ts'
import { type ConfigWriteResult, setConfigValue } from '#renderer/foundation/engine/config.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'

export interface MemoryFact {
  id: string
  revision: number
  /** Only a 'candidate' waits for the person. */
  status: string
  /** About the person, or learned in this folder. */
  section: 'you' | 'learned'
  text: string
  /** Who has said it. */
  source: 'you' | 'vuzez'
  /** In milliseconds. */
  at: number
  /** The fact whose place it wants to take. */
  replaces: string | null
}

export type MemoryLens =
  | { state: 'ready'; facts: readonly MemoryFact[] }
  /** With what was known before, if anything was. */
  | { state: 'off' | 'unavailable'; facts?: readonly MemoryFact[] | undefined }

export const isCandidate = ({ status }: Pick<MemoryFact, 'status'>) => status === 'candidate'

export const SHOWN_MEMORY_STATUSES: readonly string[] = ['candidate', 'active', 'stale']

export function toMemoryFact({ id, revision, status, draft, ...times }: MemoryRecord): MemoryFact | null {
  const text = draft.body.trim() || draft.title.trim()
  if (!text || !SHOWN_MEMORY_STATUSES.includes(status)) return null
  return {
    ...{ id, revision, status, text },
    section: draft.scope.workspace === null ? 'you' : 'learned',
    source: draft.evidence.some(({ kind }) => kind === 'user') ? 'you' : 'vuzez',
    at: (times.updated_at || times.created_at) * 1000,
    replaces: draft.parent_ids[0] ?? null,
  }
}

const pageSize = 100
const mostPages = 10

const readPage = (host: EngineHost, after: string | null) =>
  ask(host, 'GET /v1/memory/lens', { query: { limit: pageSize, after } })

export async function readMemoryLens(host: EngineHost): Promise<MemoryLens> {
  const facts: MemoryFact[] = []
  let after: string | null = null
  for (let page = 0; page < mostPages; page++) {
    const { answer, body } = await readPage(host, after)
    if (answer?.status === 503) return { state: 'off' }
    if (!body) return { state: 'unavailable' }
    facts.push(...body.entries.flatMap(({ memory }) => toMemoryFact(memory) ?? []))
    after = body.next_after ?? null
    if (!after) break
  }
  return { state: 'ready', facts }
}

/** Of these what is still remembered, also about other folders; null when nobody can say. */
export async function readMemoryFacts(host: EngineHost, ids: readonly string[]): Promise<MemoryFact[] | null> {
  if (ids.length === 0) return []
  const { body } = await ask(host, 'GET /v1/memory/lens', { query: { ids: ids.join() } })
  return body?.entries.flatMap(({ memory }) => toMemoryFact(memory) ?? []) ?? null
}

const eventsAtOnce = 200
const mostReadings = 20

/** Whether anything has changed since `after`; null when nobody can say. */
export async function readMemoryChanges(host: EngineHost, after: number) {
  let next = after
  let changed = false
  for (let reading = 0; reading < mostReadings; reading++) {
    const { body } = await ask(host, 'GET /v1/memory/events', { query: { after: next, limit: eventsAtOnce } })
    if (!body) return null
    changed ||= body.events.length > 0
    next = Math.max(next, body.next_after)
    if (!body.has_more) break
  }
  return { next, changed }
}

/** 'changed': the fact is another one by now, and nothing was done. */
export type MemoryOutcome = 'ok' | 'changed' | 'refused'

export async function runMemoryLensAction(host: EngineHost, command: MemoryCommand): Promise<MemoryOutcome> {
  const { kind, answer } = await ask(host, 'POST /v1/memory/lens/actions', { body: { command } })
  if (kind === 'done') return 'ok'
  return answer?.status === 409 ? 'changed' : 'refused'
}

const longestLine = 80

/** What stands for a longer text in one line. */
export function memoryFactLine(text: string): string {
  const line = text.trim().split('\n', 1)[0]!
  return line.length > longestLine ? `${line.slice(0, longestLine - 1)}…` : line
}

const turn = (host: EngineHost, value: 'true' | 'false'): Promise<ConfigWriteResult> =>
  setConfigValue(host, 'memory_enabled', value)

export const enableMemory = (host: EngineHost) => turn(host, 'true')
export const disableMemory = (host: EngineHost) => turn(host, 'false')
