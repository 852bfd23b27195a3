/*
 * Runs the scroll area in a real browser with its style sheet, because layout, observers and
 * scroll events decide the results. Each test renders into a fresh root, waits some frames for the
 * measuring to settle, and then reads attributes, custom properties and scroll offsets from the
 * parts found by `data-slot`. Pointer and wheel events are made by hand and scroll nothing
 * themselves, so tests that need the content moved set `scrollTop` too. Rendering again in one
 * test updates the same tree, which is how content grows here.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  ScrollArea,
  ScrollAreaContent,
  ScrollAreaRoot,
  ScrollAreaScrollToEnd,
  ScrollAreaViewport,
  ScrollBar,
} from './ScrollArea.tsx'

let root: Root
/**
 * `flushSync` has the elements in the document on return. Under StrictMode a development build of
 * React runs effects twice, so binding, cleaning up and binding again are exercised as well.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
// Unmounting comes first, so that cleanups still find their elements in the document.
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

/**
 * A scroll or a resize only schedules the measuring, so its result can't be read in the same task.
 */
const frames = async (count = 3) => {
  for (let at = 0; at < count; at++) await new Promise((done) => requestAnimationFrame(done))
}
const get = (slot: string, within: ParentNode = document) =>
  within.querySelector<HTMLElement>(slot ? `[data-slot="scroll-area-${slot}"]` : '[data-slot="scroll-area"]')!
const viewport = () => get('viewport')
/**
 * Listeners run before this returns, so whatever they do at once can be checked on the next line.
 */
const point = (type: string, el: Element, clientX: number, clientY: number, extra: PointerEventInit = {}) =>
  el.dispatchEvent(
    new PointerEvent(type, {
      bubbles: true,
      cancelable: true,
      isPrimary: true,
      pointerId: 1,
      pointerType: 'mouse',
      buttons: type === 'pointerup' ? 0 : 1,
      clientX,
      clientY,
      ...extra,
    }),
  )

/** 200 px of 1000, so that a pixel of the thumb is five of the content. */
const Tall = ({ height = 1000, children }: { height?: number; children?: ReactNode }) => (
  <div style={{ height }}>{children}</div>
)
const area = { height: 200, width: 200 }

describe('bars', () => {
  const showTall = async () => {
    show(
      <div style={{ ...area, display: 'grid' }}>
        <ScrollArea viewportLabel="Log">
          <Tall />
        </ScrollArea>
      </div>,
    )
    await frames()
  }

  it('leave content alone that fits, and make a region reachable that scrolls', async () => {
    show(
      <ScrollArea>
        <Tall height={20} />
      </ScrollArea>,
    )
    await frames()
    expect([viewport().hasAttribute('tabindex'), getComputedStyle(get('scrollbar')).display]).toEqual([false, 'none'])
    expect(get('').hasAttribute('data-at-end')).toBe(true)

    await showTall()
    await userEvent.tab()
    await expect.element(page.getByRole('region', { name: 'Log' })).toHaveFocus()
    // A track of the full 200 would give 40. The inside of the track is a little shorter: about
    // 195 * 0.2 = 39.
    expect(get('thumb').offsetHeight).toBeCloseTo(39, 0)
  })

  it('follow the scroll position, and Escape takes a pull back', async () => {
    await showTall()
    viewport().scrollTop = 400
    await frames()
    expect(Number.parseFloat(get('').style.getPropertyValue('--scroll-area-progress-y'))).toBe(0.5)
    expect(get('scrollbar').hasAttribute('data-visible')).toBe(true)

    const thumb = get('thumb')
    point('pointerdown', thumb, 195, 100)
    point('pointermove', thumb, 195, 120)
    await frames()
    // A pull of 20 moves the content by about 100, from 400 to some 500; 480 leaves room for the
    // exact length of the track.
    expect(viewport().scrollTop).toBeGreaterThan(480)
    expect(get('').querySelector('[data-dragging]')).not.toBeNull()
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    expect(viewport().scrollTop).toBe(400)

    // Pulling up by 80 asks for at least 400 back, which ends at 0.
    point('pointerdown', thumb, 195, 100)
    point('pointermove', thumb, 195, 20)
    point('pointerup', thumb, 195, 20)
    await frames()
    expect([viewport().scrollTop, get('').querySelector('[data-dragging]')]).toEqual([0, null])
  })

  it('page while the track is held, until the thumb has come to the pointer', async () => {
    await showTall()
    const { left, top } = get('scrollbar').getBoundingClientRect()
    point('pointerdown', get('scrollbar'), left + 5, top + 100)
    // One page is 200 * 0.875 = 175. The thumb then ends near 73, still before the pointer at 100,
    // so a second page follows.
    expect(viewport().scrollTop).toBe(175)
    await vi.waitFor(() => expect(viewport().scrollTop).toBe(350))
    // At 350 the thumb reaches from about 68 to 107 and covers the pointer; the wait shows that no
    // third page comes.
    await new Promise((done) => setTimeout(done, 150))
    expect(viewport().scrollTop).toBe(350)
    point('pointerup', get('scrollbar'), left + 5, top + 100)

    // With Alt the thumb jumps to the point instead of paging. 190 is nearer to the end than half
    // a thumb, so the content goes all the way to 800.
    point('pointerdown', get('scrollbar'), left + 5, top + 190, { altKey: true })
    point('pointerup', get('scrollbar'), left + 5, top + 190)
    expect(viewport().scrollTop).toBe(800)
  })

  it('count from the right in text that runs from right to left', async () => {
    show(
      <div dir="rtl" style={{ ...area, display: 'grid' }}>
        <ScrollArea horizontal>
          <div style={{ width: 1000, height: 50 }} />
        </ScrollArea>
      </div>,
    )
    await frames()
    // Here `scrollLeft` runs from 0 down to -800, so -400 is half the way.
    viewport().scrollLeft = -400
    await frames()
    const bar = document.querySelector<HTMLElement>(
      '[data-slot="scroll-area-scrollbar"][data-orientation="horizontal"]',
    )!
    expect(get('').style.getPropertyValue('--scroll-area-progress-x')).toBe('0.5')
    expect(Number.parseFloat(bar.style.getPropertyValue('--scroll-area-thumb-offset'))).toBeLessThan(-70)

    point('pointerdown', get('thumb', bar), 100, 195)
    // A pull to the left leads onward in this direction: 20 px add about 100 to the distance from
    // the right.
    point('pointermove', get('thumb', bar), 80, 195)
    point('pointerup', get('thumb', bar), 80, 195)
    await frames()
    expect(viewport().scrollLeft).toBeLessThan(-480)
  })
})

