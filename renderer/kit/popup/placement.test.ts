/*
 * Places a popup with PopupPlacement in a page of 800 by 600 and compares where the browser really
 * draws it, in whole pixels. Before each test the body is rebuilt with a scroller, an anchor and a
 * popup; the running placement is kept in stop, so that it ends even when an expectation fails.
 * Most tests first let the opening frames run out, then move something, so that only the mechanism
 * in question can notice it. The usual start is [100, 224]: anchor top 200, its height 20 and a
 * gap of 4.
 */
import { page } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Placement } from '#renderer/kit/core/types.ts'
import { resolveAnchorOption } from './anchoredPlacement.ts'
import { PopupPlacement } from './placement.ts'

const el = (selector: string) => document.querySelector<HTMLElement>(selector)!
const frames = async (count = 1) => {
  // The promise hands its resolve function straight to requestAnimationFrame, so each turn of the
  // loop lasts one frame.
  for (let at = 0; at < count; at++) await new Promise(requestAnimationFrame)
}
const wait = (time: number) => new Promise((done) => setTimeout(done, time))

/** Where the popup really is. */
const at = (popup = el('#popup')) => {
  const { x, y } = popup.getBoundingClientRect()
  return [Math.round(x), Math.round(y)]
}

const anchorStyle = 'position: absolute; left: 100px; top: 200px; width: 80px; height: 20px'
const popupStyle = 'width: 120px; height: 40px; padding: 0; border: 0; box-sizing: border-box'

let stop: Placement | undefined

beforeEach(async () => {
  await page.viewport(800, 600)
  document.body.innerHTML = `<div id="scroller" style="position: absolute; inset: 0; overflow: auto">
      <div id="space" style="height: 2000px"></div><div id="anchor" style="${anchorStyle}"></div>
    </div>
    <div id="popup" style="${popupStyle}"><div id="arrow" style="width: 10px; height: 10px"></div><input></div>`
})
afterEach(() => {
  // Stopping twice does no harm, so tests that stop on their own need not clear the variable.
  stop?.()
  stop = undefined
})

it('follows its anchor in the frame after the page has scrolled', async () => {
  stop = PopupPlacement(el('#anchor'), el('#popup'), {})
  expect(at()).toEqual([100, 224])
  // The work ends after three frames without a change, so five leave it idle and the scroll has to
  // wake it.
  await frames(5)
  el('#scroller').scrollTop = 50
  await frames(2)
  expect(at()).toEqual([100, 174])
})

it('follows a move that only the tree tells of', async () => {
  // Silences the periodic check, which would find the move as well. It must be in place before the
  // placement starts its interval.
  const interval = vi.spyOn(window, 'setInterval').mockReturnValue(0 as never)
  stop = PopupPlacement(el('#anchor'), el('#popup'), {})
  // Outlasts the opening frames and the rest of 100 ms that follows them.
  await wait(200)
  el('#anchor').style.left = '150px'
  await vi.waitFor(() => expect(at()).toEqual([150, 224]))
  interval.mockRestore()
})

it('follows a move that nothing tells of', async () => {
  stop = PopupPlacement(el('#anchor'), el('#popup'), {})
  await wait(200)
  const sheet = new CSSStyleSheet()
  document.adoptedStyleSheets.push(sheet)
  // A rule in an adopted sheet touches no node of the tree; !important lets it win over the inline
  // top. 250 + 20 + 4 gives 274.
  sheet.replaceSync('#anchor { top: 250px !important }')
  await vi.waitFor(() => expect(at()).toEqual([100, 274]))
  // The sheets belong to the document and would survive the new body of the next test.
  document.adoptedStyleSheets = []
})

it('rests while the page changes without moving anything', async () => {
  const anchor = el('#anchor')
  const measured = vi.spyOn(anchor, 'getBoundingClientRect')
  const text = document.body.appendChild(document.createElement('p'))
  stop = PopupPlacement(anchor, el('#popup'), {})
  await wait(200)
  measured.mockClear()
  const began = performance.now()
  // A reply that streams, for half a second.
  for (let frame = 0; frame < 30; frame++) {
    text.append('word ')
    await frames()
  }
  // Half a second allows 500 / 80 + 4, about ten measurements, where one in each of the 30 frames
  // would be far too many.
  expect(measured.mock.calls.length).toBeLessThan((performance.now() - began) / 80 + 4)
  // The last change of a burst counts as well.
  anchor.style.left = '150px'
  // This move may fall into a rest, where it is only noted as missed and looked at once the rest
  // is over.
  await vi.waitFor(() => expect(at()).toEqual([150, 224]))
})

it('ends its own work when nothing changes', async () => {
  stop = PopupPlacement(el('#anchor'), el('#popup'), { arrow: el('#arrow') })
  await frames(8)
  const requested = vi.spyOn(window, 'requestAnimationFrame')
  // Changes inside the popup must not wake the placement, or its own writes to the arrow could
  // keep it running.
  el('#popup input').dispatchEvent(new InputEvent('input', { bubbles: true }))
  el('#popup input').setAttribute('title', 'typing inside wakes nobody')
  await wait(100)
  expect(requested).not.toHaveBeenCalled()
  requested.mockRestore()
})

it('does nothing once it is stopped', async () => {
  let x = 50
  stop = PopupPlacement({ getBoundingClientRect: () => new DOMRect(x, 50, 10, 10) }, el('#popup'), {})
  stop()
  x = 90
  // After stop, place neither computes nor asks for a frame, so the new x of 90 is never taken.
  stop.place()
  await frames(2)
  expect(at()).toEqual([50, 64])
})

