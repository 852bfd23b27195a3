/*
 * Drives the reveal with a clock and frames of its own, so that bursts fall at exact times. Each
 * test hands `follow` the whole text so far, and `pass` alone moves time on and runs the step that
 * is due. What shows before any `pass` was therefore shown at once.
 */
import { expect, test } from 'vitest'
import { createStreamReveal } from './pacing.ts'

function start(first = '') {
  let time = 1000
  let step: ((time: number) => void) | null = null
  const reveal = createStreamReveal(first, {
    now: () => time,
    request(next) {
      step = next
      return 1
    },
    cancel() {
      step = null
    },
  })
  /** In frames of 10 ms. */
  function pass(ms: number) {
    for (const end = time + ms; time < end; ) {
      time += 10
      // Taken out before it runs, because the step may request the next one, which clearing
      // afterwards would lose.
      const due = step
      step = null
      due?.(time)
    }
  }
  return { ...reveal, pass, shown: () => reveal.output.getState(), isWaiting: () => step !== null }
}

test('a tiny first burst shows at once, a larger one within a tenth of a second', () => {
  const tiny = start('There.')
  tiny.follow('There.12345678')
  expect(tiny.shown()).toEqual({ text: 'There.12345678', monotonic: true })

  const large = start()
  large.follow('x'.repeat(200))
  // The first step is credited with a frame of 16 ms, so 40 ms on the clock count as 56 ms of
  // pace.
  large.pass(40)
  expect(large.shown().text.length).toBeGreaterThan(80)
  expect(large.shown().text.length).toBeLessThan(120)
  large.pass(60)
  expect(large.shown().text).toHaveLength(200)
  expect(large.isWaiting()).toBe(false)
})

test.each([
  { every: 20, units: 14 },
  { every: 60, units: 5 },
  { every: 400, units: 300 },
])('$units units every $every ms flow without a break, and none waits for the burst after the next', (burst) => {
  const { every, units } = burst
  const reveal = start()
  const steps: number[] = []
  reveal.output.subscribe(({ text }, before) => steps.push(text.length - before.text.length))
  for (let bursts = 1; bursts <= 40; bursts++) {
    reveal.follow('x'.repeat(bursts * units))
    reveal.pass(every)
    if (bursts > 20) expect(reveal.shown().text.length).toBeGreaterThan((bursts - 1) * units)
  }
  // No late step may exceed 30 ms of the average flow, or 10 units if that is more: 300 units
  // every 400 ms allow 22.5.
  expect(Math.max(...steps.slice(-20))).toBeLessThan(Math.max(10, (units / every) * 30))
})

test('after a pause, text comes as fast as it did before', () => {
  const reveal = start()
  for (let bursts = 1; bursts <= 20; bursts++) {
    reveal.follow('x'.repeat(bursts * 30))
    reveal.pass(40)
  }
  // The gap is capped before it enters the average, so a minute of silence hardly slows the next
  // burst.
  reveal.pass(60_000)
  reveal.follow('x'.repeat(900))
  reveal.pass(50)
  expect(reveal.shown().text.length).toBeLessThan(800)
  reveal.pass(150)
  expect(reveal.shown().text).toHaveLength(900)
})

test('another text, or too much of it, shows whole', () => {
  const reveal = start()
  reveal.follow('x'.repeat(16_384))
  expect(reveal.shown().text.length).toBeLessThan(4000)
  reveal.follow('x'.repeat(30_000))
  // Too long a backlog is shown whole but is still growth, so `monotonic` stays true; the edit
  // below makes it false.
  expect([reveal.shown().text.length, reveal.shown().monotonic, reveal.isWaiting()]).toEqual([30_000, true, false])
  reveal.follow('edited in the middle')
  expect(reveal.shown()).toEqual({ text: 'edited in the middle', monotonic: false })
})

test('no grapheme is shown in part', () => {
  const family = '👨‍👩‍👧‍👦'
  const reveal = start(family.slice(0, 3))
  const lengths: number[] = []
  reveal.output.subscribe(({ text }) => lengths.push(text.length))
  reveal.follow(family.repeat(12))
  // The first text ends inside the family, and `follow` completes that grapheme before any pacing.
  expect(lengths[0]).toBe(family.length)
  reveal.pass(500)
  expect(lengths.filter((length) => length % family.length !== 0)).toEqual([])
  expect(reveal.shown().text).toBe(family.repeat(12))
})

test('a flood is shown in fewer steps, and falls no further behind for it', () => {
  const reveal = start()
  let steps = 0
  reveal.output.subscribe(() => steps++)
  for (let frame = 1; frame <= 100; frame++) {
    reveal.follow('x'.repeat(frame * 30))
    reveal.pass(10)
  }
  // 30 units every 10 ms are twice the flood rate. After 150 ms without a break, steps lie at
  // least 24 ms apart, which leaves about one in three of these frames.
  expect(steps).toBeLessThan(50)
  expect(reveal.shown().text.length).toBeGreaterThan(2800)
  reveal.pass(100)
  expect(reveal.shown().text).toHaveLength(3000)
})
