/*
 * Drives sheets on a real browser page: raw touch and mouse events go in through the DevTools
 * protocol, and the checks read where the sheet's box comes to rest, what has focus and what the
 * callbacks were told. Each test starts from an empty page of 600 by 700 px, with one part for the
 * React root and one for the popups. A test shows a popup, opens it, and waits until the sheet
 * rests before the next gesture, since a press is aimed at fixed px. Touch emulation, media
 * features, stubs and spies outlive the page content, so they are taken back after each test.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { cdp, page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import { Dialog, DialogBackdrop, DialogContent, DialogTitle, DialogTrigger } from '#renderer/kit/dialog/dialogParts.tsx'
import { Menu, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { Combobox } from '#renderer/kit/pickers/combobox/Combobox.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import type { PopupOptions } from '#renderer/kit/popup/types.ts'
import { PopoverContent, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'

let root: Root
/**
 * Height of the test window in px, from which the expected places follow: a sheet half way up has
 * its upper edge at 350.
 */
const HEIGHT = 700
/** A sheet leaves the window's header free. */
const HIGHEST = 44

interface Browser {
  send(method: string, params?: object): Promise<unknown>
}
const browser = () => cdp() as object as Browser

const setTouchScreen = (enabled: boolean) =>
  browser().send('Emulation.setTouchEmulationEnabled', { enabled, maxTouchPoints: 1 })

/**
 * Resolves at the next animation frame, so that a loop over it lets the page take in one step
 * before the next comes.
 */
const frame = () => new Promise((done) => requestAnimationFrame(done))

/**
 * The shape that finger and mouse share, so that one pull works with either.
 */
type Press = (type: 'down' | 'move' | 'up', x: number, y: number) => Promise<unknown>

const finger: Press = (type, x, y) => {
  const names = { down: 'touchStart', move: 'touchMove', up: 'touchEnd' }
  // The protocol wants an empty list of points when the finger lifts. So x and y of an "up" go
  // unused, and the gesture ends wherever the last "down" or "move" was.
  return browser().send('Input.dispatchTouchEvent', {
    type: names[type],
    touchPoints: type === 'up' ? [] : [{ x, y }],
  })
}
/**
 * The left button goes along with the moves too, so that the page sees a drag and not a pointer
 * that hovers.
 */
const mouse: Press = (type, x, y) => {
  const names = { down: 'mousePressed', move: 'mouseMoved', up: 'mouseReleased' }
  return browser().send('Input.dispatchMouseEvent', {
    type: names[type],
    x,
    y,
    button: 'left',
    buttons: 1,
    clickCount: 1,
  })
}

/** From one height of the window to another, where it rests for so long that it flings nothing, however busy the machine. */
async function pull(press: Press, from: number, to: number) {
  // The window is 600 px wide, so x = 300 runs down its middle.
  await press('down', 300, from)
  // Ten equal steps with a frame after each: from 600 to 300 the moves are 570, 540 and so on, and
  // the last one lands exactly on 300.
  for (let step = 1; step <= 10; step++) {
    await press('move', 300, from + ((to - from) * step) / 10)
    await frame()
  }
  // Measured in time, not in frames, because a fixed number of frames would be a shorter rest on a
  // faster display.
  const end = performance.now() + 60
  while (performance.now() < end) await frame()
  await press('up', 300, to)
}

/**
 * The name has to match exactly, or "Specialist 1" would also find "Specialist 17". The box is
 * read once, so the target must already be at rest when this is called.
 */
async function tap(name: string, role: 'button' | 'combobox' | 'menuitem' | 'option' = 'button') {
  const { x, y, width, height } = page.getByRole(role, { name, exact: true }).element().getBoundingClientRect()
  await finger('down', x + width / 2, y + height / 2)
  // The corner does no harm here: a lifted finger sends no place, so the tap ends in the middle,
  // where it began.
  await finger('up', x, y)
}

/**
 * Renders at once, so a test can query the page on the next line. Popups go into the aside, apart
 * from the root's own main, and the button "Elsewhere" shows whether the rest of the page is
 * inert. A second call updates the same tree instead of mounting a new one. StrictMode runs
 * effects twice in development, which also puts their cleanup to use.
 */
