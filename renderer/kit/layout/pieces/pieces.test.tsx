/*
 * Checks the small pieces in a real browser, where layout, focus and animations can be measured.
 * Each test renders into a fresh host under StrictMode, and a second call of show with the same
 * component updates it rather than mounting it anew, unless the key differs. Many checks rest on
 * that difference, since the shake, the slide and the growing react to changes and not to the
 * first render. Motion is switched through a data attribute on the document element, which is
 * removed after each test.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode, useRef } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { CountTicker } from './CountTicker.tsx'
import { Notice, type NoticeTone } from './Notice.tsx'
import { Skeleton } from './Skeleton.tsx'
import { useAnimatedHeight } from './useAnimatedHeight.ts'
import { useFlipReorder } from './useFlipReorder.ts'

let root: Root
let host: HTMLElement
/**
 * StrictMode runs effects, their cleanup and the effects again on mount in development, so hooks
 * that mistake the second run for a change show up here.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))
const get = (selector: string) => host.querySelector<HTMLElement>(selector)!
const { dataset } = document.documentElement

beforeEach(() => {
  root = createRoot((host = document.body.appendChild(document.createElement('div'))))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
  delete dataset['motion']
  vi.useRealTimers()
})

it('shows a placeholder only when loading takes a while', () => {
  vi.useFakeTimers()
  const shown = () => host.querySelectorAll('[data-shown]').length
  // flushSync commits the state that the timers set before the count is taken.
  const pass = (ms: number) => flushSync(() => vi.advanceTimersByTime(ms))
  show(<Skeleton shape="text" lines={3} />)
  pass(200)
  expect(shown()).toBe(0)
  // The new delay starts its timer from nothing. The 200 ms already waited do not count: 900 is
  // still too early, and 100 more make the 1000.
  show(<Skeleton shape="text" lines={3} delay={1000} />)
  pass(900)
  expect(shown()).toBe(0)
  pass(100)
  expect([shown(), host.querySelectorAll('span span')[2]!.getAttribute('style')]).toEqual([3, 'width: 62%;'])
  // The new key mounts another Skeleton, whose state begins as elapsed at a delay of 0, so it
  // needs no timer.
  show(<Skeleton key="now" delay={0} />)
  expect(shown()).toBe(1)
})

it('counts up and down, and stops counting at the most', () => {
  const at = (value: number) => {
    show(<CountTicker value={value} />)
    return [host.textContent, get('[data-tick]')?.dataset['tick']]
  }
  // The calls run from left to right on one mounted ticker, so each direction is against the value
  // before. Zero renders nothing but is remembered, which makes 3 an "up"; 100 is over the limit
  // of 99 and becomes "99+".
  expect([at(0), at(3), at(2), at(99), at(100)]).toEqual([
    ['', undefined],
    ['3', 'up'],
    ['2', 'down'],
    ['99', 'up'],
    ['99+', 'up'],
  ])
})

describe('a notice', () => {
  const showTone = (tone: NoticeTone) =>
    show(
      <Notice tone={tone} title="The branch was not pushed">
        Try again.
      </Notice>,
    )

  it('is said once, and shakes when it turns into an error', async () => {
    showTone('warning')
    const live = () => get('[aria-live]')
    // The region is there but still empty, as its words come from a timer.
    expect([live().textContent, live().ariaLive]).toEqual(['', 'polite'])
    await vi.waitFor(() => expect(live().textContent).toBe('The branch was not pushed Try again.'))
    showTone('error')
    // The flag is set in a layout effect, so it is already on the element when show returns.
    expect([get('[data-tone]').hasAttribute('data-shake'), live().ariaLive]).toEqual([true, 'assertive'])
    await vi.waitFor(() => expect(get('[data-tone]').hasAttribute('data-shake')).toBe(false))

    dataset['motion'] = 'reduced'
    showTone('info')
    // Goes by way of info, because the notice was already an error and only a change of tone can
    // ask for a shake.
    showTone('error')
    expect(get('[data-tone]').hasAttribute('data-shake')).toBe(false)
  })

  it('stays still after its shake', async () => {
    showTone('warning')
    const notice = get('[data-tone]')
    // Waits for the animations of its arrival, so that the listener added below hears only what
    // starts later.
    await Promise.all(notice.getAnimations().map(({ finished }) => finished))
    const started: string[] = []
    notice.addEventListener('animationstart', ({ animationName }) => started.push(animationName))
    showTone('error')
    await vi.waitFor(() => expect(notice.hasAttribute('data-shake')).toBe(false))
    // Two frames give an arrival animation that wrongly began again, once the shake was over, time
    // to report its start.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
    expect(started).toEqual([expect.stringContaining('shake')])
  })

  it.each([
    [
      'to what follows',
      <button type="button" key="a">
        After
      </button>,
      'After',
    ],
    ['over what is hidden, back to what is before', <button type="button" key="a" hidden />, 'Before'],
    ['over what is covered', <button type="button" key="a" inert />, 'Before'],
    ['over what is invisible', <button type="button" key="a" style={{ visibility: 'hidden' }} />, 'Before'],
  ])('hands the focus %s when it is dismissed', async (_, after, focused) => {
    // Returns the text of what has the focus at the moment of the call, which proves that the
    // focus moved before onDismiss and not after it.
    const dismissed = vi.fn(() => document.activeElement?.textContent)
    show(
      <>
        <button type="button">Before</button>
        <Notice onDismiss={dismissed}>Words</Notice>
        {after}
      </>,
    )
    await page.getByRole('button', { name: 'Dismiss' }).click()
    expect(dismissed).toHaveReturnedWith(focused)
  })
})

function Rows({ ids }: { ids: string[] }) {
  const list = useRef<HTMLDivElement>(null)
  useFlipReorder(list, ids)
  // Three rows of 20 px in a box of 30 leave room to scroll. Scroll anchoring is off, so the
  // browser does not shift the position itself when rows change places.
  return (
    <div ref={list} data-rows style={{ height: 30, overflow: 'auto', overflowAnchor: 'none' }}>
      {ids.map((id) => (
        <div key={id} data-flip-id={id} style={{ height: 20 }} />
      ))}
    </div>
  )
}

it('slides rows that change places, and only those', () => {
  const moving = () => [...host.querySelectorAll('[data-flip-id]')].filter((row) => row.getAnimations().length).length
  show(<Rows ids={['a', 'b', 'c']} />)
  expect(moving()).toBe(0)
  // Scrolled between the two orders: measured from the window, the third row would seem to have
  // moved by 7 px too. Within the content it stays at 40, while the first two swap 0 and 20.
  get('[data-rows]').scrollTop = 7
  show(<Rows ids={['b', 'a', 'c']} />)
  expect(moving()).toBe(2)
  dataset['motion'] = 'still'
  // The new key mounts a list without remembered places, so the reorder below is the first change
  // it could slide for.
  show(<Rows key="still" ids={['a', 'b', 'c']} />)
  show(<Rows key="still" ids={['c', 'b', 'a']} />)
  expect(moving()).toBe(0)
})

function Block({ open }: { open: boolean }) {
  const block = useRef<HTMLDivElement>(null)
  useAnimatedHeight(block, open)
  return (
    <div ref={block} style={{ height: open ? undefined : 0 }}>
      <div style={{ height: 100 }} />
    </div>
  )
}

it('lets a block grow open, and turn round on the way', async () => {
  const block = () => host.firstElementChild as HTMLElement
  const height = () => block().getBoundingClientRect().height
  // Mounted shut first, because the hook does not animate on mount.
  show(<Block open={false} />)
  show(<Block open />)
  const [animation] = block().getAnimations()
  // Held at a fixed time, so the height halfway does not depend on how fast the test runs.
  animation!.pause()
  animation!.currentTime = 110
  const half = height()
  expect(half).toBeGreaterThan(10)
  expect(half).toBeLessThan(100)
  show(<Block open={false} />)
  // One animation, not two: the growing was cancelled when the shrinking took over.
  expect([block().getAnimations().length, block().style.overflow]).toEqual([1, 'hidden'])
  // The inline overflow is empty again, not the "hidden" of the interrupted animation.
  await vi.waitFor(() => expect([height(), block().style.overflow]).toEqual([0, '']))
})
