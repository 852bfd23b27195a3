/*
 * Runs the popup controller in a real browser and checks what a person would notice: where the
 * focus lands, what closes, what the page still answers to, and what is left behind. Each test
 * writes its markup with `show`, then wires a popup to it by name; the ids must agree, a trigger
 * being `name-trigger` and its content `name`. The store stands between both sides: the test sets
 * `open`, and the controller follows. Since focus, locks and transitions come late, `settle` has
 * to follow an opening and `still` a closing before their effects are read. The whole set runs
 * twice, with and without animations.
 */
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createPrimitiveStore } from '#renderer/kit/core/state/store.ts'
import type { PopupBindConfig, PopupControllerOptions, PopupKind } from '#renderer/kit/core/types.ts'
import { openerOfEvent, parseModalMode } from './behaviors.ts'
import { addPersistentElement } from './persistent.ts'
import { PopupController } from './popupController.ts'
import { registerShortcut } from './shortcuts.ts'

/**
 * The `!` only quiets the type: where nothing matches, the result is still null.
 */
const el = (selector: string) => document.querySelector<HTMLElement>(selector)!
const frame = () => new Promise(requestAnimationFrame)
const wait = (time = 0) => new Promise((done) => setTimeout(done, time))
/** Until the focus has moved in and a lock is taken. */
const settle = async () => {
  // One frame is not enough: after a pointerdown the controller itself waits a frame before it
  // moves the focus.
  await frame()
  await frame()
  await wait(5)
}
/** Until nothing moves any more. */
const still = () =>
  vi.waitFor(() => {
    // Both are needed: an element may carry its starting or ending style while no animation is
    // listed yet.
    expect(document.getAnimations()).toEqual([])
    expect(document.querySelector('[data-starting-style], [data-ending-style]')).toBe(null)
  })
/**
 * An element without an id is given by its tag name, so a lost focus reads as `body`.
 */
const focused = () => document.activeElement?.id || document.activeElement?.localName

interface Given extends Partial<PopupControllerOptions> {
  modal?: never
  mode?: boolean | 'pointer' | 'trap-focus'
  config?: PopupBindConfig
  /** Refuses to close for this reason. */
  refuses?: string
}

/** A popup as a component would make it: its trigger opens and closes it, its content has an id and a field. */
function popup(kind: PopupKind, name: string, { mode = false, config, refuses, ...options }: Given = {}) {
  const trigger = el(`#${name}-trigger`)
  const content = el(`#${name}`)
  const store = createPrimitiveStore({ open: false, mounted: false })
  const closes: string[] = []
  const controller = PopupController({
    preset: kind,
    store,
    owner: { component: kind, id: name },
    // Null once the trigger has left the document, which makes the controller look for another
    // place for the focus.
    trigger: () => (trigger.isConnected ? trigger : null),
    modal: () => parseModalMode(mode),
    close(reason, { focus = true }) {
      // Noted before the refusal, so `closes` lists what was asked for, not what was done.
      closes.push(reason)
      if (reason === refuses) return
      // Must come before the store changes, because the controller reads the mode as soon as it
      // hears of the closing.
      controller.returnFocus(focus)
      store.set({ open: false })
    },
    ...options,
  })
  const open = (event?: Event) => {
    controller.opening(openerOfEvent(event), event)
    store.set({ open: true })
  }
  // Closing by the trigger goes straight to the store, so it leaves no reason in `closes`.
  trigger?.addEventListener('click', (event) => (store.get().open ? store.set({ open: false }) : open(event)))
  trigger?.addEventListener('keydown', controller.triggerKeydown)
  content.addEventListener('keydown', (event) => {
    // A key pressed in a nested popup bubbles through the outer ones too; only the innermost may
    // handle it.
    if ((event.target as Element).closest('.popup') === content) controller.keydown(event)
  })
  const unbind = controller.bind(content, {
    initialFocus: () => content.querySelector<HTMLElement>('input, button'),
    ...config,
  })
  return { controller, store, content, trigger, closes, open, unbind, isOpen: () => store.get().open }
}

/**
 * `inside` takes further markup, so popups can be nested. The tabindex lets the content itself
 * hold the focus, as it does after an opening by touch.
 */
const markup = (name: string, inside = '') =>
  `<button id="${name}-trigger">${name}</button>
   <div id="${name}" class="popup" hidden tabindex="-1"><button id="${name}-1">first</button><button id="${name}-2">second</button>${inside}</div>`

