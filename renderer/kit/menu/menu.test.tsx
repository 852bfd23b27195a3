/*
 * Exercises menus in a real browser page and judges them by one short string that names the lit
 * items and the focus. A test renders through `show`, acts with real input or with dispatched
 * pointer events, and then waits in `becomes` until the string from `state` is the expected one.
 * `root` and `overlays` are shared and have to be set before the first `show`; the block's
 * `beforeEach` does that, and the test after the block does it for itself. After a test the root
 * is unmounted and the body emptied. The block runs twice, with menu transitions of 60ms and of
 * 0ms, so its outcomes must not depend on fading.
 */
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import { Dialog, DialogContent } from '#renderer/kit/dialog/dialogParts.tsx'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { ContextMenu, Menu, MenuCheckboxItem, MenuItem, Submenu } from './Menu.tsx'
import { MenuItemPart, MenuPopup, MenuSubmenuRoot, MenuSubmenuTrigger, MenuTrigger } from './menuParts.tsx'
import { MenuRoot } from './MenuRoot.tsx'

let root: Root
let overlays: HTMLElement

/**
 * `flushSync` finishes the render before `show` returns, so the next line may query the page. A
 * second call renders into the same root: components that are still there keep their state, which
 * is how tests take away a button or an item of an open menu.
 */
const show = (node: ReactNode) =>
  flushSync(() =>
    root.render(
      <StrictMode>
        <PortalContainerContext value={overlays}>{node}</PortalContainerContext>
      </StrictMode>,
    ),
  )
/**
 * For holding a press, or for showing that nothing happens in the meantime. Where something is to
 * happen, `becomes` waits no longer than it must.
 */
const wait = (time: number) => new Promise((done) => setTimeout(done, time))
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Without `exact`, a name would also match as part of a longer one, as New does in New file.
 */
const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
const press = (keys: string) => userEvent.keyboard(keys)
/** The names of the open menus' focused and highlighted items, from the outermost in. */
const state = () => {
  // A menu that is fading out has lost `data-open` and no longer counts, though it is still in the
  // page. The order is that of the document, so submenus must come after their parents there.
  const open = [...document.querySelectorAll('[role="menu"][data-open]')]
  // `:scope >` takes only direct children of the menu. An open menu with nothing lit gives a dash,
  // so a submenu just opened by pointer reads as "Copy > -".
  const lit = open.map((menu) => menu.querySelector(':scope > [data-highlighted]')?.textContent ?? '-')
  const focused = document.activeElement
  const isMenu = focused?.matches('[role="menu"]')
  // The popup's own text would be that of all its items, so focus on it is written as "menu". A
  // closed menu with the focus back on its button reads "closed | File".
  return `${lit.join(' > ') || 'closed'} | ${isMenu ? 'menu' : focused === document.body ? 'nothing' : focused?.textContent}`
}
/**
 * Passes at the first moment the state fits and doesn't show that it lasts. Tests that need this
 * wait and then compare `state()` directly.
 */
const becomes = (expected: string) => vi.waitFor(() => expect(state()).toBe(expected))
const centre = (el: Element) => {
  const { x, y, width, height } = el.getBoundingClientRect()
  return { x: x + width / 2, y: y + height / 2 }
}
/**
 * Such an event only runs listeners: the browser adds no click, focus or hover of its own. All of
 * them carry pointer id 7, so a press, its moves and its release belong to one pointer.
 */
const pointer = (type: string, el: Element, more: PointerEventInit = {}) => {
  const { x: clientX, y: clientY } = centre(el)
  const given = { bubbles: true, cancelable: true, composed: true, pointerId: 7, pointerType: 'mouse', isPrimary: true }
  // `more` comes last, so a caller can replace the centre with its own coordinates, or turn off
  // bubbling for enter and leave, which don't bubble in browsers either.
  el.dispatchEvent(new PointerEvent(type, { ...given, clientX, clientY, ...more }))
}
const hover = (name: string) => item(name).hover()

