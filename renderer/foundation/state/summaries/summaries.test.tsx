/*
 * Checks when the list of conversations is read again: through the hook when its key changes, and
 * between two stores that tell each other over a broadcast channel. Each store gets a host of its
 * own, so the calls can be counted for each window.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createThreadSummaryStore, useThreadSummaries } from './summaries.ts'

const Ids = ({ host, of }: { host: EngineHost; of: number }) =>
  [...useThreadSummaries(host, true, of).rows.keys()].join(' ')

test('another key is not answered by a reading that began before it', async () => {
  const host = { request: vi.fn(async () => ok([{ id: 'old' }, { id: 'new' }])) }
  // Only the first request gets the short list; later ones get both rows.
  host.request.mockResolvedValueOnce(ok([{ id: 'old' }]))
  const element = document.createElement('div')
  const root = createRoot(element)
  onTestFinished(() => root.unmount())
  flushSync(() => root.render(<Ids host={host} of={1} />))
  // A changed key calls `reload`, which starts a second request instead of sharing the one under
  // way.
  flushSync(() => root.render(<Ids host={host} of={2} />))
  await expect.poll(() => element.textContent).toBe('old new')
})

test('what one window finds in the list, the others show without being looked at', async () => {
  const list: { id: string; preview?: string }[] = [{ id: 'old' }]
  const open = () => {
    const host = { request: vi.fn(async () => ok([...list])) }
    return { host, ...createThreadSummaryStore(host) }
  }
  const [here, there] = [open(), open()]
  // A first reading tells nobody, since `isRead` is still false: one request each so far.
  await Promise.all([here.reload(), there.reload()])
  list.push({ id: 'new' })
  await here.reload()
  await expect.poll(() => [...there.store.getState().rows.keys()]).toEqual(['old', 'new'])
  // It was told, and tells nobody: else they would ask for ever.
  list.push({ id: 'newest' })
  await there.reload()
  await expect.poll(() => here.store.getState().rows.size).toBe(3)
  // Each window made its first reading, one reload of its own and one reading because the other
  // told it: three. An answer to being told would push the count higher.
  expect([here, there].map(({ host }) => host.request.mock.calls.length)).toEqual([3, 3])
  // The number of rows stays three, so the news lies only in the changed preview, which makes a
  // new summary object.
  list[2] = { id: 'newest', preview: 'Its first words' }
  await here.reload()
  await expect.poll(() => there.get('newest')?.preview).toBe('Its first words')
})