describe('growing content', () => {
  const showLog = async (height: number, inner?: ReactNode) => {
    show(
      <ScrollAreaRoot stickToEnd style={{ width: 200 }}>
        <ScrollAreaViewport style={{ height: 200 }}>
          <ScrollAreaContent>
            <Tall height={height}>{inner}</Tall>
          </ScrollAreaContent>
        </ScrollAreaViewport>
        <ScrollBar orientation="vertical" />
        <ScrollAreaScrollToEnd>Newest</ScrollAreaScrollToEnd>
      </ScrollAreaRoot>,
    )
    await frames()
  }
  const left = () => viewport().scrollHeight - viewport().clientHeight - viewport().scrollTop
  const wheel = (el: Element, deltaY: number) => el.dispatchEvent(new WheelEvent('wheel', { deltaY, bubbles: true }))

  it('keeps its end in view until the person goes up, and again from the end on', async () => {
    await showLog(500)
    expect(left()).toBe(0)
    await showLog(800)
    expect(left()).toBe(0)
    expect(get('scroll-to-end').inert).toBe(true)

    // The wheel event tells that the person goes up; the next line does the scrolling the browser
    // would have done.
    wheel(viewport(), -50)
    viewport().scrollTop -= 50
    await frames()
    await showLog(1000)
    // The end was at 600 and the person stands at 550. With 1000 of content the end is at 800, and
    // 250 remain.
    expect(left()).toBe(250)
    viewport().scrollTop += 250
    await frames()
    await showLog(1200)
    expect(left()).toBe(0)
  })

  it('waits while a mouse button is held, and when a list inside takes the wheel', async () => {
    await showLog(500)
    point('pointerdown', viewport(), 10, 10)
    await showLog(700)
    // The content grew by 200 while the button was down, and nothing followed it.
    expect(left()).toBe(200)
    point('pointerup', viewport(), 10, 10)
    // No frame is awaited: letting go catches up at once.
    expect(left()).toBe(0)

    const list = (
      <div id="list" style={{ height: 50, overflow: 'auto' }}>
        <Tall />
      </div>
    )
    await showLog(700, list)
    // The inner list needs room above it; at 0 the same wheel would count for the outer viewport
    // and leave the end.
    document.querySelector('#list')!.scrollTop = 100
    wheel(document.querySelector('#list')!, -50)
    await showLog(900, list)
    expect(left()).toBe(0)
  })

  it('has a button back to the end, which hands the focus on before it goes', async () => {
    await showLog(1000)
    wheel(viewport(), -50)
    viewport().scrollTop = 100
    await frames()
    const button = page.getByRole('button', { name: 'Newest' })
    button.element().focus()
    await userEvent.keyboard('{Enter}')
    // Checked before the way to the end is over: the focus must have moved before the button turns
    // inert.
    expect(document.activeElement).toBe(viewport())
    await vi.waitFor(() => expect(left()).toBeLessThan(1))
    expect(get('scroll-to-end').inert).toBe(true)
  })
})
