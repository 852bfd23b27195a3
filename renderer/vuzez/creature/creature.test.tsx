/*
 * Mounts DotPets in a real page and checks when they draw, and when they leave the clock with
 * nothing to wait for. Timers, frames and `performance` are faked, so seconds pass at once and
 * pictures can be counted, while the observers for sight and theme stay real and have to be waited
 * for. A test usually shows creatures, lets time pass with drawnIn() and then asks for the number
 * of pictures and of pending timers. Theme, signal and stillness are shared by the whole page, so
 * they are set up or put back around each test.
 */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { stillMotion } from '#renderer/foundation/page/look/stillMotion.ts'
import { DotPet } from './DotPet.tsx'
import { type CreatureSignal, setVuzezSignal } from './signal.ts'

/**
 * Preparing the canvas clears it once for each picture, so the calls of clearRect count the
 * pictures. The spy still lets the real clearing through.
 */
const clearing = vi.spyOn(CanvasRenderingContext2D.prototype, 'clearRect')

beforeEach(() => {
  vi.useFakeTimers({
    toFake: ['performance', 'setTimeout', 'clearTimeout', 'requestAnimationFrame', 'cancelAnimationFrame'],
  })
  document.documentElement.dataset['theme'] = 'dark'
  // After the creatures have gone
  onTestFinished(() => {
    // Vitest runs these callbacks in reverse order, so this one, registered before those of
    // show(), comes after the unmounting.
    vi.useRealTimers()
    stillMotion.setState({ still: false })
    setVuzezSignal(null)
  })
})

function show(children: ReactNode) {
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  onTestFinished(() => {
    root.unmount()
    place.remove()
  })
  // flushSync puts the canvas in the document before draw() returns, so a test can use it on the
  // next line.
  const draw = (next: ReactNode) => flushSync(() => root.render(next))
  draw(children)
  return { place, draw, canvas: () => place.querySelector('canvas')! }
}

/** Pictures that were drawn while that time passed. */
function drawnIn(ms: number): number {
  // Forgets the pictures drawn before, such as the first one on mounting.
  clearing.mockClear()
  vi.advanceTimersByTime(ms)
  return clearing.mock.calls.length
}

const busy = (kind: string): CreatureSignal => ({ act: 'busy', kind })

test('forty creatures at rest draw nothing and wait for nothing', () => {
  const all = Array.from({ length: 40 }, (_, at) => at)
  show(all.map((at) => <DotPet key={at} size={at % 2 ? 18 : 176} decorative />))
  // Each has drawn its one picture while mounting, and a creature at rest then asks for no more.
  expect(vi.getTimerCount()).toBe(0)
  expect(drawnIn(20_000)).toBe(0)
})

test('one clock moves all that work, fifteen times a second, and none that is too small to see', () => {
  show(
    <>
      <DotPet size={64} signal={busy('reading')} decorative />
      <DotPet size={132} signal={busy('reading')} decorative />
      <DotPet size={18} signal={busy('reading')} decorative />
    </>,
  )
  // The three share one timer. The one of 18 px is below the size at which movement is shown, so
  // it keeps still after its first picture.
  expect(vi.getTimerCount()).toBe(1)
  const drawn = drawnIn(2000)
  // Two moving creatures at 15 pictures a second for 2 seconds make 60 at the most. Waiting for
  // the next frame after each timeout costs some of them.
  expect(drawn).toBeGreaterThan(40)
  expect(drawn).toBeLessThanOrEqual(60)
})

test.each([
  ['needs the person', { act: 'needs' }],
  ['has failed', { act: 'hmm', failed: { id: 'a', kind: 'testing' } }],
] satisfies [string, CreatureSignal][])('one that %s holds its picture after ten seconds', (_, signal) => {
  const { draw } = show(<DotPet size={176} signal={signal} decorative />)
  expect(drawnIn(9000)).toBeGreaterThan(100)
  // Together with the 9 seconds before, this passes the 10 seconds after which a creature holds,
  // and leaves time for the change that follows.
  vi.advanceTimersByTime(2000)
  expect([drawnIn(60_000), vi.getTimerCount()]).toEqual([0, 0])
  // A new activity starts the time anew, so a creature that held moves again.
  draw(<DotPet size={176} signal={busy('editing')} decorative />)
  expect(drawnIn(1000)).toBeGreaterThan(10)
})

