/*
 * Tests the logic below the components without drawing anything: the toaster and its records, the
 * countdowns, and the functions that arrange the stack. Records are squeezed into short strings,
 * so that one comparison covers all the fields that matter and the order too. The countdowns run
 * on fake timers, so their limits are checked to the millisecond.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createOverlayRegistry } from './overlayRegistry.ts'
import { shownItems, stackLayout, swipeDirectionsFor } from './stack.ts'
import { createToaster, toasterInternals, type ToastRecord } from './toaster.ts'
import { createToastManager } from './toastManager.ts'
import { ToastTimerSet } from './toastTimers.ts'

describe('a toaster', () => {
  // The last number is the version: 1 for a new toast and one more with each update, by which the
  // countdowns know that they must begin again.
  const brief = ({ title, type, duration, priority, version }: ToastRecord) =>
    `${title} ${type} ${duration} ${priority} ${version}`

  it('keeps what an update leaves out, and begins anew what another type changes', () => {
    const toaster = createToaster()
    const id = toaster.loading('Saving', { data: 'mine' })
    expect(toaster.toasts().map(brief)).toEqual(['Saving loading Infinity polite 1'])
    expect(toaster.update(id, { title: 'Saved', type: 'success', description: undefined })).toBe(true)
    expect(toaster.toasts().map(brief)).toEqual(['Saved success 5000 polite 2'])
    expect(toaster.toasts()[0]!.data).toBe('mine')
    // An id that is already there updates its toast instead of adding a second one, hence version
    // 3 and a single record.
    toaster({ id, type: 'error', title: 'Lost' })
    expect(toaster.toasts().map(brief)).toEqual(['Lost error 5000 assertive 3'])
    expect(toaster.update('another', 'No')).toBe(false)
  })

  it('tells how a promise ended', async () => {
    const toaster = createToaster()
    // A timeout of nothing comes after all promise callbacks that are already due.
    const settled = () => new Promise((done) => setTimeout(done))
    toaster.promise(Promise.resolve(3), { loading: 'Sending', success: (count) => `Sent ${count}` })
    toaster.promise(() => Promise.reject(new Error('offline')), {
      loading: 'Asking',
      error: (reason) => ({ title: (reason as Error).message, duration: 9 }),
    })
    // Without a message for success this toast just goes, which is why the list below has only
    // two. They stand newest first.
    toaster.promise(Promise.resolve(), { loading: 'Quietly' })
    await settled()
    expect(toaster.toasts().map(brief)).toEqual(['offline error 9 assertive 2', 'Sent 3 success 5000 polite 2'])
  })

  it('work that fails before it has a promise ends its toast too', async () => {
    const toaster = createToaster()
    // Throws at the call itself, so there is never a promise that could reject.
    const work = () => {
      throw new Error('offline')
    }
    toaster.promise(work, { loading: 'Asking', error: 'Failed' })
    await expect.poll(() => toaster.toasts().map(brief)).toEqual(['Failed error 5000 assertive 2'])
  })

  it('asks before a toast closes', () => {
    const toaster = createToaster()
    const reasons: string[] = []
    const id = toaster('Stay', {
      onDismiss(details) {
        reasons.push(details.reason)
        // Refuses the timeout only. The `dismiss` without an id comes with another reason and gets
        // through.
        if (details.reason === 'timeout') details.cancel()
      },
    })
    expect(toasterInternals(toaster).close(id, 'timeout')).toBe(false)
    toaster.dismiss()
    expect([reasons, toaster.toasts()]).toEqual([['timeout', 'imperative'], []])
  })

  it('asks for a place once, when it has none', () => {
    const overlays = createOverlayRegistry()
    const placed = createToaster({ overlays })
    // Stands for a region on the page. While it is attached, the toaster has no need to ask the
    // overlays for one.
    const detach = toasterInternals(placed).attachRegion(true)
    placed('Here')
    expect(overlays.entries).toEqual([])
    detach()
    placed('Where?')
    placed('Where?')
    // Two toasts without a region, but a single request.
    expect(overlays.entries.map(({ type, data }) => [type, data])).toEqual([['toaster', { toaster: placed }]])
    expect(() => toasterInternals({})).toThrow('Expected a toaster from createToaster().')
  })

  it('takes the notices of pages', () => {
    const { toaster, add, update } = createToastManager()
    const id = add({ title: 'Failed', data: { tone: 'error' } })
    add({ title: 'Done' })
    add({ title: 'Read me', timeout: 0 })
    // The 8000 for errors comes from the manager; a toaster by itself gives them 5000, as the
    // tests above show. The timeout of 0 has become Infinity.
    expect(toaster.toasts().map(brief)).toEqual([
      'Read me default Infinity polite 1',
      'Done default 5000 polite 1',
      'Failed default 8000 assertive 1',
    ])
    // This notice has no tone, so the manager passes no duration. What is undefined leaves the old
    // value, and 8000 stays.
    update(id, { description: 'Twice' })
    expect(toaster.toasts()[2]).toMatchObject({ title: 'Failed', description: 'Twice', duration: 8000 })
  })
})

describe('countdowns', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  const toast = (id: string, more: object = {}) => ({ id, version: 1, duration: 1000, held: false, ...more })
  // Both count as present throughout, so a toast missing from the first argument is waiting, not
  // gone.
  const ids = new Set(['a', 'b'])

  it('wait for everybody who holds them, and go on where they were', () => {
    const closed: string[] = []
    // `push` answers the new length, so this close always succeeds.
    const timers = ToastTimerSet((id) => closed.push(id) > 0)
    timers.update([toast('a'), toast('b', { duration: Number.POSITIVE_INFINITY })], ids)
    vi.advanceTimersByTime(600)
    timers.pause('hover')
    timers.pause('focus')
    timers.resume('hover')
    vi.advanceTimersByTime(5000)
    // 'focus' still holds after 'hover' has let go, and of 1000 ms the first 600 are used up.
    // Rounded, as the clock may give fractions.
    expect([closed, Math.round(timers.remaining('a')!)]).toEqual([[], 400])
    timers.resume('focus')
    vi.advanceTimersByTime(399)
    expect(closed).toEqual([])
    vi.advanceTimersByTime(1)
    expect(closed).toEqual(['a'])
  })

  it('keep the time of a toast that waits for its turn, and begin anew with an update or a refusal', () => {
    let refuses = true
    const close = vi.fn(() => !refuses)
    const timers = ToastTimerSet(close)
    timers.update([toast('a')], ids)
    vi.advanceTimersByTime(700)
    timers.update([toast('b')], ids)
    vi.advanceTimersByTime(500)
    timers.update([toast('a')], ids)
    // 700 and 299 make 999: the 500 ms in which only 'b' showed don't count for 'a'.
    vi.advanceTimersByTime(299)
    expect(close).not.toHaveBeenCalled()
    vi.advanceTimersByTime(1)
    expect(close.mock.calls).toEqual([['a']])
    refuses = false
    // The refused close had already set the count back to 1000; the new version starts it afresh,
    // so 999 ms are not yet enough.
    timers.update([toast('a', { version: 2 })], ids)
    vi.advanceTimersByTime(999)
    expect(close).toHaveBeenCalledTimes(1)
    vi.advanceTimersByTime(1)
    expect(close).toHaveBeenCalledTimes(2)
  })
})

describe('the stack', () => {
  const record = (id: string, order: number) => ({ id, order }) as ToastRecord
  // Writes 'b0' for a toast at place 0 and 'a-' for one that is leaving.
  const ids = (items: ReturnType<typeof shownItems>) =>
    items.map(({ toast, index, leaving }) => `${toast.id}${leaving ? '-' : index}`).join(' ')

  it('shows the newest, and lets the others go and come back', () => {
    const [a, b, c] = [record('a', 1), record('b', 2), record('c', 3)]
    const two = shownItems([b, a], 2, [])
    expect(ids(two)).toBe('b0 a1')
    // 'a' no longer fits within two but stays in the list as leaving, so that its way out can be
    // seen. One newer toast less, and it comes back at place 1.
    const three = shownItems([c, b, a], 2, two)
    expect(ids(three)).toBe('c0 b1 a-')
    expect(ids(shownItems([b, a], 2, three))).toBe('c- b0 a1')
    // What stays as it was is the very same, so that it needn't be drawn again.
    expect(shownItems([b, a], 2, two)[0]).toBe(two[0])
    expect(shownItems([a], -1, [])).toEqual([])
  })

  it('measures each place by the newer ones that stay', () => {
    // 'b' is known only from the items before, so it is leaving. Its 100 counts for nothing: 'a'
    // moves up to 40, right behind 'c', and the total is 40 + 36 = 76.
    const items = shownItems([record('c', 3), record('a', 1)], 3, [{ toast: record('b', 2), index: 1, leaving: false }])
    const heights = new Map([
      ['c', 40],
      ['b', 100],
      ['a', 36],
    ])
    expect(stackLayout(items, heights)).toEqual({
      places: [
        { id: 'c', index: 0, offset: 0 },
        { id: 'a', index: 1, offset: 40 },
      ],
      total: 76,
      front: 40,
    })
  })

  // Right to left swaps only the sideways direction, and a centred toast has none.
  it.each([
    ['bottom', 'end', false, 'down right'],
    ['bottom', 'end', true, 'down left'],
    ['top', 'start', false, 'up left'],
    ['top', 'start', true, 'up right'],
    ['bottom', 'center', false, 'down'],
  ])('%s, %s, right to left %s: goes %s', (side, align, rtl, ways) => {
    expect(swipeDirectionsFor(side, align, rtl).join(' ')).toBe(ways)
  })
})
