/*
 * Checks the arithmetic of a sheet and its state machine with plain numbers, without putting a
 * sheet on the page. The first groups call single functions: heights from snap values, springs,
 * the give beyond the end, the choice of a height on release, and the speed of a finger. The last
 * group replays rows of events through the reducer, feeding each state into the next step and
 * gathering the effects on the way. Extents grow upwards while a pointer's y grows downwards, so a
 * pull down makes the extent smaller.
 */
import { describe, expect, it } from 'vitest'
import { chooseSnapIndex, drawnExtent, rawExtent } from './physics.ts'
import { reduceSheet, type SheetConfig, type SheetEffect, type SheetEvent, type SheetState } from './reduceSheet.ts'
import { resolveSnapPoints } from './snapPoints.ts'
import { settleDuration, springEasing, springMotion } from './spring.ts'
import { createVelocityTracker } from './velocity.ts'

describe('the heights of a sheet', () => {
  // The sheet is lower than the window, so 1 means 800 px but is cut to 700. A number above 1 is
  // px, hence 2 stays 2. Text that is no height, zero and negative numbers all drop out, and
  // "content" takes their place when nothing is left.
  const room = { container: 800, size: 700, rem: 16 }
  it.each([
    ['parts of the window', [0.5, 1], {}, { 0.5: 400, 1: 700 }],
    ['units', ['10rem', '50%', 600, '20px', 2], {}, { 2: 2, '20px': 20, '10rem': 160, '50%': 400, 600: 600 }],
    ['what is none', ['abc', 0, -5], {}, { content: 700 }],
    ['both beyond a short list', [0.5, 1], { size: 300 }, { 1: 300 }],
  ])('%s', (_, values, other, extents) => {
    const points = resolveSnapPoints(values, { ...room, ...other })
    expect(Object.fromEntries(points.map(({ id, extent }) => [id, extent]))).toEqual(extents)
  })

  it('finds a height by each of the values that came to it', () => {
    const [only] = resolveSnapPoints([0.5, 1], { ...room, size: 300 })
    // Of 400 and 800 px both are cut to 300 and become one point. The value that stands later in
    // the list gives the id, and `ids` keeps both.
    expect(only).toEqual({ id: '1', value: 1, extent: 300, ids: ['0.5', '1'] })
  })
})

describe('a spring', () => {
  // Distance in px and the time until it settles: a shorter way takes less time, but not in
  // proportion.
  it.each([
    [300, 469],
    [100, 403],
    [20, 302],
    [1, 91],
  ])('settles %i px in %i ms', (from, duration) => {
    expect(settleDuration(springMotion(0.34, 1, from, 0))).toBe(duration)
  })

  // Damping below, at and above 1, where a spring swings over, just doesn't, or creeps in.
  it.each([0.5, 1, 1.5])('moves as fast as it says, damped by %s', (damping) => {
    const { position, velocity } = springMotion(0.34, damping, 120, -2)
    expect([position(0), velocity(0)]).toEqual([expect.closeTo(120), expect.closeTo(-2)])
    for (const time of [10, 80, 200]) {
      // Compares the speed with the slope of the position, taken 0.01 ms to either side and
      // divided by the 0.02 between.
      expect(velocity(time)).toBeCloseTo((position(time + 0.01) - position(time - 0.01)) / 0.02, 4)
    }
  })

  it('is an easing that the browser knows, and ends at its end', () => {
    const easing = springEasing(springMotion(0.34, 0.88, -300, 1), 0, 300, 400)
    expect(CSS.supports('animation-timing-function', easing)).toBe(true)
    // The ends have to be exactly 0 and 1, or the animation would jump when it starts or stops.
    expect(easing).toMatch(/^linear\(0, .*, 1\)$/)
  })
})

it('gives way less and less beyond its end, and knows where the finger is', () => {
  const bounds = { smallest: 300, largest: 700, dismissible: false }
  // Pulls of 10, 24 and 100 px beyond the largest height, rounded to tenths.
  const seen = [10, 24, 100].map((pull) => Math.round((drawnExtent(700 + pull, bounds) - 700) * 10) / 10)
  expect(seen).toEqual([10.6, 15.7, 21.3])
  // The two functions undo each other below the smallest height, between the two, and above the
  // largest.
  for (const raw of [200, 500, 760]) expect(rawExtent(drawnExtent(raw, bounds), bounds)).toBeCloseTo(raw)
})

it.each([
  ['goes to what is nearest', 300, 0.49, 1],
  ['a fling goes at least one step up', 300, 0.5, 2],
  ['or down', 300, -1, 0],
  ['and as far as it carries', 10, 8, 2],
])('let go, it %s', (_, extent, speed, index) => {
  // Index 0 is closed. At 300 a speed of 0.49 isn't yet a fling and 0.5 is, so the same place
  // gives 1 or 2.
  expect(chooseSnapIndex([0, 300, 700], extent, speed)).toBe(index)
})

