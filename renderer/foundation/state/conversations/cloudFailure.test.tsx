/*
 * Draws a component through the hook, so that dismissing and forgetting must each redraw it, and
 * checks the hash by itself.
 */
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { forgetConnectionNotice, hashOf, useCloudFailureNotices } from './cloudFailure.ts'
import type { RosterRow } from './types.ts'

beforeEach(() => localStorage.clear())
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

const failed = (version: string, person = 'ann') =>
  ({ id: 'g', group: true, cloudFailure: { person, kind: 'connection', version } }) as RosterRow

/**
 * Set anew at each draw, so the test calls what the latest draw got.
 */
let notices: ReturnType<typeof useCloudFailureNotices>
function Notices() {
  notices = useCloudFailureNotices('ann')
  return notices.pending(failed('1')) ? 'told' : 'put aside'
}

test('a failure is told until it is put aside, in any window, and the next one again', async () => {
  const place = document.createElement('p')
  const root = createRoot(place)
  onTestFinished(() => act(async () => root.unmount()))
  await act(async () => root.render(<Notices />))
  expect(place.textContent).toBe('told')
  await act(async () => notices.dismiss([failed('1')]))
  expect(place.textContent).toBe('put aside')
  // Version 2 differs from the kept 1; the failure of `ben` isn't `ann`'s, so `blocked` alone
  // decides.
  expect([failed('1'), failed('2'), failed('1', 'ben')].map((row) => notices.needsAttention(row, 'blocked'))).toEqual([
    ...[false, true, true],
  ])
  // Drops the kept version, so even version 1 is news again.
  await act(async () => forgetConnectionNotice('ann', 'g'))
  expect(place.textContent).toBe('told')
})

test('a failure has a short name of its own', () => {
  expect(hashOf('a', null, 1)).toMatch(/^[0-9a-f]{8}$/)
  // A 255 is mixed in after each value, so where values end matters, and a trailing null still
  // counts.
  expect(new Set([hashOf('a', 'b'), hashOf('ab', ''), hashOf('', 'ab'), hashOf('a', 'b', null)]).size).toBe(4)
})