const show = (node: ReactNode) =>
  flushSync(() =>
    root.render(
      <StrictMode>
        <PortalContainerContext value={document.querySelector('aside')}>
          <button type="button">Elsewhere</button>
          {node}
        </PortalContainerContext>
      </StrictMode>,
    ),
  )

/**
 * Counts a sheet that is open or still on its way out. It is null only when neither attribute is
 * left, so an element that merely stays in the page after closing doesn't count.
 */
const sheet = () =>
  document.querySelector<HTMLElement>('[data-presentation="sheet"]:is([data-open], [data-ending-style])')
/**
 * Says only that the sheet has appeared. It may still be moving, so a test that goes on to press
 * inside it first waits for its place.
 */
const isThere = () => vi.waitFor(() => expect(sheet()).not.toBeNull())
const isGone = () => vi.waitFor(() => expect(sheet()).toBeNull())

/** Its upper edge, once nothing moves any more. */
const rests = (place: () => number) =>
  vi.waitFor(async () => {
    const top = () => Math.round(sheet()!.getBoundingClientRect().top)
    const before = top()
    // A single look would also pass while the sheet just travels through the place. Four frames
    // later it has to be there still.
    for (let count = 0; count < 4; count++) await frame()
    // The place is worked out anew at each try, because the height that it may depend on can
    // change while the sheet waits for its content.
    expect([before, top()]).toEqual([place(), place()])
  })
const restsAt = (place: number) => rests(() => place)
/**
 * The sheet stands on the lower edge of the window, so a sheet 260 px high rests with its upper
 * edge at 700 - 260 = 440.
 */
const restsAtItsHeight = () => rests(() => HEIGHT - sheet()!.offsetHeight)

beforeEach(async () => {
  await page.viewport(600, HEIGHT)
  document.body.innerHTML = '<main></main><aside></aside>'
  root = createRoot(document.querySelector('main')!)
})
afterEach(async () => {
  // Unmounted before the body is emptied, so that the cleanup of the components still finds its
  // elements in the document.
  flushSync(() => root.unmount())
  document.body.replaceChildren()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  await setTouchScreen(false)
  // An empty list takes back the reduced motion that one test asks for; otherwise the tests after
  // it would run without animations.
  await browser().send('Emulation.setEmulatedMedia', { features: [] })
})

/**
 * Enough rows that the list still has something to scroll when the sheet stands at its highest.
 * The values are texts, "0" to "29".
 */
const crew = Array.from({ length: 30 }, (_, at) => ({ value: `${at}`, label: `Specialist ${at}` }))
const elsewhere = page.getByText('Elsewhere')

