import { beforeEach, expect, test } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createTestClock } from '#core/clock.ts'
import { askConnect, takeAskConnect } from './customize.ts'
import { openInPreferred, pickOpenInTarget, writePreferredOpenIn } from './openIn.ts'
import { isSessionPinned, setSessionsPinned, togglePinnedSession } from './pinned.ts'

beforeEach(() => localStorage.clear())

test('the latest pin comes first; who is pinned already keeps their place', () => {
  const kept = () => localStorage.getItem('ridavuz.sessions.pinned')
  expect([togglePinnedSession('a'), togglePinnedSession('b'), kept()]).toEqual([true, true, '["b","a"]'])
  // `a` is there already, so only `c` and `d` go in front of `["b","a"]`, in the order given.
  setSessionsPinned(['c', 'a', 'd'], true)
  expect(kept()).toBe('["c","d","b","a"]')
  expect([togglePinnedSession('a'), isSessionPinned('a')]).toEqual([false, false])
  setSessionsPinned(['b', 'c', 'd'], false)
  // With the last pin gone the key itself goes too; no empty list stays behind.
  expect(kept()).toBeNull()
  localStorage.setItem('ridavuz.sessions.pinned', '{"a":1}')
  expect(isSessionPinned('a')).toBe(false)
})

const target = (id: string, kind: string, available = true) => ({ id, kind, available, label: id }) as never

test('a folder opens in the preferred program, else in an editor, else in any', async () => {
  const all = [target('terminal', 'terminal'), target('zed', 'editor', false), target('vscode', 'editor')]
  const pick = (preferred: string | null, targets = all) => pickOpenInTarget(targets, preferred)?.id
  // `zed` is preferred but not available, so the editor `vscode` takes its place. The first two
  // alone leave only `terminal`.
  expect([pick('terminal'), pick('zed'), pick(null, all.slice(0, 2)), pick(null, [])]).toEqual([
    ...['terminal', 'vscode', 'terminal', undefined],
  ])
  const opened: string[] = []
  // `push` returns the new length, so one expression records the id and answers ok.
  const openIn = { list: async () => all, open: async (id: string) => ({ ok: opened.push(id) > 0 }) }
  writePreferredOpenIn('terminal')
  expect([
    await openInPreferred({ openIn } as unknown as HostApi, '/w'),
    await openInPreferred({}, '/w'),
    opened,
  ]).toEqual([...[true, false], ['terminal']])
})

test('an agent’s wish for a connector is forgotten when the agent has given up', async () => {
  const clock = createTestClock()
  askConnect('exa', clock)
  await clock.advance(200_000)
  // Asking again starts the wait of 300,000 ms anew: 400,000 have passed in all by the time it is
  // taken, but only 200,000 since this call.
  askConnect('exa', clock)
  await clock.advance(200_000)
  expect(takeAskConnect()).toBe('exa')
  askConnect('exa', clock)
  await clock.advance(300_000)
  expect(takeAskConnect()).toBeNull()
})
