/*
 * Checks the two pure decisions behind the list: whether it follows after a movement, and which
 * cells it draws. The first runs through a table of single steps, each with a fixed clock and a
 * box of fixed size, and the second compares plain index lists. Neither needs a page.
 */
import { expect, test } from 'vitest'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import { FOLLOWING, type FollowState, nextFollowState } from './follow.ts'
import { cellsToDraw } from './useCellList.ts'

const now = 1000
/**
 * The same height as the box below, so no growth of the view is taken off `above`. One row sets
 * 200 instead: the view has then grown by 300, which uses up the 300 of `far`.
 */
const away = { following: false, lastClientHeight: 500 }
const far = { ...away, above: 300 }
/**
 * The end of the window still counts as inside it, so a gesture until `now` holds at `now`.
 */
const gesture = { userUntil: now }

// Distances are from the bottom.
test.each<[string, Partial<FollowState>, from: number, to: number, following: boolean]>([
  ['content grows', {}, 300, 300, true],
  ['a little up by itself', {}, 0, 16, true],
  ['clearly up by itself', {}, 0, 17, false],
  ['the same as content changes its height', { lastScrollHeight: 1400 }, 0, 17, true],
  ['and by hand', { ...gesture, lastScrollHeight: 1400 }, 0, 17, false],
  ['a little up by hand', gesture, 0, 3, false],
  ['not yet off the bottom', gesture, 0, 2, true],
  ['left behind during a gesture', gesture, 25, 25, false],
  ['the same while gliding', { ...gesture, smoothUntil: now }, 90, 25, true],
  ['back at the bottom', away, 2, 2, true],
  ['nearly back, on the way down', { ...away, lastDistance: 30 }, 30, 24, true],
  ['near, but resting', away, 24, 24, false],
  ['the content ends at their place', far, -300, 0, false],
  ['and they stay there', far, 0, 0, false],
  ['something grows above them there', far, 40, 0, false],
  ['back at the bottom from afar', { ...far, lastDistance: 300 }, 300, 0, true],
  ['the view grows down to the bottom', { ...far, lastClientHeight: 200 }, 0, 0, true],
  ['back too soon', { ...away, upwardUntil: now }, 30, 0, false],
])('%s', (_what, state, from, to, following) => {
  // Content of 1500 in a view of 500 scrolls to 1000 at most, so a distance of 17 is a scrollTop
  // of 983. A start of -300 stands for content that was 300 longer before. Rows that don't set
  // `lastScrollHeight` have content of unchanged height.
  const before = { ...FOLLOWING, lastScrollHeight: 1500, ...state, lastScrollTop: 1000 - from }
  const box = { scrollHeight: 1500, clientHeight: 500, scrollTop: 1000 - to }
  expect(nextFollowState(before, box, now)).toMatchObject({ following, lastScrollTop: box.scrollTop })
})

test('a very long reply is drawn only beside the view, under a selection, or where the focus or a voice is', () => {
  const cells = Array.from(
    { length: 30 },
    () => ({ kind: 'reply', row: { text: 'x'.repeat(16_384) } }) as TranscriptCell,
  )
  const range = { startIndex: 10, endIndex: 11, overscan: 3, count: 30, lanes: 1 }
  expect(cellsToDraw(range, cells, null, [-1, -1])).toEqual([9, 10, 11, 12])
  expect(cellsToDraw(range, cells, [-1, -1], [])).toEqual([7, 8, 9, 10, 11, 12, 13, 14])
  // What has the focus or a voice is drawn too, in ascending order, and -1 stands for none.
  expect(cellsToDraw(range, cells, null, [5, 2])).toEqual([2, 5, 9, 10, 11, 12])
  const selected = cellsToDraw(range, cells, [17, 12], [])
  // The selection runs upwards here, from 17 to 12. All cells between the view and its far end are
  // drawn, without a hole.
  expect(selected).toEqual([7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17])
  expect(cellsToDraw(range, cells, [17, -1], [])).toEqual(selected)
})