/**
 * The box covers 200 to 400 across and 100 to 200 down; tests that send coordinates rely on it.
 */
const animated = `<style>
  .popup { position: fixed; left: 200px; top: 100px; width: 200px; height: 100px; transition: opacity 60ms }
  .popup[data-starting-style], .popup[data-ending-style] { opacity: 0 }
</style>`

describe.each([
  ['with animations', animated],
  ['without animations', animated.replace('60ms', '0ms')],
])('popups %s', (_, style) => {
  const show = (html: string) => {
    document.body.innerHTML = `${style}<button id="before">before</button>${html}<button id="after">after</button><p id="text">text</p>`
  }
  beforeEach(() => window.focus())
  afterEach(async () => {
    // Closes what a test left open, before its elements are taken away. Only the topmost popup
    // hears it, so a test with more of them, or one that refuses Escape, has to close them itself.
    await userEvent.keyboard('{Escape}')
    await still()
    document.body.replaceChildren()
  })

  it('a press of the right button outside a modal one costs no later click', async () => {
    show(markup('menu'))
    const menu = popup('menu', 'menu', { mode: 'pointer' })
    await userEvent.click(menu.trigger)
    await userEvent.click(el('#text'), { button: 'right' })
    expect(menu.closes).toEqual(['outside-press'])
    await vi.waitFor(() => expect(focused()).toBe('menu-trigger'))
    // Enter on a button makes a click. Had the right press left a wait for its own click behind,
    // this one would be swallowed and the menu stay shut.
    await userEvent.keyboard('{Enter}')
    expect(menu.isOpen()).toBe(true)
  })

  it('open above the page, and leave it as it was', async () => {
    show(markup('menu'))
    const told: unknown[] = []
    const menu = popup('menu', 'menu', {
      onOpenChange: (open) => told.push(open),
      onOpenChangeComplete: (open) => told.push(`${open} done`),
    })
    await userEvent.click(menu.trigger)
    await vi.waitFor(() => expect(focused()).toBe('menu-1'))
    expect(menu.content.matches(':popover-open')).toBe(true)
    await vi.waitFor(() => expect(told).toEqual([true, 'true done']))
    await userEvent.keyboard('{Escape}')
    // Read without waiting: the focus goes back when the closing starts, not when the transition
    // ends.
    expect(focused()).toBe('menu-trigger')
    await vi.waitFor(() => expect(told).toEqual([true, 'true done', false, 'false done']))
    expect([menu.content.matches(':popover-open'), menu.store.get().mounted, menu.closes.join()]).toEqual([
      false,
      false,
      'escape-key',
    ])
  })

  it('let the focus go where the end of the closing sends it', async () => {
    show(markup('menu'))
    // `open ||` skips the opening, so the focus is sent away only at the end of the closing. The
    // trigger has had it by then and must not take it again.
    const menu = popup('menu', 'menu', { onOpenChangeComplete: (open) => open || el('#after').focus() })
    await userEvent.click(menu.trigger)
    await settle()
    await userEvent.keyboard('{Escape}')
    await vi.waitFor(() => expect(menu.store.get().mounted).toBe(false))
    expect(focused()).toBe('after')
  })

  it('turn round when they are opened again on the way out', async () => {
    show(markup('menu'))
    const done = vi.fn()
    const menu = popup('menu', 'menu', { onOpenChangeComplete: done })
    menu.open()
    await settle()
    // No wait in between: the second opening catches the exit at its very start.
    menu.store.set({ open: false })
    menu.open()
    await still()
    expect([menu.content.inert, menu.store.get().mounted, getComputedStyle(menu.content).opacity]).toEqual([
      false,
      true,
      '1',
    ])
    // The end that is told last must be that of the opening; the exit that was broken off may not
    // report after it.
    expect(done.mock.calls.at(-1)?.[0]).toBe(true)
  })

  // Each row gives the kind, the modal mode, the keys, where the focus must be and whether the
  // popup closes; null leaves the place of the focus open. It starts on `menu-1`, so two Tabs pass
  // `menu-2` and then either leave for `after` or, in a trap, come round to `menu-1`.
  it.each([
    ['menu', false, '{Tab}', null, true],
    ['combobox', false, '{Tab}', 'menu-2', false],
    ['popover', false, '{Tab}{Tab}', 'after', true],
    ['popover', false, '{Shift>}{Tab}{/Shift}', 'menu-trigger', false],
    ['popover', true, '{Tab}{Tab}', 'menu-1', false],
    ['dialog', true, '{Shift>}{Tab}{/Shift}', 'menu-2', false],
    ['dialog', 'trap-focus', '{Tab}{Tab}', 'menu-1', false],
  ] as const)('%s (modal %s): %s leads to %s', async (kind, mode, keys, target, closes) => {
    show(markup('menu'))
    const menu = popup(kind, 'menu', { mode })
    await userEvent.click(menu.trigger)
    await settle()
    expect(focused()).toBe('menu-1')
    await userEvent.keyboard(keys)
    await still()
    if (target) expect(focused()).toBe(target)
    expect(menu.isOpen()).toBe(!closes)
  })

  it('Tab on the trigger of a popover leads into it', async () => {
    show(markup('menu'))
    const menu = popup('popover', 'menu')
    await userEvent.click(menu.trigger)
    await settle()
    // The trigger counts as part of the popup, so the focus on it does not close the popover as a
    // focus loss.
    menu.trigger.focus()
    await userEvent.keyboard('{Tab}')
    expect([focused(), menu.isOpen()]).toEqual(['menu-1', true])
  })

  it('give the focus back to the field where the person was, unless its trigger was pressed', async () => {
    show(`<input id="field">${markup('menu')}`)
    el('#field').focus()
    const menu = popup('dialog', 'menu', { mode: true })
    menu.open()
    await settle()
    await userEvent.keyboard('{Escape}')
    await vi.waitFor(() => expect(focused()).toBe('field'))
  })

  it('give the focus to what stands where the trigger was', async () => {
    show(`<ul>${['a', 'b', 'c'].map((row) => `<li id="row-${row}"><button id="${row}">${row}</button></li>`).join('')}</ul>
      <div id="menu" class="popup" hidden tabindex="-1"><button id="delete">delete</button></div>`)
    const [row, trigger] = [el('#row-b'), el('#b')]
    trigger.id = 'menu-trigger'
    const menu = popup('menu', 'menu')
    await userEvent.click(trigger)
    await settle()
    // The trigger goes with its row while the menu is open. Of the rows a, b and c, c moves up
    // into the gap and its button gets the focus.
    row.remove()
    await userEvent.keyboard('{Escape}')
    expect([focused(), menu.isOpen()]).toEqual(['c', false])
  })

  it('close one by one with Escape, and each by a press outside of it', async () => {
    // Each popup lies within the content of the one before it, so a press in the popover is
    // outside the menu but inside the dialog.
    show(markup('dialog', markup('popover', markup('menu'))))
    const dialog = popup('dialog', 'dialog', { mode: true })
    const popover = popup('popover', 'popover')
    const menu = popup('menu', 'menu')
    const all = () => [dialog, popover, menu].map(({ isOpen }) => isOpen())
    const openAll = async () => {
      for (const each of [dialog, popover, menu]) {
        // The menu is opened last and lies on top; one that is still open is left as it is.
        if (!each.isOpen()) each.open()
        await settle()
      }
    }
    await openAll()
    for (const left of [
      [true, true, false],
      [true, false, false],
      [false, false, false],
    ]) {
      await userEvent.keyboard('{Escape}')
      expect(all()).toEqual(left)
    }
    await still()
    await openAll()
    el('#popover-1').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, composed: true }))
    expect(all()).toEqual([true, true, false])
    // `escape-key` is left over from the first round: the press inside the popover never asked it
    // to close.
    expect([menu.closes.at(-1), popover.closes.at(-1)]).toEqual(['outside-press', 'escape-key'])
  })

  it('a press outside reaches the page, but for a modal one', async () => {
    show(markup('menu'))
    const pressed = vi.fn()
    el('#after').addEventListener('click', pressed)
    const menu = popup('menu', 'menu')
    await userEvent.click(menu.trigger)
    await settle()
    await userEvent.click(el('#after'))
    await still()
    // The button keeps the focus that the press gave it; the trigger must not take it back.
    expect([menu.isOpen(), pressed.mock.calls.length, focused()]).toEqual([false, 1, 'after'])

    show(markup('select'))
    // `show` has replaced the body, so the new button needs the listener again.
    el('#after').addEventListener('click', pressed)
    const select = popup('select', 'select', { mode: 'pointer' })
    await userEvent.click(select.trigger)
    await settle()
    await userEvent.click(el('#after'))
    await still()
    // Still 1 from the first half, because the click that closed the select was kept from the
    // page. The next click makes it 2: only one is swallowed.
    expect([select.isOpen(), pressed.mock.calls.length]).toEqual([false, 1])
    await userEvent.click(el('#after'))
    expect(pressed).toHaveBeenCalledTimes(2)
  })

  it('closed by a press on plain text, the trigger gets the focus once the pointer is up', async () => {
    show(markup('menu'))
    const menu = popup('menu', 'menu')
    await userEvent.click(menu.trigger)
    await settle()
    // A paragraph cannot take the focus, so it would be lost if the trigger did not get it.
    await userEvent.click(el('#text'))
    await vi.waitFor(() => expect(focused()).toBe('menu-trigger'))
  })

  it('a dialog makes the page rest, and gives it back untouched', async () => {
    // `away` is inert from the start and must still be so afterwards; the status region must stay
    // reachable all along.
    show(`<div id="away" inert>x</div><div role="status" id="status"></div>${markup('dialog')}`)
    document.body.style.height = '3000px'
    // Set inline, so that the end can show the old value restored and not merely removed.
    document.documentElement.style.overflow = 'auto'
    const dialog = popup('dialog', 'dialog', { mode: true })
    const inert = () => ['#before', '#away', '#status'].map((selector) => el(selector).inert)
    dialog.open()
    await settle()
    expect([inert(), document.documentElement.style.overflow]).toEqual([[true, true, false], 'hidden'])
    await userEvent.keyboard('{Escape}')
    // The page is usable as soon as the closing begins, while the scroll lock lasts until the way
    // out is over; hence the wait in the next line.
    expect(inert()).toEqual([false, true, false])
    await vi.waitFor(() => expect(document.documentElement.style.overflow).toBe('auto'))
    // The clearing after each test empties the body but leaves the styles of these two elements.
    document.documentElement.removeAttribute('style')
    document.body.removeAttribute('style')
  })

  it.each([['inner first'], ['outer first']])('two dialogs, one over the other, closed %s', async (order) => {
    show(`${markup('outer')}${markup('inner')}`)
    const outer = popup('dialog', 'outer', { mode: true })
    const inner = popup('dialog', 'inner', { mode: true })
    outer.open()
    await settle()
    inner.open()
    await settle()
    expect([outer.content.inert, inner.content.inert, el('#before').inert]).toEqual([true, false, true])
    const [first, second] = order === 'inner first' ? [inner, outer] : [outer, inner]
    first.store.set({ open: false })
    await still()
    // Whichever goes first, the remaining dialog still holds the page inert and is itself usable.
    // With `outer first` the lower one leaves while the upper one keeps its lock.
    expect([second.content.inert, el('#before').inert]).toEqual([false, true])
    second.store.set({ open: false })
    await still()
    expect([outer, inner].map(({ content }) => content.inert)).toEqual([false, false])
    expect(el('#before').inert).toBe(false)
  })

  it('what must stay usable lies above a dialog and closes nothing', async () => {
    show(`${markup('dialog')}<div id="toasts" popover="manual"><button id="undo">Undo</button></div>`)
    // Shown before the dialog, the toasts would end up beneath it if they were not raised when it
    // opens.
    el('#toasts').showPopover()
    const release = addPersistentElement(el('#toasts'))
    const undo = vi.fn()
    el('#undo').addEventListener('click', undo)
    const dialog = popup('dialog', 'dialog', { mode: true })
    dialog.open()
    await settle()
    // A real click at a place on the screen, unlike `dispatchEvent`, reaches the button only if
    // nothing covers it.
    await userEvent.click(page.getByRole('button', { name: 'Undo' }))
    expect([undo.mock.calls.length, dialog.isOpen()]).toEqual([1, true])
    release()
  })

  it('a dialog closes on the release of a press outside, not of one that ends or begins inside', async () => {
    show(markup('dialog'))
    const dialog = popup('dialog', 'dialog', { mode: true })
    const pointer = (type: string, target: Element, init = {}) =>
      target.dispatchEvent(
        new PointerEvent(type, { bubbles: true, composed: true, cancelable: true, button: 0, ...init }),
      )
    dialog.open()
    await settle()
    // Three presses that must not close it: from outside to inside, from inside to outside, and
    // one with the right button. The point 210, 110 lies within the box.
    pointer('pointerdown', document.body)
    pointer('pointerup', el('#dialog-1'), { clientX: 210, clientY: 110 })
    pointer('pointerdown', el('#dialog-1'), { clientX: 210, clientY: 110 })
    pointer('pointerup', document.body)
    pointer('pointerdown', document.body, { button: 2 })
    pointer('pointerup', document.body, { button: 2 })
    expect(dialog.isOpen()).toBe(true)
    pointer('pointerdown', document.body)
    // Here the dialog differs from the menu, which closes on the pointerdown of a mouse.
    expect(dialog.isOpen()).toBe(true)
    pointer('pointerup', document.body)
    expect([dialog.isOpen(), dialog.closes.join()]).toEqual([false, 'outside-press'])
  })

  it('a finger dismisses with a tap, not when it scrolls', async () => {
    show(markup('menu'))
    const menu = popup('menu', 'menu')
    const touch = (type: string, clientX: number) =>
      document.body.dispatchEvent(
        new PointerEvent(type, { bubbles: true, composed: true, cancelable: true, clientX, pointerType: 'touch' }),
      )
    menu.open()
    await settle()
    touch('pointerdown', 5)
    // 15 pixels from where the finger came down, which is no tap. The cancelled press after it
    // does not count either, though its click is on the spot.
    touch('click', 20)
    touch('pointerdown', 5)
    touch('pointercancel', 5)
    touch('click', 5)
    expect(menu.isOpen()).toBe(true)
    touch('pointerdown', 5)
    expect(menu.isOpen()).toBe(true)
    // 7 pixels away still passes for a tap, and it is the click that closes, not the pointerdown.
    touch('click', 12)
    expect(menu.isOpen()).toBe(false)
  })

  it('a form with the method "dialog" closes its popup with the value of its button', async () => {
    show(markup('dialog', '<form method="dialog"><button id="ok" value="ok">OK</button></form>'))
    const close = vi.fn()
    // Takes the place of the helper's own `close`, so the request is only recorded and the dialog
    // stays open until the last line.
    const dialog = popup('dialog', 'dialog', { close })
    dialog.open()
    await settle()
    el('#ok').click()
    expect(close.mock.calls[0]).toMatchObject(['close-press', { returnValue: 'ok', focus: true }])
    dialog.store.set({ open: false })
  })

  it('a refused close changes nothing', async () => {
    show(markup('dialog'))
    const dialog = popup('dialog', 'dialog', { mode: true, refuses: 'escape-key' })
    dialog.open()
    await settle()
    await userEvent.keyboard('{Escape}')
    // The lock and the focus must outlive the refusal too, not just the open state.
    expect([dialog.isOpen(), focused(), el('#before').inert]).toEqual([true, 'dialog-1', true])
    // The Escape sent after each test would be refused as well, so the dialog is closed through
    // the store.
    dialog.store.set({ open: false })
  })

  it('only who opens by mouse or key moves the focus to the first control', async () => {
    show(markup('menu'))
    const menu = popup('menu', 'menu')
    for (const [opener, target] of [
      ['hover', 'before'],
      ['touch', 'menu'],
      ['keyboard', 'menu-1'],
    ] as const) {
      el('#before').focus()
      // Has to be said anew for each opening, because every closing resets the opener.
      menu.controller.opening(opener)
      menu.store.set({ open: true })
      await settle()
      expect(focused()).toBe(target)
      menu.store.set({ open: false })
      await still()
    }
  })

  it('shortcuts beneath a dialog rest', async () => {
    show(markup('dialog'))
    const dialog = popup('dialog', 'dialog', { mode: true })
    const heard: string[] = []
    const stops = [
      registerShortcut('mod+j', () => heard.push('page')),
      registerShortcut('mod+j', () => heard.push('dialog'), { layer: el('#dialog-1') }),
      registerShortcut('mod+m', () => heard.push('resting')),
    ]
    const press = () => userEvent.keyboard('{Control>}jm{/Control}')
    await press()
    dialog.open()
    await settle()
    await press()
    // The first press gives `page` and `resting`, the second only `dialog`: beneath the dialog
    // neither of the page's shortcuts answers.
    expect(heard).toEqual(['page', 'resting', 'dialog'])
    for (const stop of stops) stop()
  })
})
