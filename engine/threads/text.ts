import type { TextItem } from '#engine/agent/provider.ts'
import type { ItemRecord } from '#engine/records.ts'
import { cut, isHalf } from './cut.ts'
import { lastSeq } from './events.ts'
import { newId } from './ids.ts'
import { saveItem } from './items.ts'
import type { Work } from './work.ts'

/** One event, and one item with all of its text, has to stay below what readers take at once. */
const longestText = 1_000_000
const longestDelta = 100_000
/** After so many pieces the text so far moves from the events into the item: whoever loads it joins few of them. */
const piecesInEvents = 500

/**
 * A reply that is being written. Each piece is an event; the item itself is written when it begins, now and then, and
 * when it ends. Pieces that come while one is being stored go out together.
 */
export function createText(work: Work, kind: 'agent_message' | 'agent_reasoning'): TextItem {
  let item: ItemRecord | null = null
  let text = ''
  let stored = 0
  let pieces = 0
  let writing: Promise<void> | null = null

  /** Half a character waits for its other half. */
  const ready = () => text.length - (isHalf(text, text.length) ? 1 : 0)

  async function writeOne() {
    const delta = cut(text.slice(stored, ready()), longestDelta)
    const known = item
    const begun = known ?? begin()
    const past = known ? [] : work.pastActivities.splice(0)
    try {
      await work.commit((sql, at) => {
        const events = [...past]
        if (!known) {
          begun.started_at = at
          events.push({ event: 'item.started', ...about(begun), payload: { item: begun } })
        }
        if (pieces % piecesInEvents === 0) {
          const next = lastSeq(sql, work.threadId) + events.length + 1
          saveItem(sql, work.threadId, { ...begun, detail: text.slice(0, stored) }, next)
        }
        events.push({ event: 'item.delta', ...about(begun), payload: { delta, kind } })
        return events
      })
      item = begun
      stored += delta.length
      pieces++
    } finally {
      writing = null
    }
  }

  const begin = (): ItemRecord => ({
    id: newId('item'),
    turn_id: work.turnId,
    kind,
    status: 'in_progress',
    summary: '',
  })

  return {
    async write(more) {
      text = cut(text + more, longestText)
      while (stored < ready()) {
        writing ??= writeOne()
        await writing
      }
    },
    async end() {
      await writing
      const begun = item
      if (!begun) return
      await work.commit((sql, at) => {
        const ended: ItemRecord = { ...begun, status: 'completed', detail: text, ended_at: at }
        saveItem(sql, work.threadId, ended)
        return [{ event: 'item.completed', ...about(ended), payload: { item: ended } }]
      })
    },
  }
}

export const about = (item: ItemRecord) => ({ turn_id: item.turn_id, item_id: item.id })
