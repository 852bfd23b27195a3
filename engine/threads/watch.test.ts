/*
 * Drives watchCall with a hand-made Work that counts beginnings and notes the delay of each end.
 * Whenever the stop comes, one beginning and one end are expected.
 */
import { expect, it } from 'vitest'
import { watchCall } from './watch.ts'
import type { Work } from './work.ts'

it.each([
  { stopped: 'never', ends: [undefined] },
  { stopped: 'while it waits to begin', ends: [undefined] },
  { stopped: 'at work', ends: [1000] },
  { stopped: 'and tells its end while it waits to begin', ends: [undefined] },
])('tells once that a call is over which is stopped $stopped', async ({ stopped, ends }) => {
  const stop = new AbortController()
  const told: (number | undefined)[] = []
  let begun = 0
  let isKnown = false
  const changes = {
    async begin() {
      begun++
      // Lets `before` get hold of this promise first; otherwise the stop or the early end would
      // find nothing begun.
      await null
      if (stopped.endsWith('while it waits to begin')) stop.abort()
      if (stopped.startsWith('and tells')) await watch.after(undefined)
      isKnown = true
    },
    // Of a call that hasn't begun there nothing can end.
    end: (_: string, delay?: number) => void (isKnown && told.push(delay)),
  }
  const work = { threadId: 'a', turnId: 'b', signal: stop.signal, watched: { folder: '/', changes } }
  const call = { kind: 'command_execution', name: 'exec_shell', input: {}, summary: 'Run make' } as const
  const watch = watchCall(work as unknown as Work, call, 'c')
  await watch.before('command')
  // The stop tells the end with a delay of 1000, and the `after` that follows finds nothing left
  // to end.
  if (stopped === 'at work') stop.abort()
  await watch.after(undefined)
  expect([begun, told]).toEqual([1, ends])
})
