/*
 * Checks the focus modules in a real browser, because they depend on trusted events, computed
 * styles and running animations. Each test writes its own markup into the body, acts on it through
 * `userEvent` or direct DOM calls, and reads the result from the page. The markup is emptied after
 * each test, but the modules' document listeners and counters live on from one test to the next,
 * so a test first brings them into the state it needs.
 */
import { userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { asAskedThen, personWaits } from '#renderer/foundation/page/personWaits.ts'
import { createDomOrderedRegistry, sortByDocumentOrder } from './documentOrder.ts'
import {
  ensureModalityTracking,
  focusQuietly,
  isKeyboardFocusVisible,
  modalityOfEvent,
  trackInputModality,
} from './modality.ts'
import {
  hasFocusableDescendant,
  isTabbable,
  keepTabStop,
  nextTabbableAfter,
  positiveTabOrder,
  tabbablesIn,
} from './tabbing.ts'
import { startEnterTransition, startExitTransition, transitionTimeMs } from './transitions.ts'

const show = (html: string) => {
  document.body.innerHTML = html
}
const el = (selector: string) => document.querySelector<HTMLElement>(selector)!
const ids = (list: Iterable<Element>) => [...list].map(({ id }) => id).join(' ')
/**
 * A transition starts only from a style that the element already had, so tests let a frame pass
 * before they change it.
 */
const frame = () => new Promise(requestAnimationFrame)
/**
 * Mutation observers report in a microtask, so after one task they have been heard.
 */
const task = () => new Promise((done) => setTimeout(done))

afterEach(() => show(''))

describe('what comes late', () => {
  it.each<[string, boolean, () => unknown]>([
    ['nothing', true, () => {}],
    ['a dialog that closes by itself', true, () => el('#field').focus()],
    ['a key where they are', true, () => userEvent.keyboard('{ArrowDown}{Shift}')],
    ['a second press on what they have pressed', true, () => userEvent.click(el('#asked'))],
    ['a press elsewhere', false, () => userEvent.click(el('#field'))],
    ['Tab', false, () => userEvent.keyboard('{Tab}')],
    ['a command whose palette is still to come', false, () => userEvent.keyboard('{Control>}k{/Control}')],
    ['a key that opens something', false, () => userEvent.keyboard('{Escape}').then(() => el('#field').focus())],
  ])('after %s, takes the focus: %s', async (_, takes, act) => {
    show('<button id="asked">Open</button><input id="field"><input id="late">')
    await userEvent.click(el('#asked'))
    // Noted after the click, so the click's own press and focus are already counted and don't tell
    // against the person.
    const stillWaits = personWaits()
    // Say the count stands at 4. A press elsewhere raises it to 5 and the focus that follows marks
    // 5 as gone on, which is past 4: no more waiting. A press on the same button also gives 5, but
    // no focus moves and nothing is marked. A focus that moves by itself marks 4, which is still
    // allowed.
    await act()
    // It may be asked for once more on the way.
    asAskedThen(stillWaits, () => personWaits()() && el('#late').focus())
    expect(document.activeElement === el('#late')).toBe(takes)
  })

  it('leaves alone who writes on in their field', async () => {
    show('<input id="field">')
    el('#field').focus()
    const stillWaits = personWaits()
    // The key itself only raises the count; the `beforeinput` after it marks the person as gone
    // on, although the focus has not moved.
    await userEvent.keyboard('a')
    expect(stillWaits()).toBe(false)
  })
})

describe('how the person last acted', () => {
  // Listening begins in a microtask, which is over before the test body runs. Once installed,
  // further calls do nothing.
  beforeEach(() => ensureModalityTracking())

  it('is told by the click itself', async () => {
    show('<button>Go</button>')
    const heard: string[] = []
    el('button').addEventListener('click', (event) => heard.push(modalityOfEvent(event)))
    await userEvent.click(el('button'))
    // WebKit doesn't focus a button that is clicked, and the keys below must land on it.
    el('button').focus()
    await userEvent.keyboard('{Enter}')
    await userEvent.keyboard(' ')
    el('button').click()
    // A mouse click has a `detail` above 0. Enter and Space make clicks with 0, which count as
    // keyboard because the key was noted on the same button in that task. Space clicks on release,
    // hence the listener for `keyup`. A click from script isn't trusted.
    expect(heard).toEqual(['mouse', 'keyboard', 'keyboard', 'programmatic'])
  })

  it('is the keyboard after a key, but not after a chord or a lone modifier', async () => {
    show('<button>Go</button><input>')
    await userEvent.click(el('button'))
    await userEvent.keyboard('{Control>}c{/Control}')
    await userEvent.keyboard('{Shift}')
    expect([modalityOfEvent(), isKeyboardFocusVisible()]).toEqual(['mouse', false])
    // Tab is the one key that counts even with a modifier held.
    await userEvent.keyboard('{Tab}')
    expect([modalityOfEvent(), isKeyboardFocusVisible()]).toEqual(['keyboard', true])
  })

  it('is not the keyboard for a focus that the kit moves or that comes back with the window', async () => {
    show('<button>Go</button>')
    await userEvent.keyboard('{Tab}')
    const seen: boolean[] = []
    el('button').addEventListener('focus', () => seen.push(isKeyboardFocusVisible()))
    // Focusing what already has the focus fires no event, so a blur goes before each attempt.
    el('button').blur()
    focusQuietly(el('button'))
    el('button').blur()
    // Stands for the person leaving the window. The mark stays until the next key or press, so the
    // focus below isn't taken for the keyboard's.
    window.dispatchEvent(new FocusEvent('blur'))
    el('button').focus()
    el('button').blur()
    // A plain key clears that mark, and the last focus counts as the keyboard's again.
    await userEvent.keyboard('a')
    el('button').focus()
    expect(seen).toEqual([false, false, true])
  })

  it('marks a list, which a shaking hand does not change', () => {
    show('<ul></ul>')
    const list = el('ul')
    const stop = trackInputModality(list, 'keyboard')
    const move = (clientX: number) => list.dispatchEvent(new PointerEvent('pointermove', { clientX }))
    // Each move is measured from the one before, not from the start. The first only sets the
    // position, and steps of exactly 2 pixels are not enough.
    for (const x of [100, 102, 104, 102, 100]) move(x)
    expect(list.dataset.modality).toBe('keyboard')
    // From 100 to 103 is 3 pixels, which is over the limit.
    move(103)
    expect(list.dataset.modality).toBe('pointer')
    list.dispatchEvent(new KeyboardEvent('keydown', { key: 'c', ctrlKey: true }))
    expect(list.dataset.modality).toBe('pointer')
    list.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown' }))
    expect(list.dataset.modality).toBe('keyboard')
    stop()
    expect(list.hasAttribute('data-modality')).toBe(false)
  })
})

describe('document order', () => {
  it.each([3, 15, 16, 60])('of %i elements', (count) => {
    show(`<ul>${Array.from({ length: count }, (_, at) => `<li id="n${at}"><i></i></li>`).join('')}</ul>`)
    const entries = [...document.querySelectorAll('li')].map((li) => ({ el: li as HTMLElement }))
    // Sorting ids as text puts n10 before n2, so from 15 elements on the reversed list is truly
    // mixed and not just the page order backwards.
    const mixed = entries.toSorted((a, b) => a.el.id.localeCompare(b.el.id)).reverse()
    expect(sortByDocumentOrder(mixed)).toEqual(entries)
  })

  it('is kept through moves, additions, replacements and a remount of the same entry', () => {
    show(`<ul>${Array.from({ length: 20 }, (_, at) => `<li id="${at}"></li>`).join('')}</ul>`)
    const registry = createDomOrderedRegistry<{ key: string; el: HTMLElement }>()
    const items = [...document.querySelectorAll('li')].map((li) => ({ key: li.id, el: li }))
    // Added last to first, so `removers[0]` belongs to `items[19]`.
    const removers = items.toReversed().map((item) => registry.add(item))
    const order = () => registry.list().map(({ key }) => key)
    const inPage = () => [...document.querySelectorAll('li')].map(({ id }) => id)
    expect(order()).toEqual(inPage())
    // While nothing has changed, the very same array comes back, so callers can compare by
    // identity.
    expect(registry.list()).toBe(registry.list())

    // The page moves the element without telling the registry, which has to notice by itself.
    el('ul').prepend(items[12]!.el)
    expect(order()).toEqual(inPage())

    const late = document.createElement('li')
    late.id = 'late'
    items[5]!.el.after(late)
    const removeLate = registry.add({ key: 'late', el: late })
    expect(order()).toEqual(inPage())

    removers[0]!()
    registry.add(items[19]!)
    expect(order()).toEqual(inPage())

    removeLate()
    late.remove()
    expect(order()).toEqual(inPage())
  })
})

describe('what Tab reaches', () => {
  it('skips what is disabled, inert, hidden, or another radio button of the group', () => {
    show(`
      <a id="a" href="#">a</a><a id="b">no address</a><button id="c" disabled></button>
      <fieldset disabled><input id="d"></fieldset><div inert><button id="e"></button></div>
      <button id="f" style="visibility:hidden"></button><div hidden><button id="g"></button></div>
      <div id="h" tabindex="-1"></div><div id="i" tabindex="0">i</div>
      <form><input type="radio" name="x" id="j"><input type="radio" name="x" id="k" checked></form>
      <form><input type="radio" name="x" id="l"><input type="radio" name="x" id="m" checked disabled></form>
      <p id="n" contenteditable>n</p>`)
    // Radio buttons are grouped by form as well as name, so k silences j but not l. In the second
    // form the checked m is disabled and can't be reached, so l keeps its place. The browser may
    // report -1 for n, which is counted as 0.
    expect(ids(tabbablesIn(document.body))).toBe('a i k l n')
    expect(isTabbable(el('#j'))).toBe(false)
  })

  it('goes on behind a trigger as if its popup were not there', () => {
    show(
      `<div id="t" tabindex="0"><button id="in">x</button></div><div id="p"><button id="q">x</button></div><button id="z">x</button>`,
    )
    // The button inside the trigger and the one inside the popup are both passed over.
    expect(nextTabbableAfter(el('#t'), el('#p'))?.id).toBe('z')
  })

  it('puts first what asks for it', () => {
    show('<button id="a">a</button><button id="b" tabindex="2">b</button><button id="c" tabindex="1">c</button>')
    expect(ids(positiveTabOrder(tabbablesIn(document.body), document.body))).toBe('c b')
  })

  it('keeps a region reachable only while nothing inside is', async () => {
    show('<div id="own" tabindex="5"></div><div id="r"><button>x</button></div>')
    const region = el('#r')
    let overflows = true
    const kept = keepTabStop(region, () => overflows)
    expect(region.getAttribute('tabindex')).toBe(null)
    // A change of `disabled` is observed, so the region is searched again without a call to
    // `check`.
    region.querySelector('button')!.disabled = true
    await task()
    expect(region.getAttribute('tabindex')).toBe('0')
    overflows = false
    // Nothing observes the condition, so whoever changes it has to call this. The `0` may be
    // removed because the kit remembers having written it.
    kept.check()
    expect(region.getAttribute('tabindex')).toBe(null)
    kept.stop()

    const own = keepTabStop(el('#own'), () => true)
    // The 5 was written by the page, so it is left alone even though the condition holds and
    // nothing inside can be focused.
    expect(el('#own').getAttribute('tabindex')).toBe('5')
    own.stop()

    // Inertness on the root itself is not counted against what is inside; only that of an element
    // between root and button is.
    region.inert = true
    region.querySelector('button')!.disabled = false
    expect(hasFocusableDescendant(region)).toBe(true)
  })

  it('keeps the stop of a region whose new button is inert, or gone again', async () => {
    show('<div id="r"></div>')
    const region = el('#r')
    const kept = keepTabStop(region, () => true)
    // Judged from the added div alone, the button would count, since the div is then the root.
    // Only the new search from the region finds it inert.
    region.innerHTML = '<div inert><button>x</button></div>'
    await task()
    expect(region.getAttribute('tabindex')).toBe('0')
    // The record still lists the button as added, but by the time it is read the button has gone.
    region.appendChild(document.createElement('button')).remove()
    await task()
    expect(region.getAttribute('tabindex')).toBe('0')
    kept.stop()
  })
})

describe('arriving and leaving', () => {
  // Long enough for a busy machine; the tests themselves say when an animation is over.
  const style = `<style>
    #x { transition: opacity 10s linear; }
    #x:is([data-starting-style], [data-ending-style]) { opacity: 0; }
    @keyframes turn { to { rotate: 1turn } }
    .endless { animation: turn 50ms linear infinite; }
  </style>`
  const finish = () => {
    for (const animation of el('#x').getAnimations()) animation.finish()
  }

  it('starts from the starting style and tells when all is still', async () => {
    show(`${style}<div id="x">x</div>`)
    await frame()
    const done = vi.fn(() => getComputedStyle(el('#x')).opacity)
    startEnterTransition(el('#x'), done)
    // Setting the starting style begins a 10 s fade from 1 to 0, which is finished on the spot.
    // Otherwise the opacity would still be close to 1 here.
    expect(getComputedStyle(el('#x')).opacity).toBe('0')
    await vi.waitFor(() => expect(el('#x').hasAttribute('data-starting-style')).toBe(false))
    expect(done).not.toHaveBeenCalled()
    finish()
    await vi.waitFor(() => expect(done).toHaveReturnedWith('1'))
  })

  it('leaves at once where nothing moves', () => {
    show('<div id="x">x</div>')
    const done = vi.fn()
    startExitTransition(el('#x'), done)
    expect(done).toHaveBeenCalledOnce()
    // With no animations the wait ends within the call, and the element is put back before the
    // callback hears of it.
    expect([el('#x').inert, el('#x').hasAttribute('data-ending-style')]).toEqual([false, false])
  })

  it('stays as it left until whoever waited has taken it away', async () => {
    show(`${style}<div id="x">x</div>`)
    await frame()
    const done = vi.fn(() => [el('#x').inert, getComputedStyle(el('#x')).opacity].join())
    startExitTransition(el('#x'), done)
    finish()
    // The callback runs while the element is still inert and faded out. Two frames later it is put
    // back, which leaves time to remove it.
    await vi.waitFor(() => expect(done).toHaveReturnedWith('true,0'))
    await vi.waitFor(() => expect(el('#x').inert).toBe(false))
  })

  it('ends although something inside never stops', async () => {
    show(`${style}<div id="x" style="transition: none"><i class="endless">x</i></div>`)
    await frame()
    const done = vi.fn()
    startExitTransition(el('#x'), done)
    // An endless animation never settles and counts as 0 ms remaining, so the limit of 0 + 50 ms
    // ends the wait. The inline `transition: none` keeps the 10 s out of that sum.
    await vi.waitFor(() => expect(done).toHaveBeenCalledOnce())
  })

  it('turns round where it is when it opens again on its way out', async () => {
    show(`${style}<div id="x">x</div>`)
    await frame()
    const left = vi.fn()
    startExitTransition(el('#x'), left)
    const [fading] = el('#x').getAnimations()
    // Halfway through a linear 10 s fade, so the opacity is 0.5.
    fading!.currentTime = 5000
    // Ends the exit first, which lifts the inertness and cancels its wait, so `left` is never
    // called. As a transition is running, the new one isn't finished at once and goes on from 0.5.
    startEnterTransition(el('#x'))
    expect(Number(getComputedStyle(el('#x')).opacity)).toBeCloseTo(0.5, 1)
    expect(el('#x').inert).toBe(false)
    await vi.waitFor(() => expect(el('#x').hasAttribute('data-starting-style')).toBe(false))
    finish()
    expect(getComputedStyle(el('#x')).opacity).toBe('1')
    expect(left).not.toHaveBeenCalled()
  })

  // Each time is paired with its own delay and the longest sum wins: 200 + 50 beats 100. A
  // negative sum gives 0, repeats multiply the duration (100 * 3 + 20 = 320), and `infinite`
  // doesn't parse as a number, so it counts once.
  it.each([
    ['transition: a 100ms, b 0.2s 50ms', 250],
    ['transition: a 1s -2s', 0],
    ['animation: turn 100ms 3 20ms', 320],
    ['animation: turn 1s infinite', 1000],
    ['', 0],
  ])('%s lasts %i ms', (css, time) => {
    show(`<div id="x" style="${css}"></div>`)
    expect(transitionTimeMs(getComputedStyle(el('#x')))).toBeCloseTo(time)
  })
})