it('is placed truly while it grows, and inside whatever is scaled', async () => {
  const popup = el('#popup')
  popup.style.scale = '0.9'
  popup.style.transformOrigin = '0 0'
  // The popup is measured at nine tenths of its size; once the scale is gone it must lie exactly
  // where it belongs.
  stop = PopupPlacement(el('#anchor'), popup, {})
  popup.style.scale = ''
  expect(at()).toEqual([100, 224])
  stop()

  // A transform makes the element the block that fixed children are placed in.
  const scaled = document.body.appendChild(document.createElement('div'))
  scaled.style.cssText = 'position: absolute; left: 30px; top: 10px; transform: scale(0.5); transform-origin: 0 0'
  scaled.append(popup)
  // Lengths inside the scaled block count half on screen: the gap of 10 becomes 5, so 200 + 20 + 5
  // gives 225.
  stop = PopupPlacement(el('#anchor'), popup, { sideOffset: 10 })
  expect(at()).toEqual([100, 225])
  // The sizes are given in the popup's own pixels: 80 on screen is 160 inside, and 800 less 16 for
  // the edges is 784, or 1568 inside.
  expect(popup.style.getPropertyValue('--anchor-width')).toBe('160px')
  expect(popup.style.getPropertyValue('--available-width')).toBe('1568px')
})

it('keeps its place when the anchor goes, and takes it up again when it comes back', async () => {
  const anchor = el('#anchor')
  stop = PopupPlacement(anchor, el('#popup'), {})
  anchor.remove()
  // An anchor out of the document has no place to offer, so the popup stays where it was last put.
  await wait(150)
  expect(at()).toEqual([100, 224])
  document.body.append(anchor)
  anchor.style.top = '100px'
  await vi.waitFor(() => expect(at()).toEqual([100, 124]))
})

it('hears a scroll inside a shadow tree', async () => {
  const host = document.body.appendChild(document.createElement('div'))
  host.style.cssText = 'position: absolute; left: 300px; top: 100px'
  host.attachShadow({
    mode: 'open',
  }).innerHTML = `<div style="height: 100px; width: 100px; overflow: auto"><div style="height: 20px; width: 20px"></div><p style="height: 500px"></p></div>`
  const scroller = host.shadowRoot!.firstElementChild!
  stop = PopupPlacement(scroller.firstElementChild!, el('#popup'), {})
  await wait(100)
  // A scroll event inside a shadow tree does not reach the document, so the anchor's shadow root
  // has to be tracked itself. 100 - 10 + 20 + 4 gives 114.
  scroller.scrollTop = 10
  await frames(2)
  expect(at()).toEqual([300, 114])
})

it('takes a rectangle, and follows whatever tells its own', async () => {
  // Without width and height the rectangle counts as a point: 10 + 0 + 4 gives 14.
  stop = PopupPlacement({ x: 10, y: 20 } as DOMRect, el('#popup'), { side: 'right' })
  expect(at()).toEqual([14, 20])
  stop()
  let x = 50
  stop = PopupPlacement({ getBoundingClientRect: () => new DOMRect(x, 50, 10, 10) }, el('#popup'), {})
  // An anchor that is only a measuring function can't announce a move, so it is still measured in
  // every frame after this pause.
  await wait(200)
  x = 90
  await frames(2)
  expect(at()).toEqual([90, 64])
})

it('points its arrow at the anchor, or says that it can’t', async () => {
  const [popup, arrow, anchor] = [el('#popup'), el('#arrow'), el('#anchor')]
  let shown: HTMLElement | null = null
  stop = PopupPlacement(anchor, popup, () => ({ arrow: shown, align: 'center' }))
  shown = arrow
  // The options are a getter, so the arrow appears in them without notice; follow compares and
  // lays out at once.
  stop.follow()
  // Centred, the popup begins at 80 and the anchor's middle is 140, which is 60 along the edge;
  // half the arrow's 10 comes off.
  expect([arrow.style.left, arrow.dataset.side, arrow.dataset.arrowClamped]).toEqual(['55px', 'bottom', undefined])
  expect(popup.style.getPropertyValue('--transform-origin')).toBe('60px 0px')
  anchor.style.left = '0px'
  anchor.style.width = '10px'
  // The popup is held at 8 while the anchor's middle is at 5, so the arrow would begin at -8. It
  // stops at 6 and is marked as clamped.
  await vi.waitFor(() => expect([arrow.style.left, arrow.dataset.arrowClamped]).toEqual(['6px', '']))
})

it('finds the anchor that a page names', () => {
  const [popup, anchor] = [el('#popup'), el('#anchor')]
  const fallback = () => popup
  expect(resolveAnchorOption(popup, '#anchor', fallback)).toBe(anchor)
  // A selector that finds nothing gives null rather than the fallback, which serves only when no
  // anchor was named. An empty ref gives the corner of the window.
  expect(resolveAnchorOption(popup, '#nothing', fallback)).toBe(null)
  expect(resolveAnchorOption(popup, undefined, fallback)).toBe(popup)
  expect(resolveAnchorOption(popup, { current: anchor }, fallback)).toBe(anchor)
  expect(resolveAnchorOption(popup, { current: null }, fallback)).toEqual({ x: 0, y: 0 })
})
