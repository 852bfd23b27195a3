import type { Clock } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import type { Thinker } from '#engine/models/thinker.ts'
import type { ThreadSummary, TurnRecord } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { addEvents } from './events.ts'
import { addUsage } from './providerTurn.ts'
import { loadThread, saveThread } from './threads.ts'
import { loadTurn, saveTurn } from './turns.ts'

interface TitleNeeds {
  store: Pick<Store, 'read' | 'write'>
  clock: Clock
  provider: Pick<Thinker, 'nameFor'>
}

type Ended = Pick<Turn, 'threadId' | 'turnId'>

/** What didn't work at the first reply is tried at the next ones, and then no more. */
const mostTries = 3
const patienceMs = 60_000

/**
 * After its first reply a conversation gets a name of a few words. One that somebody has given it stays, and a copy gets one
 * of its own. Nobody waits for it: without one, the conversation goes on being called by its first message.
 */
export function createTitles({ store, clock, provider }: TitleNeeds) {
  const over = new AbortController()

  async function find({ threadId, turnId }: Ended, turnFor: () => Turn) {
    const thread = store.read((sql) => (isNew(sql, threadId) ? loadThread(sql, threadId) : null))
    if (!provider.nameFor || !thread || !isNameless(thread)) return
    const late = new AbortController()
    const inTime = clock.after(patienceMs, () => late.abort())
    const signal = AbortSignal.any([over.signal, late.signal])
    const found = await provider.nameFor(turnFor(), { besides: thread.title ?? null, signal }).finally(inTime)
    if (!found || over.signal.aborted) return
    const { title, usage } = found
    await store.write((sql) => {
      const [now, ended] = [loadThread(sql, threadId), loadTurn(sql, threadId, turnId)]
      if (ended) saveTurn(sql, { ...ended, usage: addUsage(ended, usage) })
      if (!now || !isNameless(now)) return
      saveThread(sql, { ...now, title, title_found: 'here' })
      const at = new Date(clock.now()).toISOString()
      addEvents(sql, threadId, [{ event: 'conversation_title', payload: { title } }], at)
    })
  }

  return {
    /** The turn has ended with a reply. */
    replied: (ended: Ended, turnFor: () => Turn) => void find(ended, turnFor).catch(() => {}),
    stop: () => over.abort(),
  }
}

const isNameless = ({ title, title_found }: ThreadSummary) => !title || title_found === 'before'

/** Nobody wants another name for what has gone on for long. */
const isNew = (sql: Sql, thread: string) =>
  sql
    .all<{ json: string }>('select json from turns where thread = ? order by n desc limit ?', thread, mostTries + 1)
    .filter(({ json }) => !readKept<TurnRecord>(json)?.copy_of).length <= mostTries
