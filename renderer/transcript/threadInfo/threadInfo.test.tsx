/*
 * Covers three things in turn: the parsing of usage and turns, the hook that gathers what is known
 * of the open conversation, and the store for the details setting. The hook runs in a small
 * component against a made-up world that records its requests, so a test can count them. The store
 * gets a host whose answers are held back and released by hand, which lets signals arrive while a
 * read is still under way.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RequestResult } from '#core/records/requests.ts'
import { CONFIG_CHANGED_PREF } from '#renderer/foundation/engine/configChanged.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { useThreadInfoLoader } from './threadInfo.ts'
import { createToolDetails } from './toolDetails.ts'
import { parseTurnUsage, parseTurnUsageList } from './turnUsage.ts'

// A lone reasoning count doesn't make a usage: with the cost marked as unpriced, the result is
// null.
test.each([
  [{ cost: 0.5 }, { costUsd: 0.5, total: null }],
  [
    { cost: { usd: 2 }, cache_write_tokens: 7 },
    { costUsd: 2, cacheWrite: 7 },
  ],
  [{ cost: { usd: 2, usd_priced: false }, reasoning_tokens: 3 }, null],
  [{ total_tokens: -1, input_tokens: Number.POSITIVE_INFINITY, output_tokens: '3' }, null],
  ['much', null],
])('the usage %j', (told, usage) => expect(parseTurnUsage(told)).toEqual(usage && expect.objectContaining(usage)))

test('a turn takes what it lacks from its usage and its creation', () => {
  // The blank effective_model gives way to model, which is trimmed; started_at is missing, so
  // created_at gives 1000 ms; an end that is no date becomes null.
  const turn = { id: 't', effective_model: ' ', model: ' tern ', created_at: '1970-01-01T00:00:01Z', ended_at: 'soon' }
  const turns = [null, { id: '' }, { ...turn, usage: { total_tokens: 9, duration_ms: 4, cost_usd: 1 } }]
  expect(parseTurnUsageList({ turns })).toMatchObject([
    { id: 't', status: '', model: 'tern', startedAt: 1000, endedAt: null, durationMs: 4, costUsd: 1 },
  ])
})

/**
 * join writes null and undefined as nothing, so the commas show which of turn model, agent and
 * percent is still unknown.
 */
function Info({ threadId, idle }: { threadId: string | null; idle: boolean }) {
  useOpened('a')
  const api = useHost(({ api }) => api)
  const { turns, agent, context } = useThreadInfoLoader(api, threadId, 'key', idle)
  return [turns.get('turn')?.model, agent?.id, context?.percent].join()
}

test('turns and agent come with the conversation; the context is asked for when no turn runs', async () => {
  const world = createWorld()
  const thread = world.thread('a', { executor: { kind: 'acp', agent_id: 'other' } }, [message('a1', 'Hello')])
  thread.turns.push({ id: 'turn', thread_id: 'a', status: 'completed', model: 'tern' })
  world.answer = (line) => (line === 'GET /v1/threads/a/context' ? ok({ usage_percent: 140 }) : undefined)
  const { element, show } = showInWindow(<Info threadId="a" idle={false} />, { world })
  await expect.poll(() => world.settle().then(() => element.textContent)).toBe('tern,other,')
  show(<Info threadId="a" idle />)
  await expect.poll(() => element.textContent).toBe('tern,other,100')
  show(<Info threadId={null} idle />)
  expect(element.textContent).toBe(',,')
  expect(world.fake.sent.filter(({ path }) => path === '/v1/threads/a')).toHaveLength(1)
})

test('the setting for details is read once for many signals, and stays when it cannot be read', async () => {
  const waiting: ((answer: RequestResult) => void)[] = []
  const host = { request: vi.fn(() => new Promise<RequestResult>((answer) => waiting.push(answer))) }
  const details = createToolDetails()
  const heard = vi.fn()
  onTestFinished(details.subscribe(heard))
  // Releases the oldest waiting request, then lets a timer pass so that the promises behind it
  // have run before anything is checked.
  const answer = async (result: RequestResult) => {
    waiting.shift()!(result)
    await new Promise((next) => setTimeout(next))
  }

  details.setHost(host, true)
  // The read that setHost began is still waiting, so these three signals together ask for just one
  // more: two requests in all.
  for (let times = 0; times < 3; times++) dispatchEvent(new Event('focus'))
  // The text 'true' is not the value true: the setting stays false and no listener is called.
  await answer(ok({ show_tool_details: 'true' }))
  expect(heard).not.toHaveBeenCalled()
  await answer(ok({ show_tool_details: true }))
  expect([host.request.mock.calls.length, details.get()]).toEqual([2, { thoughts: true, steps: true }])

  dispatchEvent(new StorageEvent('storage', { key: 'ridavuz.other', storageArea: localStorage }))
  expect(waiting).toEqual([])
  dispatchEvent(new StorageEvent('storage', { key: CONFIG_CHANGED_PREF, storageArea: localStorage }))
  await answer(refusal(500))

  // The answer of an Engine that has gone meanwhile.
  dispatchEvent(new Event('focus'))
  details.setHost(host, false)
  await answer(ok({ show_tool_details: false }))
  expect([heard.mock.calls.length, details.get().steps]).toEqual([1, true])
})
