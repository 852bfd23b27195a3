/** A thread of this computer: its Engine tells each event with a number, and the number before it. */
import { bodyOf, look, requestTo } from '#renderer/foundation/failure/ask.ts'
import { EngineEvent, EngineStreamEnd, readPayload } from '#renderer/foundation/wire/events.ts'
import { read } from '#core/records/open.ts'
import { type ConnectionNeeds, type IsCurrent, type Line, refusalOf, type Source } from './connection.ts'

export function followEngineThread(id: string, { host, store }: ConnectionNeeds, line: Line): Source {
  let cursor: number | null = null
  const params = { id }
  const readBlocks = () => look(host, 'GET /v1/threads/{id}/vive-dizevi/blocks', { params })

  async function hydrate(isCurrent: IsCurrent) {
    const [whole, all, reviewed] = await Promise.all([
      host.request(requestTo('GET /v1/threads/{id}', { params })),
      look(host, 'GET /v1/agent-runs', { query: { thread_id: id } }),
      readBlocks(),
    ])
    if (!isCurrent()) return 'done'
    const refusal = refusalOf(whole)
    if (refusal) return refusal
    const snapshot = bodyOf('GET /v1/threads/{id}', whole)
    if (!snapshot) return 'retry'
    const runs = all?.runs.filter((run) => run.owner_session_id === id) ?? []
    cursor = snapshot.latest_seq
    store.dispatch({ type: 'hydrate', snapshot, runs, ...(reviewed && { autoReviewBlocks: reviewed.blocks }) })
    return 'done'
  }

  /** Whose question about the reviewer's blocks is still open. One is read at a time; the last one asks for them all. */
  let wanted: IsCurrent | null = null
  let isReading = false

  async function refreshBlocks(isCurrent: IsCurrent) {
    wanted = isCurrent
    if (isReading) return
    isReading = true
    while (wanted?.()) {
      const isStillCurrent: IsCurrent = wanted
      wanted = null
      const reviewed = await readBlocks()
      if (reviewed && isStillCurrent()) store.dispatch({ type: 'auto_review.blocks', blocks: reviewed.blocks })
    }
    isReading = false
  }

  return {
    stream: 'engine-thread',
    id,
    cursor: () => cursor,
    begin() {
      cursor = null
    },
    hydrate,
    hear(data, isCurrent) {
      const event = read(EngineEvent, data)
      if (!event || (cursor !== null && event.seq <= cursor)) return
      const { seq, previous_seq: previous = null } = event
      if (!line.accepts(seq, previous === null || cursor === null || previous === cursor)) return
      cursor = seq
      noteReceipt(event)
      store.dispatch({ type: 'engine', event })
      if (changesBlocks(event)) void refreshBlocks(isCurrent)
    },
    readEnd(data) {
      const end = read(EngineStreamEnd, data)
      // Something was told that never got here.
      if (end?.last_seq && end.last_seq !== cursor) line.mustHydrate()
      return end
    },
  }
}

const reviews = new Set([
  'auto_review.paused',
  'auto_review.retry_approved',
  'tool.gate_decision',
  'tool_gate_decision',
  'thread.updated',
])
const steps = new Set(['tool_call', 'command_execution', 'file_change'])

const changesBlocks = (event: EngineEvent) =>
  reviews.has(event.event) ||
  (event.event === 'item.failed' && steps.has(readPayload('item.failed', event)?.item.kind ?? ''))

/** Whoever looks into the page from outside can put a list there, and sees when which event came. */
function noteReceipt({ seq, event }: EngineEvent) {
  const { __ridavuzSseReceipts: receipts } = globalThis as { __ridavuzSseReceipts?: unknown }
  if (!Array.isArray(receipts)) return
  receipts.push({ seq, event, at: performance.now() })
  receipts.splice(0, receipts.length - 64)
}