test('nothing moves on a page that nobody sees, and all goes on when it is back', () => {
  show(<DotPet size={176} signal={busy('reading')} decorative />)
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  onTestFinished(() => hidden.mockRestore())
  // Replacing the getter fires no event, so the clock has to be told by hand.
  document.dispatchEvent(new Event('visibilitychange'))
  expect([vi.getTimerCount(), drawnIn(1000)]).toEqual([0, 0])
  hidden.mockReturnValue(false)
  document.dispatchEvent(new Event('visibilitychange'))
  expect(drawnIn(1000)).toBeGreaterThan(10)
})

test('nothing moves where it is scrolled away', async () => {
  const { place } = show(<DotPet size={176} signal={busy('reading')} decorative />)
  place.style.cssText = 'position: fixed; top: -500px'
  // The real IntersectionObserver reports this, which takes real time.
  await vi.waitUntil(() => vi.getTimerCount() === 0)
  expect(drawnIn(1000)).toBe(0)
  place.style.cssText = ''
  await vi.waitUntil(() => drawnIn(100) > 0)
})

test('one that holds still takes its check mark off, and follows the theme', async () => {
  stillMotion.setState({ still: true })
  const { canvas } = show(<DotPet size={132} signal={{ act: 'done' }} decorative />)
  const check = canvas().toDataURL()
  // The check mark goes by a timeout of DONE_GLYPH_MS plus 16 ms, outside the clock's pace. These
  // two lines expect that moment between 2600 and 2700 ms.
  expect(drawnIn(2600)).toBe(0)
  expect(drawnIn(100)).toBe(1)
  const body = canvas().toDataURL()
  expect(body).not.toBe(check)
  expect([drawnIn(10_000), vi.getTimerCount()]).toEqual([0, 0])
  document.documentElement.dataset['theme'] = 'light'
  // The MutationObserver answers after the attribute has changed, so the new colours aren't there
  // at once.
  await vi.waitUntil(() => canvas().toDataURL() !== body)
})

test('small ones say with a badge what large ones turn into', () => {
  setVuzezSignal({ act: 'busy', kind: 'memory' })
  const { place } = show(
    <>
      <DotPet size={18} label="Otto" />
      <DotPet size={176} label="Otto" />
      <DotPet size={52} label="Otto" restOnly />
    </>,
  )
  const badges = [...place.querySelectorAll('[data-vuzez-activity-glyph]')].map((badge) => badge.outerHTML)
  expect(badges).toHaveLength(1)
  // The badge bears the name of the form, not of the signal's kind: "memory" has become
  // "remembering".
  expect(badges[0]).toContain('data-vuzez-activity-glyph="remembering" data-family="violet"')
  const forms = [...place.querySelectorAll('canvas')].map(({ dataset }) => dataset['creatureForm'])
  // Only the large canvas changes its form. The small one leaves it to its badge, and `restOnly`
  // ignores the signal.
  expect(forms).toEqual(['rest', 'remembering', 'rest'])
})

test('a petted creature wakes for a moment', () => {
  const onPet = vi.fn()
  const { canvas } = show(<DotPet size={120} interactive onPet={onPet} label="Otto" />)
  // It must bubble, since React listens at the root and not on the canvas.
  canvas().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, button: 0 }))
  expect(onPet).toHaveBeenCalledOnce()
  expect(drawnIn(2000)).toBeGreaterThan(20)
  // By now 4 seconds have passed since the petting, more than the 2.4 for which it keeps a
  // creature awake.
  vi.advanceTimersByTime(2000)
  expect([drawnIn(5000), vi.getTimerCount()]).toEqual([0, 0])
})
