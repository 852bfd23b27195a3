/** Conversations that stay in the list however old they are. */
import type { Off } from '#core/signal.ts'
import { PREF_PREFIX, readPref } from '#renderer/foundation/kept/prefs.ts'
import { readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'
import { returnedSessions } from '#renderer/foundation/state/conversations/remembered.ts'

export async function keptThreads(): Promise<ReadonlySet<string>> {
  const own = [readPref('vuzez-home-2'), readPref('active')].filter((id) => id !== null)
  return new Set([...own, ...(await openThreads()), ...returnedSessions.read(), ...(await unsent())])
}

const shown = 'ridavuz.shows '

/** All windows know that one shows the conversation, until what this answers is called or the window is gone. */
export function showsThread(id: string): Off {
  let end = () => {}
  const over = new Promise<void>((done) => {
    end = done
  })
  navigator.locks.request(shown + id, { mode: 'shared' }, () => over).catch(() => {})
  return end
}

/** What any window shows, and what a folder's next one comes back to. */
export async function openThreads(): Promise<string[]> {
  const { held = [] } = await navigator.locks.query()
  const locks = held.flatMap(({ name }) => (name?.startsWith(shown) ? name.slice(shown.length) : []))
  const views = Object.keys(localStorage).filter(
    (key) => key.startsWith(`${PREF_PREFIX}workspace-view.`) && key.endsWith('.active'),
  )
  return [...locks, ...views.flatMap((key) => localStorage.getItem(key) ?? [])]
}

/** Where somebody has written what isn't sent yet. */
async function unsent(): Promise<string[]> {
  const [drafts, queues] = await Promise.all([readRecordsWithPrefix('draft:'), readRecordsWithPrefix('queue:')])
  const waiting = queues.filter(({ value }) => (value as { items?: unknown[] }).items?.length !== 0)
  return [...drafts, ...waiting].flatMap(({ key }) => conversationOf(key) ?? [])
}

/** Of "family:[person,conversation]", which more may follow. */
function conversationOf(key: string): string | null {
  try {
    const [, conversation] = JSON.parse(/\[.*?\](?=:|$)/s.exec(key)?.[0] ?? '')
    return typeof conversation === 'string' ? conversation : null
  } catch {
    return null
  }
}
