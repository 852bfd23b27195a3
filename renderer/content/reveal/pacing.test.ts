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
  large.pass(50)
  expect(large.shown().text).toHaveLength(100)
  large.pass(50)
  expect(large.shown().text).toHaveLength(200)
  expect(large.isWaiting()).toBe(false)
})

test('bursts come out at the pace at which they arrive, and a pause counts as half a second', () => {
  const reveal = start()
  reveal.follow('x')
  reveal.pass(60_000)
  reveal.follow('x'.repeat(1001))
  reveal.pass(100)
  expect(reveal.shown().text).toHaveLength(1001)

  // The first rate is that of the single unit; the arrivals' is about one unit a millisecond.
  reveal.follow('x'.repeat(1002))
  reveal.follow('x'.repeat(1102))
  reveal.pass(20)
  expect(reveal.shown().text.length).toBeGreaterThan(1035)
  expect(reveal.shown().text.length).toBeLessThan(1055)
})

test('another text, or too much of it, shows whole', () => {
  const reveal = start()
  reveal.follow('x'.repeat(16_384))
  expect(reveal.shown().text).toBe('')
  reveal.follow('x'.repeat(16_385))
  expect([reveal.shown().text.length, reveal.shown().monotonic, reveal.isWaiting()]).toEqual([16_385, true, false])
  reveal.follow('edited in the middle')
  expect(reveal.shown()).toEqual({ text: 'edited in the middle', monotonic: false })
})

test('no grapheme is shown in part', () => {
  const family = '👨‍👩‍👧‍👦'
  const reveal = start(family.slice(0, 3))
  const lengths: number[] = []
  reveal.output.subscribe(({ text }) => lengths.push(text.length))
  reveal.follow(family.repeat(12))
  expect(lengths).toEqual([family.length])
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
  expect(steps).toBeLessThan(50)
  expect(reveal.shown().text.length).toBeGreaterThan(2800)
  reveal.pass(100)
  expect(reveal.shown().text).toHaveLength(3000)
})
