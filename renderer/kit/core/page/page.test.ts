/*
 * Checks the page helpers against a live document: chords, announcements, style sheets, shadow
 * trees and the keyboard inset. The chord cases pass the platform in where it matters, so they
 * give the same answer on any machine. Announcements run on fake timers, and the viewport is a
 * plain object whose numbers the test changes before it fires an event. The document is shared:
 * the body is emptied after each test, while style sheets placed in the head stay, so each test
 * uses ids of its own.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { announce, announcerRegion, ensureAnnouncers } from './announce.ts'
import { chordHasModifier, chordHint, eventMatchesChord, keyMatches, normalizeChord } from './chords.ts'
import { activeElementDeep, closestComposed, containsComposed, isOnScrollbar } from './dom.ts'
import { trackKeyboardInset } from './keyboardInset.ts'
import { injectHiddenStyle, injectStyleSheet, setStyleTemporarily } from './styleSheets.ts'

// Emptying the body also detaches the announcer regions, which the module still remembers;
// `isConnected` makes it build new ones in the next test. Real timers come back here, so that a
// failed test doesn't leave the fake ones on.
afterEach(() => {
  document.body.replaceChildren()
  vi.useRealTimers()
})

/**
 * The marks that `chordHint` puts around its text: a left-to-right isolate and its end, which keep
 * "Ctrl+A" in order within right-to-left text.
 */
const isolated = (text: string) => `\u2066${text}\u2069`

describe('chords', () => {
  it.each([
    // written, on Apple, elsewhere, shown on Apple, shown elsewhere
    ['mod+a', 'Meta+A', 'Control+A', '⌘A', 'Ctrl+A'],
    ['shift+cmd+esc', 'Shift+Meta+Escape', 'Shift+Meta+Escape', '⇧⌘⎋', 'Shift+Meta+Esc'],
    ['mod+shift+p', 'Meta+Shift+P', 'Control+Shift+P', '⌘⇧P', 'Ctrl+Shift+P'],
    ['alt+up', 'Alt+ArrowUp', 'Alt+ArrowUp', '⌥↑', 'Alt+Up'],
    ['f6', 'F6', 'F6', 'F6', 'F6'],
  ])('%s', (chord, apple, other, shownApple, shownOther) => {
    expect(normalizeChord(chord, true)).toBe(apple)
    expect(normalizeChord(chord, false)).toBe(other)
    expect(chordHint(chord, true)).toBe(isolated(shownApple))
    expect(chordHint(chord, false)).toBe(isolated(shownOther))
  })

  /** "Ctrl Shift K@KeyK": what is held, what is typed, and the place of the key. */
  function press(text: string) {
    const held = text.split(' ')
    const [key, code] = held.pop()!.split('@')
    const has = (name: string) => held.includes(name)
    return new KeyboardEvent('keydown', {
      key: key || ' ',
      code,
      ctrlKey: has('Ctrl'),
      metaKey: has('Meta'),
      altKey: has('Alt'),
      shiftKey: has('Shift'),
    })
  }

  // The typed letter counts before the place: "y" on KeyZ isn't mod+z. Where Alt turns "a" into
  // "å", the place decides. For "?" an extra Shift is let pass, since some layouts need it to type
  // the sign, but an extra Ctrl is not; F6 allows no extra Shift either.
  it.each([
    ['Ctrl k@KeyK', 'mod+k', false, true],
    ['Meta k@KeyK', 'mod+k', true, true],
    ['Ctrl Shift K@KeyK', 'mod+k', false, false],
    ['Ctrl y@KeyZ', 'mod+z', false, false],
    ['Alt å@KeyA', 'alt+a', true, true],
    ['@Space', 'space', false, true],
    ['Escape@Escape', 'esc', false, true],
    ['Shift ?@Slash', '?', false, true],
    ['Shift ?@Minus', 'shift+?', false, true],
    ['Ctrl ?@Minus', '?', false, false],
    ['F6@F6', 'f6', false, true],
    ['Shift F6@F6', 'f6', false, false],
    ['Meta k@KeyK', 'cmd+k', false, true],
  ])('%s pressed is %s: (Apple %s) %s', (pressed, chord, apple, matches) => {
    expect(eventMatchesChord(press(pressed), chord, apple)).toBe(matches)
  })

  it('knows a key whatever is held, and which chords can not be typing', () => {
    expect(keyMatches(press('Ctrl Shift K@KeyK'), 'k')).toBe(true)
    // A Cyrillic letter on the K key still counts as "k", by its place.
    expect(keyMatches(press('Ctrl л@KeyK'), 'k')).toBe(true)
    // Shift alone doesn't count as a modifier here, because Shift with a letter types a capital.
    expect(['?', 'shift+a', 'mod+a', 'alt+a', 'ctrl+a', 'meta+a'].map(chordHasModifier)).toEqual([
      false,
      false,
      true,
      true,
      true,
      true,
    ])
  })
})

