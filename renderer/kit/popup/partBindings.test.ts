/*
 * Exercises the part helpers in a browser page: list entries and flags in a store, shortcut
 * bindings, accessible names and roles, and what lets any element act as a button. DOM cases put
 * markup into the body with show and hand the element with the id "it" to a helper. Store cases
 * make their calls in one turn and read the result only after settled, because the writes are
 * gathered. The shortcut case fires the binding's listener by hand.
 */
import { userEvent } from 'vitest/browser'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createPrimitiveStore } from '#renderer/kit/core/state/store.ts'
import { accessibleName, implicitRole } from './accessibleName.ts'
import { buttonLikeAttrs, buttonLikeKeydown, buttonLikeKeyup, elementKind, opensElsewhere } from './buttonLike.ts'
import { bindShortcut } from './partShortcuts.ts'
import { pushStoreListEntry, raiseStoreFlag, settleTitledFlag } from './storeBindings.ts'

/**
 * Resolves in a later task, after the microtasks queued so far have run.
 */
const settled = () => new Promise((done) => setTimeout(done))
/**
 * Replaces the whole body, so an element from an earlier call is detached. The markup must hold an
 * element with the id "it", or null is returned in spite of the type.
 */
const show = (html: string) => {
  document.body.innerHTML = html
  return document.querySelector<HTMLElement>('#it')!
}
afterEach(() => document.body.replaceChildren())

it('parts that come and go together reach the store in one write', async () => {
  const store = createPrimitiveStore<Record<string, unknown>>({ list: [], titled: null, open: false })
  const told = vi.fn()
  store.subscribe(told)
  const releaseA = pushStoreListEntry(store, 'list', 'a')
  // Equal values are separate entries: both stay in the list, and releasing the first one later
  // takes away just one of them.
  pushStoreListEntry(store, 'list', 'a')
  // The second pair of parentheses releases the entry in the turn that added it, so it must not
  // show up in the list.
  pushStoreListEntry(store, 'list', 'gone')()
  raiseStoreFlag(store, 'open')
  // Nothing has raised this flag, so null, which means not yet known, settles to false.
  settleTitledFlag(store, 'titled')
  await settled()
  expect(store.get()).toEqual({ list: ['a', 'a'], titled: false, open: true })
  // Two lasting entries, one withdrawn and two flags, yet the subscriber hears of a single change.
  expect(told).toHaveBeenCalledTimes(1)
  releaseA()
  await settled()
  expect(store.get().list).toEqual(['a'])
})

it('a title that is there first is not taken for none', async () => {
  const store = createPrimitiveStore<Record<string, unknown>>({ titled: null })
  raiseStoreFlag(store, 'titled')
  // Settling comes after raising here and must leave the flag true.
  settleTitledFlag(store, 'titled')
  await settled()
  expect(store.get().titled).toBe(true)
})

it('a shortcut moves with its chord', async () => {
  let chord: string | undefined = 'mod+k'
  let update!: () => void
  const run = vi.fn()
  const unbind = bindShortcut(
    () => chord,
    run,
    {},
    (listener) => {
      // Stands in for a real subscription: it keeps the binding's own update function, so the test
      // decides when the chord is read again.
      update = listener
      return () => {}
    },
  )
  const press = async (next: string | undefined) => {
    chord = next
    update()
    // Both letters are pressed each time, which shows that the new chord works and also that the
    // old one was given up.
    await userEvent.keyboard('{Control>}kj{/Control}')
    // Emptying the recorded calls lets each press report only its own keys, and leaves none behind
    // for the last expectation.
    return run.mock.calls.splice(0).map(([event]) => event.key)
  }
  expect(await press('mod+k')).toEqual(['k'])
  expect(await press('mod+j')).toEqual(['j'])
  // An empty chord releases the old one and registers nothing in its place.
  expect(await press('')).toEqual([])
  // A chord is registered again first; otherwise the silence after unbind would prove nothing.
  chord = 'mod+k'
  update()
  unbind()
  await userEvent.keyboard('{Control>}k{/Control}')
  expect(run).not.toHaveBeenCalled()
})

