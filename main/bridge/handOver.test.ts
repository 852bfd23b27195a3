/*
 * Calls the search handler three times with made-up services and looks at which of the searches
 * were aborted.
 */
import { expect, test } from 'vitest'
import type { WindowContext } from '#main/windows/context.ts'
import { type HandOverNeeds, handOverHandlers } from './handOver.ts'

test('a window searches for one text at a time', async () => {
  const signals: AbortSignal[] = []
  const services: Partial<HandOverNeeds['services']> = {
    resolveOpenInFolder: async () => '/work',
    async searchFolderText(_folder, _query, { signal }) {
      signals.push(signal)
      return { matches: [], truncated: false }
    },
  }
  const handlers = handOverHandlers({ services } as HandOverNeeds)
  const [one, other] = [{}, {}] as WindowContext[]
  // The third call ends the first, as both come from `one`; the search of `other` goes on.
  for (const window of [one!, other!, one!]) await handlers['vl:workspace-search-text'](window, 'word', undefined)
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, false, false])
})