describe('announce', () => {
  it('speaks after 100 ms, joins what is said meanwhile, and says the same words again', () => {
    vi.useFakeTimers()
    ensureAnnouncers(document)
    const region = announcerRegion(document, 'polite')
    announce('Copied')
    vi.advanceTimersByTime(50)
    // Cancels the first timer and starts a new 100 ms, taking "Copied" along. Both texts are thus
    // due at 150 ms, not at 100.
    announce('3 results')
    expect(region.textContent).toBe('')
    vi.advanceTimersByTime(100)
    expect(region.textContent).toBe('Copied 3 results')

    // The earlier texts were dropped when they were written, so this one stands alone. The region
    // is emptied at once, which makes the same words a change again.
    announce('3 results')
    expect(region.textContent).toBe('')
    vi.advanceTimersByTime(100)
    expect(region.textContent).toBe('3 results')
    expect(region.getAttribute('role')).toBe('status')
  })

  it('finds a new region when a page threw the old one away', () => {
    vi.useFakeTimers()
    announcerRegion(document, 'assertive').remove()
    announce('Failed', { priority: 'assertive' })
    vi.advanceTimersByTime(100)
    // Looks in the document, not in a kept region: words written to the detached one would not be
    // found.
    expect(document.querySelector('[role="alert"]')?.textContent).toBe('Failed')
  })
})

describe('style sheets', () => {
  it('are placed once, at the start of the head, in order', () => {
    const seen = vi.fn()
    injectStyleSheet(document, 'ui-sdk-test-a', '.a { color: red }')
    injectStyleSheet(document, 'ui-sdk-test-b', '.b { color: red }')
    const a = document.getElementById('ui-sdk-test-a')!
    expect(a.nextElementSibling?.id).toBe('ui-sdk-test-b')
    const observer = new MutationObserver(seen)
    observer.observe(document.head, { childList: true, subtree: true })
    injectStyleSheet(document, 'ui-sdk-test-a', '.a { color: red }')
    // `takeRecords` hands over the changes before the observer's callback would run. None are
    // there, because the same id with the same text leaves the element untouched.
    expect(observer.takeRecords()).toHaveLength(0)
    injectStyleSheet(document, 'ui-sdk-test-a', '.a { color: blue }')
    expect(a.textContent).toBe('.a { color: blue }')
    observer.disconnect()
  })

  it('keep hidden parts hidden, but for those that the browser may find', () => {
    injectHiddenStyle(document)
    // Among `!important` rules the layered one beats the unlayered one, so the kit's `none` wins
    // over the page's `flex` although `:where` gives it no specificity.
    document.body.innerHTML = `<style>p { display: flex !important }</style>
      <p data-slot="x" hidden></p><p data-slot="x" hidden="until-found"></p><p data-slot="x"></p>`
    const shown = [...document.querySelectorAll('p')].map((el) => getComputedStyle(el).display)
    expect(shown).toEqual(['none', 'flex', 'flex'])
  })

  it('a temporary style gives way to whoever writes the property meanwhile', () => {
    const el = document.createElement('p')
    el.style.setProperty('overflow', 'auto', 'important')
    const undo = setStyleTemporarily(el, 'overflow', 'hidden')
    undo()
    expect([el.style.overflow, el.style.getPropertyPriority('overflow')]).toEqual(['auto', 'important'])
    const late = setStyleTemporarily(el, 'overflow', 'hidden')
    // The value is no longer the "hidden" that was written, so the undo leaves it alone.
    el.style.overflow = 'scroll'
    late()
    expect(el.style.overflow).toBe('scroll')
  })
})

