/*
 * Runs createOwnWindows on a hand-made browser whose session ends while open is still under way,
 * and checks that a listener added afterwards is told of it once.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { createParked } from '#desktop/chromium/bridge/parked.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Running } from '#desktop/chromium/running.ts'
import { createOwnWindows } from './own.ts'

test('whoever opened a window hears that it was closed, though the person was faster', async () => {
  const clock = createTestClock()
  const ended = createSignal()
  const silent = { on: () => () => {}, onAttached: () => () => {}, tell() {}, send: () => new Promise(() => {}) }
  const session = { ...silent, target: { targetId: 'one' }, ended: false, onEnded: ended.on } as unknown as Session
  const running = {
    root: session,
    extension: { onEvent: () => () => {}, call: async () => {} },
    opener: {
      async open({ attached }: Parameters<Running['opener']['open']>[0]) {
        // Attaching comes first because it registers the handler for the session's end. The ids
        // never arrive, so nothing that waits for them goes on.
        attached(session, new Promise(() => {}))
        ended.tell()
        return { window: 1, tab: 1 }
      },
    },
  } as unknown as Running
  const { open } = createOwnWindows({
    running: () => running,
    unsupported: () => 'unsupported',
    display: async () => null,
    clock,
    parked: createParked(clock),
    firstScript: () => '',
  })
  const bounds = { x: 0, y: 0, width: 300, height: 200 }
  const window = await open({ document: 'message.html', title: 'Ask', bounds, background: '#000000', over: null })
  let heard = 0
  window.onClosed(() => heard++)
  // A second late listener must not set off the first again: heard stays 1, not 2.
  window.onClosed(() => {})
  // The notice was queued as a microtask before this wait, so it has run when the test goes on.
  await Promise.resolve()
  expect(heard).toBe(1)
})
