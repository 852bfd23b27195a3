/*
 * Holds a real button by touch and by key, and compares what `bindLongPress` tells, kept as short
 * words in `told`, with the clicks that get through. Touches are dispatched by hand, while keys
 * and the mouse click come from the browser's own input. Time moves on through `wait`. Each test
 * has to call `hold` itself, and `afterEach` undoes the latest binding.
 */
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { bindLongPress, type LongPressOptions } from './longPress.ts'

let button: HTMLElement
let unbind: () => void
const clicked = vi.fn()
const wait = (time: number) => vi.advanceTimersByTimeAsync(time)

/** What it has told, in a few words. */
let told: string[]
/**
 * The options are spread last, so a test can replace the delay or a handler.
 */
function hold(options: LongPressOptions = {}) {
  unbind = bindLongPress(button, {
    delay: 50,
    onHold: ({ count }) => void told.push(`held ${count}`),
    onEnd: ({ held, canceled }) => void told.push(canceled ? 'canceled' : held ? 'ended' : 'short'),
    ...options,
  })
}

beforeEach(() => {
  holdTimers()
  document.body.innerHTML = '<button style="margin: 50px">Hold</button><input>'
  button = document.querySelector('button')!
  button.addEventListener('click', clicked)
  told = []
})
afterEach(() => {
  unbind()
  clicked.mockClear()
})

const touch = (type: string, x = 60, y = 60) =>
  button.dispatchEvent(
    new PointerEvent(type, {
      ...{ bubbles: true, cancelable: true, isPrimary: true, pointerId: 5, pointerType: 'touch' },
      ...{ clientX: x, clientY: y },
    }),
  )
/** A release, and the click that the browser makes of it. */
const release = () => {
  // The browser makes no click of a dispatched `pointerup`, so the click has to follow by hand.
  touch('pointerup')
  touch('click')
}

it('fires for a finger that rests, whose click then does nothing', async () => {
  hold()
  touch('pointerdown')
  expect(button.hasAttribute('data-holding')).toBe(true)
  await wait(80)
  expect(told).toEqual(['held 1'])
  release()
  expect([told.at(-1), clicked.mock.calls.length, button.hasAttribute('data-holding')]).toEqual(['ended', 0, false])
  // The click is swallowed only right after the release: 5 ms later one counts again.
  await wait(5)
  touch('click')
  expect(clicked).toHaveBeenCalledTimes(1)
})

it('leaves a tap alone', async () => {
  hold()
  touch('pointerdown')
  release()
  await wait(80)
  expect([told, clicked.mock.calls.length]).toEqual([['short'], 1])
})

it.each([
  ['a finger that moves on', () => touch('pointermove', 71, 60)],
  ['Escape', () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))],
  ['another window', () => window.dispatchEvent(new Event('blur'))],
])('gives up for %s, and for the click behind it', async (_, giveUp) => {
  hold()
  touch('pointerdown')
  // 9 px from the start is within the tolerance of 10 and changes nothing; the 11 px of the first
  // case are too far.
  touch('pointermove', 69, 60)
  giveUp()
  await wait(80)
  release()
  expect([told, clicked.mock.calls.length]).toEqual([['canceled'], 0])
})

it('fires again while it lasts, until it is told enough', async () => {
  // `push` returns the new length, so the answers are 1 < 3, 2 < 3 and then 3 < 3, which is false
  // and ends the repeating. That happens after about 70 of the 150 ms.
  hold({ repeat: 10, onHold: ({ count }) => told.push(`held ${count}`) < 3 })
  touch('pointerdown')
  await wait(150)
  release()
  expect(told).toEqual(['held 1', 'held 2', 'held 3', 'ended'])
})

it('takes a key: short it presses the button once, long it holds it, and Escape takes it back', async () => {
  hold({ delay: 300 })
  button.focus()
  await userEvent.keyboard(' ')
  expect([told, clicked.mock.calls.length]).toEqual([['short'], 1])
  await userEvent.keyboard('{Enter>}')
  await wait(350)
  await userEvent.keyboard('{/Enter}')
  expect([told, clicked.mock.calls.length]).toEqual([['short', 'held 1', 'ended'], 1])
  // Escape comes while the space bar is still down, and letting go of it must not press the
  // button. The next full press does.
  await userEvent.keyboard('{ >}{Escape}{/ }')
  expect([told.at(-1), clicked.mock.calls.length]).toEqual(['canceled', 1])
  await userEvent.keyboard(' ')
  expect(clicked).toHaveBeenCalledTimes(2)
})

it('keeps to what it is asked for', async () => {
  hold({ keys: [], onPress: ({ input }) => input === 'touch' })
  await page.getByRole('button').click()
  await userEvent.keyboard('{Enter}')
  // Nothing is held, so the mouse and Enter each click the button in the browser's usual way.
  expect([told, clicked.mock.calls.length]).toEqual([[], 2])
  // The next `hold` overwrites `unbind`, so the first binding has to go before it.
  unbind()
  hold({ disabled: () => true })
  touch('pointerdown')
  await wait(80)
  expect(told).toEqual([])
})