describe('a screen reader calls', () => {
  // Each row holds a title, the markup and the expected name. Labelling ids count in the order of
  // the attribute, not of the document, and may point at hidden elements. An element that names
  // itself is read once, so the lookup ends.
  it.each([
    ['a button by its words', '<button id="it">  Save\n all </button>', 'Save all'],
    ['an icon button by the icon’s label', '<button id="it"><svg aria-label="Close"></svg></button>', 'Close'],
    ['an icon button by the icon’s title', '<button id="it"><svg><title>Close</title></svg></button>', 'Close'],
    ['a link by its title when it has no words', '<a id="it" href="#" title="Home"></a>', 'Home'],
    ['anything by its label, first', '<button id="it" aria-label="Send">Go</button>', 'Send'],
    [
      'by other elements, in their order',
      '<b id="b">two</b><b id="a" hidden>one</b><p id="it" aria-labelledby="a b"></p>',
      'one two',
    ],
    [
      'what labels itself and others without end',
      '<button id="it" aria-labelledby="it x">me</button><b id="x">too</b>',
      'me too',
    ],
    ['a field by its label', '<label>Name <input id="it"></label>', 'Name'],
    ['an image by its text', '<img id="it" alt="A cat">', 'A cat'],
    [
      'nothing by what is hidden',
      '<button id="it">Copy<i aria-hidden="true">Ctrl+C</i><i hidden>x</i></button>',
      'Copy',
    ],
    ['no paragraph by its words', '<p id="it">Some words</p>', ''],
  ])('%s', (_, html, name) => expect(accessibleName(show(html))).toBe(name))

  it('elements by their role', () => {
    // Of several role tokens the first one counts, and a link without href has no role.
    const roles = ['<b id="it" role=" tab x"></b>', '<a id="it" href="#"></a>', '<a id="it"></a>', '<h3 id="it"></h3>']
    expect(roles.map((html) => implicitRole(show(html)))).toEqual(['tab', 'link', '', 'heading'])
  })
})

describe('any element as a button', () => {
  const kinds = { button: '<button id="it"></button>', link: '<a id="it" href="#x"></a>', other: '<div id="it"></div>' }
  // Drops null and undefined, so a row lists only attributes that are really set; an empty string
  // stays, since it switches an attribute on.
  const attrsOf = (given: object) =>
    Object.fromEntries(Object.entries(given).filter(([, value]) => value !== null && value !== undefined))

  // A disabled button that must stay focusable gets aria-disabled in place of disabled. While the
  // kind is unknown, both are set.
  it.each([
    ['button', {}, { type: 'button' }],
    ['button', { disabled: true }, { type: 'button', disabled: '' }],
    ['button', { disabled: true, focusable: true }, { type: 'button', 'aria-disabled': 'true' }],
    ['link', {}, {}],
    ['link', { disabled: true }, { 'aria-disabled': 'true', tabindex: '-1' }],
    ['other', {}, { tabindex: '0' }],
    ['other', { disabled: true }, { 'aria-disabled': 'true', tabindex: '-1' }],
    ['other', { disabled: true, focusable: true }, { 'aria-disabled': 'true', tabindex: '0' }],
    ['unknown', { disabled: true }, { type: 'button', disabled: '', 'aria-disabled': 'true' }],
  ] as const)('%s %o', (kind, props, expected) => {
    if (kind !== 'unknown') expect(elementKind(show(kinds[kind]))).toBe(kind)
    // The type is handed in for every kind, but the rows expect it back only for a button or an
    // unknown element.
    expect(attrsOf(buttonLikeAttrs(kind, { type: 'button', ...props }))).toEqual(expected)
  })

  it.each(['Enter', ' '])('is pressed once by “%s”, however long it is held', async (key) => {
    const el = show('<div id="it" tabindex="0"><input></div>')
    const clicked = vi.fn()
    el.addEventListener('click', clicked)
    el.addEventListener('keydown', (event) => buttonLikeKeydown(event, el))
    el.addEventListener('keyup', (event) => buttonLikeKeyup(event, el))
    el.focus()
    // Three keydowns and then one keyup: the repeats must not add clicks.
    await userEvent.keyboard(`{${key}>3/}`)
    expect(clicked).toHaveBeenCalledTimes(1)
    // Keys pressed in the inner field bubble to the same listeners but belong to the field, so the
    // count stays at one.
    el.querySelector('input')!.focus()
    await userEvent.keyboard(`{${key}}`)
    expect(clicked).toHaveBeenCalledTimes(1)
  })

  it.each([
    ['a plain click', '<a id="it" href="#x"></a>', {}, false],
    ['with Control', '<a id="it" href="#x"></a>', { ctrlKey: true }, true],
    ['with the middle button', '<a id="it" href="#x"></a>', { button: 1 }, true],
    ['into another window', '<a id="it" href="#x" target="_blank"></a>', {}, true],
    ['into this one', '<a id="it" href="#x" target="_self"></a>', {}, false],
    ['to save it', '<a id="it" href="#x" download></a>', {}, true],
    ['on a button', '<button id="it"></button>', { ctrlKey: true }, false],
  ])('leaves to the browser what opens elsewhere: %s', (_, html, init, elsewhere) => {
    // The event is never dispatched, so no row can navigate the test page away.
    expect(opensElsewhere(new MouseEvent('click', init), show(html))).toBe(elsewhere)
  })
})
