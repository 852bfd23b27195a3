/** Which cells came while the person was looking: their own message lifts in, an error shakes. What was there stays still. */
import { useState } from 'react'
import type { TranscriptModel } from '#renderer/transcript/cells/model.ts'
import { rememberOnce } from '#renderer/transcript/messages/once.ts'

/** A message brings at most a day's line and the first of its answer along; with more, something was read anew. */
const mostWithMessage = 3

export function useArrivals({ cells, order }: TranscriptModel, hydrated: boolean): ReadonlySet<string> {
  const [memory] = useState(() => ({ order, hydrated, seen: new Set(order), arrived: new Set<string>() }))
  if (memory.order !== order) {
    const fresh = cells.filter(({ id }) => !memory.seen.has(id))
    const messages = fresh.filter(({ kind }) => kind === 'person')
    const grown = order.length - memory.order.length
    const isSent = messages.length === 1 && grown >= 1 && grown <= mostWithMessage
    for (const cell of fresh) {
      memory.seen.add(cell.id)
      const arrives = cell.kind === 'person' ? isSent : cell.kind === 'notice' && cell.row.tone === 'error'
      if (arrives && memory.hydrated) rememberOnce(memory.arrived, cell.id)
    }
    memory.order = order
  }
  memory.hydrated = hydrated
  return memory.arrived
}
