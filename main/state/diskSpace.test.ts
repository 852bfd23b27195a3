/*
 * Checks that the disk timer stops while no folder is shown, and starts again with the first one.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createDiskSpace } from './diskSpace.ts'

test('is looked at again once a window without a folder has got one', async () => {
  const clock = createTestClock()
  const shown = new Set<string>()
  let looks = 0
  const disk = createDiskSpace({
    clock,
    userData: '/data',
    folders: () => shown,
    changed() {},
    statfs: async () => ({ bavail: ++looks, bsize: 1 }),
  })
  disk.startDiskSpaceTimer()
  await clock.advance(60_000)
  expect([looks, clock.waiting]).toEqual([0, 0])
  shown.add('/project')
  await disk.refreshDiskSpace('/project')
  await clock.advance(90_000)
  // Two paths, read at once and after 30, 60 and 90 seconds.
  expect(looks).toBe(2 * 4)
})