it('tells the speed of a finger by its last moments', () => {
  const finger = createVelocityTracker()
  // It rushes first, and then goes steadily: more places than are kept.
  for (let time = 0; time <= 300; time += 10) finger.add(time, time < 200 ? time * 5 : 1000 + (time - 200) * 0.6)
  expect(finger.velocity(300)).toBeCloseTo(0.6)
  // The last place came at 300: 40 ms later the finger still has a speed, at 41 it counts as
  // resting.
  expect([finger.velocity(340) > 0, finger.velocity(341)]).toEqual([true, 0])
  finger.reset()
  for (const time of [0, 1, 2]) finger.add(time, time * 50)
  // The places run at 50 px per ms, but the answer stops at 8.
  expect(finger.velocity(2)).toBe(8)
})

describe('the hand', () => {
  const config: SheetConfig = {
    snapPoints: [
      { id: 'half', extent: 300 },
      { id: 'full', extent: 700 },
    ],
    dismissible: true,
  }
  const down = { type: 'down', time: 0, x: 0, y: 500, pointer: 'touch' } as const
  // Leaving out `scroll` means that nothing under the finger can scroll.
  const at = (y: number, scroll?: { atStart: boolean; atEnd: boolean }, x = 0): SheetEvent => ({
    type: 'move',
    x,
    y,
    scroll,
  })
  const up = (velocity = 0): SheetEvent => ({ type: 'up', time: 100, velocity })

  /** What a row of events comes to. */
  function play(
    events: readonly SheetEvent[],
    { index = 0, ...changes }: Partial<SheetConfig> & { index?: number } = {},
  ) {
    // Begins at rest on one of the heights, the lower one unless an index is given.
    let state: SheetState = { phase: 'idle', extent: config.snapPoints[index]!.extent, index }
    const effects: SheetEffect[] = []
    for (const event of events) {
      const [next, ...more] = reduceSheet(state, event, { ...config, ...changes })
      state = next
      effects.push(...more)
    }
    return { state, told: effects.map((effect) => ('id' in effect ? `${effect.type} ${effect.id}` : effect.type)) }
  }

  const top = { atStart: true, atEnd: false }
  const middle = { atStart: false, atEnd: false }

  // The way needed to begin is taken off the pull. For touch it is 8 px: 20 px down gives 300 - 12
  // = 288, and 100 px up gives 392. For a mouse it is 4, so 504 already drags, still at 300. After
  // scrolling, the pull counts from where the list reached its start: from 540 to 560 is 20, which
  // gives 280.
  it.each<[string, SheetEvent[], object]>([
    ['nothing, before it has moved far enough', [down, at(507)], { phase: 'pending' }],
    ['a pull, without what came before it', [down, at(520)], { phase: 'dragging', extent: 288 }],
    ['a mouse decides sooner', [{ ...down, pointer: 'mouse' }, at(504)], { phase: 'dragging', extent: 300 }],
    ['nothing, sideways', [down, at(509, undefined, 10), at(600)], { phase: 'idle', extent: 300 }],
    ['a pull, just as far along as across', [down, at(509, undefined, 9)], { phase: 'dragging' }],
    ['a pull up, whatever the list could do', [down, at(400, middle)], { phase: 'dragging', extent: 392 }],
    ['scrolling, while the list isn’t at its start', [down, at(520, middle)], { phase: 'scrolling', extent: 300 }],
    [
      'then a pull, with the same finger',
      [down, at(520, middle), at(540, top), at(560, top)],
      { phase: 'dragging', extent: 280 },
    ],
  ])('%s', (_, events, state) => {
    expect(play(events).state).toMatchObject(state)
  })

  it('hands the finger on to the list, and the list keeps its speed', () => {
    // At y = 50 the pull asks for 300 + 442 = 742. The sheet takes it to 700, and from there on
    // the list scrolls.
    const { state, told } = play([down, at(400, top), at(50, top), at(30, middle), up(-1)])
    expect(told).toEqual(['move', 'move', 'scroll', 'scroll', 'fling-scroll', 'snap full'])
    expect(state).toEqual({ phase: 'idle', extent: 700, index: 1 })
  })

  // Down to 700 leaves 300 - 192 = 108, nearer to closed than to 300. Down to 540 leaves 268, so
  // it settles back without any attempt being told.
  it.each<[string, number, Partial<SheetConfig>, string[]]>([
    ['closes it', 700, {}, ['move', 'settle', 'dismiss']],
    ['doesn’t close one that has to stay', 700, { dismissible: false }, ['move', 'settle', 'attempt-dismiss']],
    ['leaves it where it was', 540, { dismissible: false }, ['move', 'settle']],
  ])('a slow pull down %s', (_, y, changes, told) => {
    expect(play([down, at(y), up()], changes).told).toEqual(told)
  })

  it('catches it on its way, and a call turns it round without a stop', () => {
    const opening: SheetEvent = { type: 'snap-to', time: 0, id: 'full', reason: 'imperative' }
    const caught = play([opening, { ...down, time: 60 }, at(510)]).state
    expect(caught.phase).toBe('dragging')
    expect(caught.extent).toBeGreaterThan(300)
    expect(caught.extent).toBeLessThan(700)
    const turned = play([opening, { type: 'close', time: 60 }]).state
    expect(turned).toMatchObject({ phase: 'settling', target: -1, velocity: expect.any(Number) })
    // Closed in the middle of opening, it still carries its upward speed into the way down.
    expect((turned as { velocity: number }).velocity).toBeGreaterThan(1)
  })
})