describe('shadow trees', () => {
  it('count as inside what holds their host or their slot', () => {
    document.body.innerHTML = '<section><div id="host"><button>Slotted</button></div></section>'
    const host = document.getElementById('host')!
    // The root must be open: for a closed one `shadowRoot` and `assignedSlot` are null, and the
    // walks below would find no way in or out.
    const root = host.attachShadow({ mode: 'open' })
    root.innerHTML = '<article><slot></slot></article><input>'
    const [article, slotted, input] = [
      root.querySelector('article')!,
      host.querySelector('button')!,
      root.querySelector('input')!,
    ]
    expect(containsComposed(document.querySelector('section'), input)).toBe(true)
    // The button's parent is the host, outside the article; the way leads through its slot, which
    // the article contains.
    expect(containsComposed(article, slotted)).toBe(true)
    expect(containsComposed(article, input)).toBe(false)
    expect(closestComposed(slotted, 'article')).toBe(article)
    // `closest` stops at the shadow root, so the search goes on from the host.
    expect(closestComposed(input, 'section')).toBe(document.querySelector('section'))
    input.focus()
    expect(activeElementDeep(document)).toBe(input)
  })

  it('a point on a scroll bar is told from the text beside it', () => {
    document.body.innerHTML =
      '<div style="position:fixed;left:0;top:0;width:100px;height:50px;border:2px solid;overflow:scroll"><p style="height:500px"></p></div>'
    const el = document.body.firstElementChild as HTMLElement
    // The width left after both 2px borders: with a client width of 85, 104 - 85 - 4 = 15. It is 0
    // where scroll bars lie over the content, and then there is no bar to hit.
    const bar = el.offsetWidth - el.clientWidth - 4
    expect(isOnScrollbar({ clientX: 20, clientY: 20 }, el)).toBe(false)
    // x = 1 lies in the left border, which is neither content nor bar.
    expect(isOnScrollbar({ clientX: 1, clientY: 20 }, el)).toBe(false)
    if (bar > 0) expect(isOnScrollbar({ clientX: el.offsetWidth - 3, clientY: 20 }, el)).toBe(true)
  })
})

it('the covered height follows the viewport, but not a pinch', () => {
  const viewport = Object.assign(new EventTarget(), { height: 600, offsetTop: 0, scale: 1, width: 800 })
  const view = { innerHeight: 600, visualViewport: viewport }
  const el = document.createElement('div')
  // An own property hides the inherited getter, so the tracker finds the made-up window.
  Object.defineProperty(el, 'ownerDocument', { value: { defaultView: view } })
  const around = vi.fn()
  const stop = trackKeyboardInset(el, { before: () => around('before'), after: () => around('after') })
  const inset = () => [el.style.getPropertyValue('--keyboard-inset'), el.hasAttribute('data-keyboard')]
  expect(inset()).toEqual(['0px', false])
  expect(around).not.toHaveBeenCalled()
  // 600 - 0 - 349.6 = 250.4, rounded to 250. This is the first change after the initial value,
  // hence the first call of `before` and `after`.
  Object.assign(viewport, { height: 349.6 }).dispatchEvent(new Event('resize'))
  expect(inset()).toEqual(['250px', true])
  expect(around.mock.calls.flat()).toEqual(['before', 'after'])
  // 300 of 600 would be covered, but scale 2 is above the base scale of 1, kept while both heights
  // were equal, so the inset is 0.
  Object.assign(viewport, { height: 300, scale: 2 }).dispatchEvent(new Event('scroll'))
  expect(inset()).toEqual(['0px', false])
  stop()
  expect(el.style.length).toBe(0)
})