describe('on a small touch screen', () => {
  beforeEach(() => setTouchScreen(true))

  it('a list comes half way from below, is pulled up, and flung away', async () => {
    show(<Select label="Crew" presentation="auto" options={crew} value="3" />)
    await tap('Crew', 'combobox')
    await isThere()
    // The first height, 0.5 of the 700 px window, leaves the upper edge at 350.
    await restsAt(HEIGHT / 2)
    await vi.waitFor(() => expect(elsewhere.element()).toHaveProperty('inert', true))
    expect(sheet()!.contains(document.activeElement)).toBe(true)

    // Only when the sheet has nowhere left to go, the list scrolls: and first back to its start, before the sheet goes.
    await pull(finger, 600, 300)
    // From 350, a pull of 300 px ends close to 44, which is then the nearest place to rest.
    await restsAt(HIGHEST)
    expect(sheet()!.scrollTop).toBe(0)
    await pull(finger, 600, 300)
    // The same pull again finds no height left to gain, so it moves the list instead.
    await vi.waitFor(() => expect(sheet()!.scrollTop).toBeGreaterThan(100))
    await restsAt(HIGHEST)
    // This goes 490 px down, further than the list was pulled up, and still the sheet must not
    // follow: one gesture brings the list back to its start and no more.
    await pull(finger, 200, 690)
    await vi.waitFor(() => expect(sheet()!.scrollTop).toBe(0))
    await restsAt(HIGHEST)
    // Now the list is at its start, so the pull moves the sheet: 44 + 300 = 344, nearest to 350.
    await pull(finger, 200, 500)
    await restsAt(HEIGHT / 2)

    // From 350 this comes to about 640, nearer to the window's lower edge at 700 than to 350, so
    // the sheet closes.
    await pull(finger, 400, 690)
    await isGone()
    await expect.element(page.getByRole('combobox')).toHaveFocus()
    expect(elsewhere.element()).toHaveProperty('inert', false)
  })

  it('keys move in it, find room, and close it', async () => {
    const chosen = vi.fn()
    show(<Select label="Crew" presentation="auto" options={crew} onValueChange={chosen} />)
    await tap('Crew', 'combobox')
    await isThere()
    await restsAt(HEIGHT / 2)
    // The last row lies below what half a window shows, so highlighting it has to raise the sheet
    // as well as scroll the list.
    await userEvent.keyboard('{End}')
    await restsAt(HIGHEST)
    const { bottom } = document.querySelector('[data-highlighted]')!.getBoundingClientRect()
    expect(bottom).toBeLessThanOrEqual(HEIGHT)
    await userEvent.keyboard('{Escape}')
    await isGone()
    await expect.element(page.getByRole('combobox')).toHaveFocus()
    expect(chosen).not.toHaveBeenCalled()
    // It comes as it came first, also when it has stayed on the page.
    await tap('Crew', 'combobox')
    await isThere()
    await restsAt(HEIGHT / 2)
  })

  describe('a field with suggestions', () => {
    // Looked up at each use, because the field changes its place in the page when the sheet opens
    // and closes.
    const field = () => page.getByRole('combobox', { name: 'Who' })
    const isInSheet = () => sheet()!.contains(field().element())
    const chosen = vi.fn()
    // The spy is shared by the tests of this group. mockClear returns the spy itself, and Vitest
    // would run a function returned from beforeEach as cleanup; void keeps it from being called
    // that way.
    beforeEach(() => void chosen.mockClear())
    const sample = (
      <Combobox label="Who" presentation="auto" options={crew} openLabel="All" empty="Nobody" onValueChange={chosen} />
    )

    it('goes along with its list, and takes the focus only from a second finger', async () => {
      show(sample)
      // On the prototype, so that a focus() call on whichever input is noticed. The spy still lets
      // the call through.
      const focused = vi.spyOn(HTMLInputElement.prototype, 'focus')
      // Both ways in, the field itself and the button beside it. The second entry names no role,
      // so tap falls back to "button".
      for (const [name, role] of [['Who', 'combobox'], ['All']] as const) {
        await tap(name, role)
        await isThere()
        await restsAt(HEIGHT / 2)
        // The sheet itself holds the focus, not the field that now stands in it, so no field has
        // asked for a keyboard yet.
        expect([document.activeElement, isInSheet()]).toEqual([sheet(), true])
        // At y = 100 the finger is above the sheet, whose edge is at 350, and a press outside
        // closes it.
        await finger('down', 300, 100)
        await finger('up', 300, 100)
        await isGone()
        await expect.element(field()).toBeVisible()
      }
      expect(focused).not.toHaveBeenCalled()

      await tap('Who', 'combobox')
      await isThere()
      await restsAt(HEIGHT / 2)
      await tap('Who', 'combobox')
      await expect.element(field()).toHaveFocus()
      // With the focus in the field the sheet goes up to its highest place.
      await restsAt(HIGHEST)
      await userEvent.keyboard('17')
      await tap('Specialist 17', 'option')
      await isGone()
      expect(chosen.mock.calls).toEqual([['17']])
      await expect.element(field()).not.toHaveFocus()
      expect(elsewhere.element()).toHaveProperty('inert', false)
    })

    it('keeps the focus for who has a keyboard, what they type, and the popup that it stands in', async () => {
      show(
        <PopoverRoot defaultOpen>
          <PopoverTrigger>More</PopoverTrigger>
          <PopoverContent>{sample}</PopoverContent>
        </PopoverRoot>,
      )
      ;(field().element() as HTMLElement).focus()
      await userEvent.keyboard('S')
      // The first letter opens the list and moves the field into the sheet. The focus and the
      // letter must both survive that move, or the rest of the word would go nowhere.
      await vi.waitFor(() => expect(isInSheet()).toBe(true))
      await expect.element(field()).toHaveFocus()
      // Together with the "S" this spells "Specialist 12", which fits one row only, so the first
      // arrow press reaches it.
      await userEvent.keyboard('pecialist 12{ArrowDown}{Enter}')
      await isGone()
      await expect.element(field()).toHaveFocus()
      expect(chosen.mock.calls).toEqual([['12']])

      // The field has the focus already this time, so it gets it back after Escape, unlike a field
      // that was only tapped.
      await tap('Who', 'combobox')
      await isThere()
      await userEvent.keyboard('{Escape}')
      await isGone()
      await expect.element(field()).toHaveFocus()
    })
  })

  it('a menu is as high as what it holds, and a submenu takes its place', async () => {
    const pressed = vi.fn()
    show(
      <Menu presentation="auto" trigger={<button type="button">More</button>}>
        <MenuItem label="Copy" />
        <Submenu label="Move">
          <MenuItem label="Up" onClick={pressed} />
        </Submenu>
      </Menu>,
    )
    await tap('More')
    await isThere()
    await restsAtItsHeight()
    // Closed once and opened again, to see that the second opening measures the menu just as the
    // first did.
    await finger('down', 300, 100)
    await finger('up', 300, 100)
    await isGone()
    await tap('More')
    await isThere()
    await restsAtItsHeight()
    await tap('Move', 'menuitem')
    await expect.element(page.getByRole('menuitem', { name: 'Up' })).toBeVisible()
    await expect.element(page.getByText('Copy')).not.toBeVisible()
    await restsAtItsHeight()
    // The item "Move" is still there above the submenu, and a tap on it leads back to the first
    // list.
    await tap('Move', 'menuitem')
    await expect.element(page.getByText('Copy')).toBeVisible()
    await tap('Move', 'menuitem')
    await expect.element(page.getByRole('menuitem', { name: 'Up' })).toBeVisible()
    await restsAtItsHeight()
    await tap('Up', 'menuitem')
    await isGone()
    expect(pressed).toHaveBeenCalledOnce()
  })

  it('a dialog comes over its own backdrop, which grows clear as it goes', async () => {
    show(
      <Dialog presentation="auto">
        <DialogTrigger>Ask</DialogTrigger>
        <DialogBackdrop data-testid="behind" style={{ position: 'fixed', inset: 0 }} />
        <DialogContent className="glass">
          <DialogTitle>Sure?</DialogTitle>
          <div style={{ height: 200 }} />
        </DialogContent>
      </Dialog>,
    )
    await tap('Ask')
    await isThere()
    await restsAtItsHeight()
    const behind = () => Number(getComputedStyle(page.getByTestId('behind').element()).opacity)
    expect(behind()).toBeGreaterThan(0.95)
    // The finger stays down through the next steps, so the backdrop is read in the middle of a
    // drag and not during the closing animation.
    await finger('down', 300, 500)
    for (const y of [520, 550, 590]) await finger('move', 300, y)
    await vi.waitFor(() => expect(behind()).toBeLessThan(0.9))
    await finger('move', 300, 690)
    await finger('up', 300, 690)
    await isGone()
    await expect.element(page.getByText('Ask')).toHaveFocus()
  })

  it('is as high as what it holds also when that came under a finger', async () => {
    // Draws the same popover with other content. Nothing is mounted anew but the content, so the
    // open sheet has to follow its height.
    const draw = (content: ReactNode) =>
      show(
        <PopoverRoot open presentation="auto">
          <PopoverTrigger>More</PopoverTrigger>
          <PopoverContent className="glass">{content}</PopoverContent>
        </PopoverRoot>,
      )
    draw(<p key="first">Loading</p>)
    await isThere()
    await restsAtItsHeight()
    const { x, y } = page.getByText('Loading').element().getBoundingClientRect()
    await finger('down', x + 5, y + 5)
    // Takes away the very element under the finger. Touch events keep going to the element where
    // the touch began, so once it has left the page, its touchend no longer bubbles up to the
    // sheet.
    draw(<div style={{ height: 200 }}>Text</div>)
    await finger('up', x, y)
    await restsAtItsHeight()
    draw(<div style={{ height: 300 }}>Text</div>)
    await restsAtItsHeight()
  })

  it('goes when one goes back on a phone', async () => {
    const waiting: EventTarget[] = []
    // Stands in for the browser's CloseWatcher. A watcher is on the list from its making until it
    // is destroyed, so the list shows whether the sheet has cleaned up.
    class Watcher extends EventTarget {
      destroy = () => void waiting.pop()
      constructor() {
        super()
        waiting.push(this)
      }
    }
    vi.stubGlobal('CloseWatcher', Watcher)
    vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Android')
    show(<Select label="Crew" presentation="auto" options={crew} />)
    await tap('Crew', 'combobox')
    await isThere()
    await vi.waitFor(() => expect(waiting).toHaveLength(1))
    waiting[0]!.dispatchEvent(new Event('close'))
    await isGone()
    await vi.waitFor(() => expect(waiting).toEqual([]))
  })

  it('comes back when the page keeps it open', async () => {
    show(
      <PopoverRoot open presentation="auto">
        <PopoverTrigger>More</PopoverTrigger>
        <PopoverContent className="glass">
          <div style={{ height: 200 }}>Text</div>
        </PopoverContent>
      </PopoverRoot>,
    )
    await isThere()
    await restsAtItsHeight()
    // Far enough to close a sheet of about this height. As `open` stays true in the props, the
    // sheet has to return to its place.
    await pull(finger, 550, 695)
    await restsAtItsHeight()
  })

  it('has its usual form where there is room', async () => {
    // At 600 px the same menu comes as a sheet; at 641 px it doesn't, though the touch screen is
    // still on.
    await page.viewport(641, HEIGHT)
    show(
      <Menu presentation="auto" trigger={<button type="button">More</button>}>
        <MenuItem label="Copy" />
      </Menu>,
    )
    await tap('More')
    await expect.element(page.getByRole('menuitem')).toBeVisible()
    expect(sheet()).toBeNull()
  })
})