beforeEach(async () => {
  // A fixed size keeps the positions comparable and leaves room for the pointer's resting place at
  // 880, 590.
  await page.viewport(900, 600)
})
afterEach(() => {
  // The unmount is complete before the body is emptied, so cleanups still find their elements in
  // place.
  flushSync(() => root.unmount())
  document.body.replaceChildren()
})

describe.each([
  ['with animations', '60ms'],
  ['without animations', '0ms'],
])('a menu %s', (_, duration) => {
  beforeEach(async () => {
    // The tests count on these sizes: the gap of 100px sets two buttons far enough apart for a
    // menu's move between them to be measured.
    document.body.innerHTML = `<style>
      [role="menu"] { width: 160px; transition: opacity ${duration} }
      [role="menu"]:is([data-starting-style], [data-ending-style]) { opacity: 0 }
      [role^="menuitem"] { padding: 6px }
      main { padding: 40px; display: flex; gap: 100px; align-items: start }
    </style><main></main><aside></aside>`
    overlays = document.querySelector('aside')!
    root = createRoot(document.querySelector('main')!)
    // The real pointer stays where the last test left it. Parked in the corner, it can't light an
    // item of a menu that opens beneath it.
    await userEvent.hover(document.documentElement, { position: { x: 880, y: 590 } })
  })

  it('is used with keys alone', async () => {
    const chosen = vi.fn()
    show(
      <Menu trigger={<button type="button">File</button>}>
        <MenuItem label="New" />
        <MenuItem label="Open" disabled onClick={chosen} />
        <MenuItem label="Save" onClick={() => chosen('save')} />
      </Menu>,
    )
    // Opened by key, a menu lights its first item. ArrowUp goes round from New to Save, and two
    // ArrowDown go round again over New to Open.
    await press('{Tab}{Enter}')
    await becomes('New | New')
    await press('{ArrowUp}')
    await becomes('Save | Save')
    await press('{ArrowDown}{ArrowDown}')
    await becomes('Open | Open')
    await press('{Enter}')
    // A disabled item can be reached and lit, but Enter on it neither calls its handler nor closes
    // the menu.
    expect([state(), chosen.mock.calls.length]).toEqual(['Open | Open', 0])
    await press('{End}{Enter}')
    await becomes('closed | File')
    expect(chosen.mock.calls).toEqual([['save']])
    // ArrowUp on the closed menu's button opens it at the last item instead of the first.
    await press('{ArrowUp}')
    await becomes('Save | Save')
    await press('{Escape}')
    await becomes('closed | File')
  })

  it('finds an item by how it begins, with spaces in it', async () => {
    show(
      <Menu trigger={<button type="button">Go</button>}>
        <MenuItem label="Home" />
        <MenuItem label="New file" />
        <MenuItem label="New folder" />
      </Menu>,
    )
    await press('{Tab}{ArrowDown}')
    await becomes('Home | Home')
    holdTimers()
    // "new f" fits New file as well as New folder; only the last letter decides. The space has to
    // count as part of the search here, though elsewhere it presses the lit item.
    await press('new fo')
    await becomes('New folder | New folder')
  })

  it('submenus open and close one at a time, and Tab leaves them all', async () => {
    show(
      <>
        <Menu trigger={<button type="button">File</button>}>
          <MenuItem label="New" />
          <Submenu label="Copy">
            <MenuItem label="Text" />
            <Submenu label="More">
              <MenuItem label="Link" />
            </Submenu>
          </Submenu>
        </Menu>
        <button type="button">After</button>
      </>,
    )
    // Tab reaches File, ArrowDown opens at New and goes on to Copy, ArrowRight opens at Text,
    // ArrowDown goes to More, and Enter opens the innermost menu at Link.
    await press('{Tab}{ArrowDown}{ArrowDown}{ArrowRight}{ArrowDown}{Enter}')
    await becomes('Copy > More > Link | Link')
    await press('{ArrowLeft}')
    await becomes('Copy > More | More')
    // Escape closes just one level, as ArrowLeft did before, and the focus returns to the item
    // that had opened it.
    await press('{Escape}')
    await becomes('Copy | Copy')
    // The string begins with a space, which is a key press of its own: it opens Copy again at
    // Text.
    await press(' {ArrowDown}{ArrowRight}')
    await becomes('Copy > More > Link | Link')
    // The focus goes on from File, the button of the outermost menu, to what follows it in the
    // page.
    await press('{Tab}')
    await becomes('closed | After')
  })

  it('turns its arrows round where text runs to the left', async () => {
    document.documentElement.dir = 'rtl'
    show(
      <Menu trigger={<button type="button">File</button>}>
        <Submenu label="Copy">
          <MenuItem label="Text" />
        </Submenu>
      </Menu>,
    )
    await press('{Tab}{Enter}{ArrowLeft}')
    await becomes('Copy > Text | Text')
    const [parent, child] = [...document.querySelectorAll('[role="menu"]')].map((el) => el.getBoundingClientRect())
    // The submenu stands to the left of its parent; one pixel is allowed for.
    expect(child!.right).toBeLessThanOrEqual(parent!.left + 1)
    await press('{ArrowRight}')
    await becomes('Copy | Copy')
    // The direction is set on the root element, which emptying the body doesn't reset.
    document.documentElement.dir = ''
  })

  it('a click opens it and the next one closes it', async () => {
    const changed = vi.fn()
    show(
      <Menu trigger={<button type="button">File</button>} onOpenChange={changed}>
        <MenuItem label="New" />
      </Menu>,
    )
    await button('File').click()
    // After a click the popup itself has the focus and no item is lit, unlike after a key.
    await becomes('- | menu')
    await button('File').click()
    await becomes('closed | File')
    // Exactly two changes: the second click must not close the menu as a press outside and then
    // open it again as a press of the button.
    expect(changed.mock.calls).toEqual([[true], [false]])
  })

  it('a press outside closes it and does nothing else', async () => {
    const pressed = vi.fn()
    show(
      <>
        <Menu trigger={<button type="button">File</button>}>
          <MenuItem label="New" />
        </Menu>
        <button type="button" onClick={pressed}>
          Delete all
        </button>
      </>,
    )
    await button('File').click()
    await becomes('- | menu')
    // The click that closes the menu must not reach the button's handler. The next one, with the
    // menu closed, does.
    await button('Delete all').click()
    await becomes('closed | File')
    expect(pressed).not.toHaveBeenCalled()
    await button('Delete all').click()
    expect(pressed).toHaveBeenCalledTimes(1)
  })

  it('one may press, go on to an item, and let go there', async () => {
    const chosen = vi.fn()
    show(
      <Menu trigger={<button type="button">File</button>}>
        <MenuItem label="New" onClick={chosen} />
        <MenuItem label="Open" disabled />
      </Menu>,
    )
    const trigger = button('File').element()
    const open = async () => {
      pointer('pointerdown', trigger)
      await becomes('- | menu')
      // The press is held on for a while after the menu is there, as by a hand on its way to an
      // item.
      await wait(210)
    }
    await open()
    pointer('pointerup', item('Open').element())
    await wait(20)
    // Letting go over a disabled item chooses nothing and leaves the menu open, so the next press
    // of the button closes it.
    expect(state()).toBe('- | menu')
    pointer('pointerdown', trigger)
    await becomes('closed | File')
    pointer('pointerup', trigger)

    await open()
    pointer('pointerup', item('New').element())
    await becomes('closed | File')
    expect(chosen).toHaveBeenCalledTimes(1)

    await open()
    // Letting go over neither the menu nor its button closes it, and the focus doesn't return to
    // the button.
    pointer('pointerup', document.querySelector('main')!)
    await becomes('closed | nothing')
  })

  it('a press that turns into a drag leaves nothing behind', async () => {
    const chosen = vi.fn()
    // With `closeOnClick` off the menu stays open after a choice, so a second, unwanted call would
    // still be counted.
    show(
      <Menu trigger={<button type="button">File</button>}>
        <MenuItem label="New" onClick={chosen} closeOnClick={false} />
      </Menu>,
    )
    const trigger = button('File').element()
    pointer('pointerdown', trigger)
    await becomes('- | menu')
    await wait(210)
    pointer('pointercancel', trigger)
    // The cancelled press is over. If it still counted, this click's release could choose the item
    // once for the old press and once for the click.
    await item('New').click()
    await wait(20)
    expect(chosen).toHaveBeenCalledTimes(1)
    await press('{Escape}')
    await becomes('closed | File')
    // Nor does the next press of the button count for the one that was dragged.
    await press('{Enter}')
    await becomes('New | New')
  })

  it('the pointer opens submenus, and may cross other items on its way', async () => {
    show(
      <Menu trigger={<button type="button">File</button>}>
        <Submenu label="Copy">
          {['One', 'Two', 'Three', 'Four', 'Five', 'Six'].map((label) => (
            <MenuItem key={label} label={label} />
          ))}
        </Submenu>
        <MenuItem label="New" />
        <MenuItem label="Open" />
      </Menu>,
    )
    await button('File').click()
    await hover('Copy')
    await becomes('Copy > - | Copy')
    // Sent at once, one after the other: a busy computer must not look like a resting hand.
    const [copy, open] = [item('Copy').element(), item('Open').element()]
    const [, submenu] = document.querySelectorAll('[role="menu"]')
    const { right } = copy.getBoundingClientRect()
    const over = (name: string, clientX: number) => pointer('pointermove', item(name).element(), { clientX })
    // The pointer leaves Copy 60px before its right edge and crosses New 30px before it, which is
    // on the way to the submenu. New must not light up.
    pointer('pointerleave', copy, { clientX: right - 60, bubbles: false })
    over('New', right - 30)
    expect(state()).toBe('Copy > - | Copy')
    pointer('pointerenter', submenu!, { bubbles: false })
    over('Three', right + 40)
    expect(state()).toBe('Copy > Three | Three')
    // There it stays, and closes when the pointer rests on another item.
    await wait(350)
    expect(state()).toBe('Copy > Three | Three')
    pointer('pointerleave', copy, { clientX: right - 60, bubbles: false })
    // This time the pointer stops on Open, 20px before the edge. Nothing changes at once; the
    // submenu closes and Open lights up only after it has rested there.
    pointer('pointermove', open, { clientX: right - 20, clientY: centre(copy).y + 10 })
    expect(state()).toBe('Copy > Three | Three')
    await becomes('Open | Open')
    // A pointer that strays and comes back doesn't rest on what it has touched.
    await hover('Copy')
    await becomes('Copy > - | Copy')
    pointer('pointerleave', copy, { clientX: right - 60, bubbles: false })
    over('New', right - 30)
    // Back on Copy, the touch of New before it must be forgotten, or the submenu would close
    // during the wait.
    over('Copy', right - 25)
    await wait(350)
    expect(state()).toBe('Copy > - | Copy')
  })

  it('a press on an item counts, although a submenu is open', async () => {
    const chosen = vi.fn()
    show(
      <Menu trigger={<button type="button">File</button>}>
        <Submenu label="Copy">
          <MenuItem label="Text" />
        </Submenu>
        <MenuItem label="New" onClick={chosen} />
      </Menu>,
    )
    await press('{Tab}{Enter}{ArrowRight}')
    await becomes('Copy > Text | Text')
    const el = item('New').element() as HTMLElement
    // Sent without any move before it, so the submenu is still open when its parent's item is
    // pressed. To the submenu this is a press outside, yet the item has to get it.
    pointer('pointerdown', el)
    el.click()
    await becomes('closed | File')
    expect(chosen).toHaveBeenCalledTimes(1)
  })

  it('moves to another of its buttons without closing', async () => {
    const changed = vi.fn()
    show(
      <MenuRoot onOpenChange={changed}>
        <MenuTrigger payload="a">First</MenuTrigger>
        <MenuTrigger payload="b">Second</MenuTrigger>
        <MenuPopup>{({ payload }: { payload: string }) => <MenuItemPart>About {payload}</MenuItemPart>}</MenuPopup>
      </MenuRoot>,
    )
    await button('First').click()
    await expect.element(item('About a')).toBeVisible()
    const { x } = document.querySelector('[role="menu"]')!.getBoundingClientRect()
    await button('Second').click()
    await expect.element(item('About b')).toBeVisible()
    await vi.waitFor(() => {
      // The second button is at least the gap of 100px further right, so the menu must have moved
      // and not merely changed its content.
      expect(document.querySelector('[role="menu"]')!.getBoundingClientRect().x).toBeGreaterThan(x + 50)
    })
    // One call in all: going from First to Second is reported neither as a close nor as another
    // opening.
    expect(changed.mock.calls).toEqual([[true]])
    await expect.element(page.getByRole('menu', { name: 'Second' })).toBeVisible()
  })

  it('closes with its button gone', async () => {
    const view = (there: boolean) => (
      <MenuRoot>
        {there && <MenuTrigger>File</MenuTrigger>}
        <MenuPopup>
          <MenuItemPart>New</MenuItemPart>
        </MenuPopup>
      </MenuRoot>
    )
    show(view(true))
    await button('File').click()
    await becomes('- | menu')
    show(view(false))
    // Only the closing is checked. Where the focus ends up without the button is left open.
    await vi.waitFor(() => expect(state()).toContain('closed'))
  })

  it('what an item opens keeps the focus', async () => {
    const view = (asks: boolean) => (
      <>
        <Menu trigger={<button type="button">File</button>}>
          <MenuItem label="New" onClick={() => show(view(true))} />
        </Menu>
        {asks && (
          <Dialog defaultOpen>
            <DialogContent>
              <input aria-label="Name" />
            </DialogContent>
          </Dialog>
        )}
      </>
    )
    show(view(false))
    await button('File').click()
    await item('New').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    // Longer than the 60ms fade, so a menu that gave the focus back to its button at the end would
    // be caught.
    await wait(150)
    await expect.element(page.getByRole('textbox')).toHaveFocus()
  })

  it('the second mouse button moves a context menu, the first one closes it', async () => {
    show(
      <ContextMenu menu={<MenuItem label="Copy" />}>
        <div id="area" style={{ width: 300, height: 200 }}>
          <button type="button">Row</button>
        </div>
      </ContextMenu>,
    )
    const area = page.elementLocator(document.querySelector('#area')!)
    const place = () => {
      const { x, y } = document.querySelector('[role="menu"]')!.getBoundingClientRect()
      return [Math.round(x), Math.round(y)]
    }
    const { x, y } = area.element().getBoundingClientRect()
    await area.click({ button: 'right', position: { x: 50, y: 60 } })
    await becomes('- | menu')
    // Pressed at 50, 60 within the area, the menu stands at 50, 64: level with the pointer across
    // and 4px below it.
    expect(place()).toEqual([x + 50, y + 64])
    await area.click({ button: 'right', position: { x: 20, y: 120 } })
    await vi.waitFor(() => expect(place()).toEqual([x + 20, y + 124]))
    // The menu is still open after the second press; it moved with it and wasn't just closed.
    expect(state()).toBe('- | menu')
    await area.click({ position: { x: 250, y: 20 } })
    await vi.waitFor(() => expect(state()).toContain('closed'))
    // By key it stands beside what has the focus.
    ;(button('Row').element() as HTMLElement).focus()
    button('Row')
      .element()
      .dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
    await becomes('Copy | Copy')
    await press('{Escape}')
    await becomes('closed | Row')
  })

  it('a finger that stays opens a context menu, one that moves doesn’t', async () => {
    show(
      <ContextMenu menu={<MenuItem label="Copy" />}>
        <div style={{ width: 300, height: 200 }} />
      </ContextMenu>,
    )
    const area = document.querySelector('main > div')!
    const touch = { pointerType: 'touch', clientX: 100, clientY: 100 }
    pointer('pointerdown', area, touch)
    // 11px to the side are enough for the touch to count as a move, and the wait after it opens
    // nothing.
    pointer('pointermove', area, { ...touch, clientX: 111 })
    await wait(550)
    pointer('pointerup', area, touch)
    expect(state()).toContain('closed')
    pointer('pointerdown', area, touch)
    await wait(550)
    await becomes('- | menu')
    // The menu's left edge is at the finger's own 100px, not at the middle of the area.
    expect(document.querySelector('[role="menu"]')!.getBoundingClientRect().x).toBe(100)
  })

  it('a finger on an area within another opens the inner one’s menu alone', async () => {
    show(
      <ContextMenu menu={<MenuItem label="New" />}>
        <div>
          <ContextMenu menu={<MenuItem label="Rename" />}>
            <button type="button">Row</button>
          </ContextMenu>
        </div>
      </ContextMenu>,
    )
    // The event bubbles from Row through both areas, so both could start waiting for the finger.
    // One dash in the state means that one menu opened.
    pointer('pointerdown', button('Row').element(), { pointerType: 'touch' })
    await wait(550)
    await becomes('- | menu')
    // The focus is on the popup, whose text is that of its items; this tells the inner menu from
    // the outer one.
    expect(document.activeElement?.textContent).toBe('Rename')
  })

  it('its button may have a tooltip, which stays away while it is open', async () => {
    show(
      <Menu trigger={<button type="button">File</button>} tooltip="What one can do">
        <MenuItem label="New" />
      </Menu>,
    )
    const tip = () => document.querySelector('[role="tooltip"][data-open]')
    await expect.element(button('File')).toHaveAccessibleDescription('What one can do')
    await button('File').hover()
    await vi.waitFor(() => expect(tip()).not.toBe(null))
    await button('File').click()
    await becomes('- | menu')
    await vi.waitFor(() => expect(tip()).toBe(null))
    // The pointer goes into the menu and back onto the button, which would normally bring up the
    // tooltip again.
    await item('New').hover()
    await button('File').hover()
    await wait(650)
    expect(tip()).toBe(null)
    await press('{Escape}')
    await becomes('closed | File')
  })

  it('keeps its keys when an item goes, and when the page itself has opened it', async () => {
    // `open` is fixed by the page, so no key or press can close this menu during the test.
    const view = (items: string[]) => (
      <MenuRoot open>
        <MenuPopup>
          {items.map((label) => (
            <MenuItemPart key={label}>{label}</MenuItemPart>
          ))}
        </MenuPopup>
      </MenuRoot>
    )
    show(view(['New', 'Open']))
    await becomes('- | menu')
    await press('{ArrowDown}')
    await becomes('New | New')
    // The lit item goes away and takes the focus with it. The popup has to take the focus over, or
    // the next ArrowDown would reach nobody.
    show(view(['Open']))
    await becomes('- | menu')
    await press('{ArrowDown}')
    await becomes('Open | Open')
  })

  it('a disabled submenu opens in no way', async () => {
    show(
      <MenuRoot defaultOpen>
        <MenuPopup>
          <MenuSubmenuRoot>
            <MenuSubmenuTrigger disabled>Copy</MenuSubmenuTrigger>
            <MenuPopup>
              <MenuItemPart>Text</MenuItemPart>
            </MenuPopup>
          </MenuSubmenuRoot>
        </MenuPopup>
      </MenuRoot>,
    )
    // `force` skips the wait for an enabled element, which would never end here.
    await item('Copy').click({ force: true })
    await press('{Enter}{ArrowRight}')
    // Gives a delayed opening, as by the pointer that now rests on the item, time to show itself.
    await wait(150)
    expect(state()).toBe('Copy | Copy')
  })
})

it('leaves no submenu behind, however often it is opened', async () => {
  document.body.innerHTML = '<main></main><aside></aside>'
  overlays = document.querySelector('aside')!
  root = createRoot(document.querySelector('main')!)
  show(
    <Menu trigger={<button type="button">File</button>}>
      <Submenu label="Copy">
        <MenuCheckboxItem label="Text" />
      </Submenu>
    </Menu>,
  )
  // Several rounds, since a submenu left over from one would stay in the container beside those of
  // the next.
  for (let time = 0; time < 3; time++) {
    await button('File').click()
    await press('{ArrowDown}{ArrowRight}')
    await becomes('Copy > Text | Text')
    await press('{Escape}{Escape}')
    await becomes('closed | File')
  }
  // The container is empty only when the menu and its submenus have been removed, not merely
  // hidden. That follows the closing, hence the retries.
  await vi.waitFor(() => expect(overlays.childElementCount).toBe(0))
})
