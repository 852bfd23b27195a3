import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useThreadSummaries } from './summaries.ts'

const Ids = ({ host, of }: { host: EngineHost; of: number }) =>
  [...useThreadSummaries(host, true, of).rows.keys()].join(' ')

test('another key is not answered by a reading that began before it', async () => {
  const host = { request: vi.fn(async () => ok([{ id: 'old' }, { id: 'new' }])) }
  host.request.mockResolvedValueOnce(ok([{ id: 'old' }]))
  const element = document.createElement('div')
  const root = createRoot(element)
  onTestFinished(() => root.unmount())
  flushSync(() => root.render(<Ids host={host} of={1} />))
  flushSync(() => root.render(<Ids host={host} of={2} />))
  await expect.poll(() => element.textContent).toBe('old new')
})