/**
 * Asks for a sheet outright instead of "auto", so it needs no touch screen.
 */
const Sample = ({ dismissible = true, onDismissAttempt }: Pick<PopupOptions, 'dismissible' | 'onDismissAttempt'>) => (
  <PopoverRoot presentation="sheet" dismissible={dismissible} onDismissAttempt={onDismissAttempt}>
    <PopoverTrigger>More</PopoverTrigger>
    <PopoverContent className="glass">
      <div style={{ height: 300 }}>Text</div>
    </PopoverContent>
  </PopoverRoot>
)

describe('with a mouse', () => {
  it('it is held, gives way beyond its end, and goes', async () => {
    show(<Sample />)
    await page.getByText('More').click()
    await isThere()
    await restsAtItsHeight()
    const rest = sheet()!.getBoundingClientRect().top
    await mouse('down', 300, 500)
    await mouse('move', 300, 450)
    await mouse('move', 300, 400)
    // A pull of 100 px beyond the only height moves the sheet by more than 15 px but less than 24.
    await vi.waitFor(() => expect(sheet()!.getBoundingClientRect().top).toBeLessThan(rest - 15))
    expect(sheet()!.getBoundingClientRect().top).toBeGreaterThan(rest - 24)
    await mouse('up', 300, 400)
    await restsAtItsHeight()
    await pull(mouse, 450, 690)
    await isGone()
    await expect.element(page.getByText('More')).toHaveFocus()
  })

  it('one that must stay comes back, and says that somebody has tried', async () => {
    const tried = vi.fn()
    show(<Sample dismissible={false} onDismissAttempt={({ reason }) => tried(reason)} />)
    await page.getByText('More').click()
    await isThere()
    await restsAtItsHeight()
    // The same pull that closes the sheet in the test before.
    await pull(mouse, 450, 690)
    await restsAtItsHeight()
    expect(tried.mock.calls).toEqual([['swipe']])
  })

  it('nothing travels for who doesn’t want that', async () => {
    await browser().send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-reduced-motion', value: 'reduce' }],
    })
    show(<Sample />)
    await page.getByText('More').click()
    await isThere()
    // Gathers each different upper edge that is seen. A sheet that travelled would leave several
    // numbers here, one that appears in place leaves one.
    const places = new Set<number>()
    await vi.waitFor(async () => {
      await frame()
      // Before the driver is named on the element, the sheet hasn't been set up, and its place
      // says nothing yet.
      if (sheet()!.dataset['driver']) places.add(Math.round(sheet()!.getBoundingClientRect().top))
      expect(getComputedStyle(sheet()!).opacity).toBe('1')
      expect(places.size).toBeGreaterThan(0)
    })
    expect([...places]).toEqual([HEIGHT - sheet()!.offsetHeight])
    await userEvent.keyboard('{Escape}')
    await isGone()
  })
})
