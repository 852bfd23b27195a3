/*
 * Draws the whole Shell in a real browser page, with small views in its slots, and checks what a
 * person would notice: which conversation shows, where the focus is, what the address says, how
 * wide the panels are. Conversation hands its app state and openPane to module variables, so that
 * tests can act from outside React. The usual path is open(), then a change of address, host state
 * or window size, then polling, because drawing, focus and look-ups follow later. The window
 * starts 1300 wide for each test; those about drawers narrow it before open().
 */
import { useEffect } from 'react'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { useApp, useLayout, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { ForeignFrame } from '#renderer/kit/foreign/ForeignFrame.tsx'
import '#renderer/shell/register.ts'
import {
  ConversationSlot,
  CustomizeSlot,
  RightPanelSlot,
  SettingsSlot,
  SidebarSlot,
  SideViewSlot,
} from '#renderer/shell/slots.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { closeCustomize, openCustomize } from '#renderer/shell/stores/customize.ts'
import { cycleRegionFocus } from '#renderer/shell/stores/focus.ts'
import { useFocusRecovery } from '#renderer/shell/stores/focusRecovery.ts'
import { openVuzezAbout } from '#renderer/shell/stores/vuzezView.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { Shell } from './Shell.tsx'

/**
 * How often Conversation was mounted since the test began. Staying at 1 proves that it was kept,
 * not built again.
 */
let lives = 0
/**
 * Written at each drawing of Conversation, like openPane below, so both can be used only after it
 * has been drawn.
 */
let app: AppState
let openPane: ReturnType<typeof useOpenPane>
/**
 * Read while the settings are drawn, so it has to change before they open or are tried again.
 */
let settingsFail = false

function Conversation() {
  app = useApp()
  openPane = useOpenPane()
  const id = app.activeId
  const { setLeft, setRight } = useLayout()
  useFocusRecovery()
  // The empty list makes this count mounts and not drawings. The void keeps the number from being
  // returned as a cleanup.
  useEffect(() => void lives++, [])
  // The id alone makes the view fail, so a click in the sidebar is enough to break it and another
  // to leave it.
  if (id === 'broken') throw new Error('Broken')
  return (
    <main data-conversation={id ?? 'new'}>
      <button type="button" data-show-sidebar="" onClick={() => setLeft(true)}>
        Show sidebar
      </button>
      <button type="button" data-show-panel="" onClick={() => setRight(true)}>
        Show panel
      </button>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard */}
      <section aria-label="Transcript" tabIndex={0} />
      <div data-composer="">
        <textarea aria-label="Message" />
      </div>
    </main>
  )
}

/**
 * Each conversation's button is named by its id, which is how the tests find it.
 */
function Sidebar() {
  const { conversations, open } = useApp()
  const setLeft = useLayout(({ setLeft }) => setLeft)
  return (
    <nav data-sidebar="">
      {conversations.map(({ id }) => (
        <button type="button" key={id} onClick={() => open(id)}>
          {id}
        </button>
      ))}
      <button type="button" data-nav="new">
        New session
      </button>
      <button type="button" onClick={() => openCustomize()}>
        Customize
      </button>
      <button type="button" onClick={() => setLeft(false)}>
        Hide sidebar
      </button>
    </nav>
  )
}

fill(ConversationSlot, Conversation)
fill(SidebarSlot, Sidebar)
// The margins of 2000 above and below the field give the panel far more height than the window, so
// it can be scrolled to 900. The frame comes after the field, as the next stop for Tab.
fill(RightPanelSlot, () => (
  <aside data-right-panel="" style={{ overflow: 'auto' }}>
    <input aria-label="Terminal" style={{ marginBlock: 2000 }} />
    <ForeignFrame title="App" shows={{ document: '<button>Inside</button>' }} />
  </aside>
))
// The mark on this view claims the center: after the settings, the focus then doesn't go to the
// composer.
fill(CustomizeSlot, () => (
  <main data-vuzez-center="">
    <button type="button" onClick={() => openSettings()}>
      Settings
    </button>
  </main>
))
fill(SideViewSlot, () => <h2>Profile</h2>)
fill(SettingsSlot, ({ onClose }: { onClose(): void }) => {
  if (settingsFail) throw new Error('Broken')
  return (
    <button type="button" style={{ position: 'fixed', bottom: 0 }} onClick={onClose}>
      Done
    </button>
  )
})

const find = (selector: string) => document.querySelector<HTMLElement>(selector)
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * What is drawn, not what the store says: 'new' without an id, and undefined while no conversation
 * is in the page.
 */
const shown = () => find('[data-conversation]')?.dataset.conversation

/**
 * Waits until the page itself reports the width, so that nothing is measured in the old layout.
 */
async function resize(width: number) {
  await page.viewport(width, 700)
  await expect.poll(() => innerWidth).toBe(width)
}

/**
 * Threads exist before the first drawing, and the last id is the newest. Only from 900 on is the
 * sidebar there without being asked for, so narrower windows have no button to wait for.
 */
async function open(ids = ['first', 'second']) {
  const world = createWorld()
  for (const id of ids) world.thread(id)
  const window = showInWindow(<Shell />, { world })
  // What lies over the conversation is held in modules and would otherwise still be open in the
  // next test.
  onTestFinished(closeOverlays)
  if (innerWidth >= 900) await expect.element(button(ids.at(-1)!)).toBeVisible()
  return window
}

beforeEach(async () => {
  lives = 0
  settingsFail = false
  await resize(1300)
})

describe('a link', () => {
  // Going to the second conversation shows that the link doesn't pull back. The second round
  // writes the very same address again, which has to count once more.
  test('opens its conversation once, and works again later', async () => {
    await open()
    for (const _ of [1, 2]) {
      writeHash('#/c/first')
      await expect.poll(shown).toBe('first')
      await button('second').click()
      await expect.poll(shown).toBe('second')
    }
  })

  // Of 60 conversations the first one made falls off the list. It gets its button only after the
  // look-up has opened it and refreshed the list.
  test('finds a conversation that is too old for the list', async () => {
    await open(Array.from({ length: 60 }, (_, at) => `c${at}`))
    expect(button('c0').query()).toBe(null)
    // Watching the setter catches a title that says "not found" for just a moment, which a look at
    // the end would miss.
    const titles = vi.spyOn(Document.prototype, 'title', 'set')
    writeHash('#/c/c0')
    await expect.element(button('c0')).toBeInTheDocument()
    expect([shown(), find('[data-route-missing]')]).toEqual(['c0', null])
    expect(titles.mock.calls.join()).not.toContain('not found')
  })

  // While the Engine reconnects, the sought conversation stands in the place of the open one. Once
  // it is unavailable, the open one shows again. The route is still wanted all the while, so the
  // next change of the host asks anew.
  test('waits for an Engine that is away, in the place of the conversation that it leads to', async () => {
    const { world, tell } = await open()
    await button('first').click()
    world.thread('archived', { archived: true })
    tell(hostState({}, null, 'reconnecting'))
    writeHash('#/c/archived')
    await expect.poll(() => [shown(), document.title]).toEqual(['archived', 'Session · Ridavuz'])
    tell(hostState({}, null, 'unavailable'))
    await expect.poll(shown).toBe('first')
    tell(hostState())
    await expect.element(button('archived')).toBeInTheDocument()
    expect([shown(), location.hash, find('main[data-route-missing]')]).toEqual(['archived', '#/', null])
  })

  // A well-formed link to a conversation that doesn't exist gets another page than an address that
  // names no route.
  test.each([
    ['#/c/gone', 'data-route-missing'],
    ['#/nowhere', 'data-route-not-found'],
    ['#/automations', 'data-route-not-found'],
  ])('to %s says so, and takes nothing away', async (hash, marker) => {
    await open()
    await button('first').click()
    writeHash(hash)
    // The focus has to be inside the page with the marker, so this waits for both the drawing and
    // the move of the focus.
    await expect.poll(() => document.activeElement?.closest('main')?.hasAttribute(marker)).toBe(true)
    const heading = document.activeElement!.textContent
    await expect.poll(() => find('[data-route-announce]')?.textContent).toContain(heading)
    // The smallest window, as large as it can be zoomed.
    await page.viewport(180, 120)
    // The locator allows just one match, so this also shows that no other button can be reached.
    await page.getByRole('button').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    // One mount means that the conversation lived on behind the page, with what was typed or
    // scrolled in it.
    expect([lives, location.hash, shown()]).toEqual([1, '#/', 'first'])
  })

  // At 800 the sidebar opens as a drawer. Its many buttons would make the lone button below
  // ambiguous, so the click works only once the drawer is gone.
  test('to nowhere leaves no drawer over the window', async () => {
    await resize(800)
    await open()
    await button('Show sidebar').click()
    await expect.element(button('New session')).toHaveFocus()
    writeHash('#/nowhere')
    await page.getByRole('button').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    expect(find('[data-drawer]')).toBe(null)
  })

  // Nobody presses anything here: the changed workspace alone makes the follower write '#/' while
  // a link is wrong.
  test('to nowhere is over when another folder is opened', async () => {
    const { world, tell } = await open()
    writeHash('#/nowhere')
    await expect.element(page.getByRole('heading')).toHaveFocus()
    world.folder = '/other'
    tell(hostState({ workspace: '/other' }))
    await expect.element(page.getByRole('textbox')).toBeVisible()
  })

  // Both kinds of wrong link are paired with an existing and a new conversation. These are asked
  // for through the app state, not through the address.
  test.each([
    ['#/c/gone', 'first'],
    ['#/c/gone', 'new'],
    ['#/nowhere', 'first'],
    ['#/nowhere', 'new'],
  ])('to %s gives way when the %s conversation is asked for', async (hash, wanted) => {
    await open()
    writeHash(hash)
    // The page about the link has to stand before the conversation is asked for, or nothing would
    // have to give way.
    await expect.element(page.getByRole('heading')).toHaveFocus()
    if (wanted === 'new') app.startNew()
    else app.open(wanted)
    await expect.element(page.getByRole('textbox')).toBeVisible()
    expect(shown()).toBe(wanted)
  })
})

test('whoever opens Customize with the mouse writes on afterwards, and by keyboard they go on from the button', async () => {
  await open()
  const field = page.getByRole('textbox')
  // The focus is put on the button before both rounds, so only the way of pressing makes the
  // difference: a click leads to the composer, Enter back to the button.
  for (const [press, place] of [
    [() => button('Customize').click(), field],
    [() => userEvent.keyboard('{Enter}'), button('Customize')],
  ] as const) {
    button('Customize').element().focus()
    await press()
    await expect.element(button('Settings')).toBeVisible()
    closeCustomize()
    await expect.element(place).toHaveFocus()
  }
})

describe('the settings', () => {
  // The address is the same as before the settings, so the view beneath is kept and its button,
  // noted as the invoker, gets the focus.
  test('lead back to where one was, and to what had the focus', async () => {
    await open()
    openCustomize('skills')
    await button('Settings').click()
    await button('Done').click()
    await expect.element(button('Settings')).toHaveFocus()
    expect(location.hash).toBe('#/customize/skills')
  })

  // Written before the Shell is drawn, so there is no earlier place to return to. Closing then
  // writes the link of 'first', which is obeyed and emptied to '#/'.
  test('that were there from the start lead to the conversation that is open', async () => {
    writeHash('#/settings')
    await open()
    app.open('first')
    await button('Done').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    expect([shown(), location.hash]).toEqual(['first', '#/'])
  })

  test('that fail can be tried again', async () => {
    // React reports errors from drawing to the console, and this one is expected.
    vi.spyOn(console, 'error').mockImplementation(() => {})
    await open()
    settingsFail = true
    openSettings()
    // A click gets through only to what nothing covers.
    await page.getByRole('heading').click()
    settingsFail = false
    await button('Try again').click()
    await expect.element(button('Done')).toBeVisible()
  })

  // Customize was opened with nobody signed in. When 'ann' closes the settings, the accounts
  // differ, so the way leads to '#/' and the composer instead of back to Customize.
  test('lead home when somebody else has signed in meanwhile', async () => {
    const { tell } = await open()
    openCustomize('skills')
    await button('Settings').click()
    tell(hostState({}, 'ann'))
    await button('Done').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    expect(location.hash).toBe('#/')
  })
})

describe('the panels', () => {
  // The panel leaves the row in two ways, by too little width and by Customize over it. Both times
  // it has to be parked and come back scrolled to 900.
  test('keep what is in them when the window narrows, and when something covers them', async () => {
    await open()
    await button('Show panel').click()
    const panel = find('[data-right-panel]')!
    await expect.poll(() => [find('[data-sidebar]')?.offsetWidth, panel.offsetWidth]).toEqual([268, 320])
    panel.scrollTop = 900
    const isParked = () => !!panel.closest('[data-parked-panel]')

    for (const [away, back] of [
      [() => resize(1000), () => resize(1300)],
      [() => openCustomize(), closeOverlays],
    ] as const) {
      await away()
      await expect.poll(isParked).toBe(true)
      await back()
      // The scroll position is put back one frame after the panel is docked, hence the polling.
      await expect.poll(() => [isParked(), panel.scrollTop]).toEqual([false, 900])
    }
    // The same element, not an equal one: the panel was moved and never drawn again.
    expect(find('[data-right-panel]')).toBe(panel)
  })

  // One step by key widens the sidebar from 268 to more than 280. That width has to survive hiding
  // and showing, and a double click on the separator brings back 268.
  test('come back as wide as the person made them', async () => {
    await open()
    const width = () => find('[data-sidebar]')?.offsetWidth ?? 0
    page.getByRole('separator').element().focus()
    await userEvent.keyboard('{ArrowRight}')
    await expect.poll(width).toBeGreaterThan(280)
    const chosen = width()
    await button('Hide sidebar').click()
    await button('Show sidebar').click()
    await expect.poll(width).toBe(chosen)
    page.getByRole('separator').element().focus()
    await userEvent.keyboard('{ArrowLeft}')
    await expect.poll(width).toBeLessThan(chosen)
    await page.getByRole('separator').dblClick()
    await expect.poll(width).toBe(268)
  })

  // With the sidebar above 280 and the pane at 560, less than 460 of the 1300 is left between
  // them.
  test('give a wide pane its room, also when the sidebar was made wider', async () => {
    await open()
    await button('Show panel').click()
    // With both panels open there are two separators, and the sidebar's comes first.
    page.getByRole('separator').first().element().focus()
    await userEvent.keyboard('{ArrowRight}')
    await expect.poll(() => find('[data-sidebar]')?.offsetWidth).toBeGreaterThan(280)
    await new Promise(requestAnimationFrame)
    openCustomize()
    await expect.poll(() => find('[data-shell]')?.dataset.right).toBe('none')
    // The pane is asked for while Customize still covers the panel, so its width can show only
    // after the overlays close.
    openPane('review')
    closeOverlays()
    await expect.poll(() => find('[data-right-panel]')?.offsetWidth).toBe(560)
  })

  // The profile takes the side panel's place, and asking for a pane has to bring the panel itself
  // back.
  test('show a pane that is asked for, and not the profile over it', async () => {
    await open()
    await button('Show panel').click()
    openVuzezAbout()
    await expect.element(page.getByText('Profile')).toBeVisible()
    openPane('review')
    await expect.element(page.getByLabelText('Terminal')).toBeVisible()
  })

  // Tab from the last button wraps to 'second', which is the first one because the newest
  // conversation leads the list. Escape returns to the button that opened the drawer.
  test('are drawers in a narrow window: Tab stays in them, Escape leads back', async () => {
    await resize(800)
    await open()
    await button('Show sidebar').click()
    await expect.poll(() => !!document.activeElement?.closest('[data-drawer]')).toBe(true)
    button('Hide sidebar').element().focus()
    await userEvent.keyboard('{Tab}')
    await expect.element(button('second')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(button('Show sidebar')).toHaveFocus()
    expect(find('[data-drawer]')).toBe(null)
  })

  test('let a frame in them be reached by Tab, and take the keys from it when they close', async () => {
    await resize(800)
    await open()
    // Load events don't bubble, so the document hears the frame's only in the capture phase.
    // Listening starts before the click, so that an early load isn't missed.
    const isLoaded = new Promise((done) => document.addEventListener('load', done, { capture: true, once: true }))
    await button('Show panel').click()
    // A frame that is still loading loses the focus again.
    await isLoaded
    page.getByLabelText('Terminal').element().focus()
    await userEvent.keyboard('{Tab}')
    // Seen from the page, whatever has the focus inside a frame counts as the frame element
    // itself.
    await expect.element(page.getByTitle('App')).toHaveFocus()
    ;(find('[data-drawer]')!.previousElementSibling as HTMLElement).click()
    await expect.element(button('Show panel')).toHaveFocus()
  })

  test('leave the focus to the composer when they close with it', async () => {
    // Makes the page count as focused, whatever window is in front while the tests run.
    vi.spyOn(document, 'hasFocus').mockReturnValue(true)
    await open()
    await button('Hide sidebar').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
  })

  // Three steps go once through sidebar, transcript and composer, and the fourth is back at the
  // start. One step back from there wraps to the composer. The right panel is closed and never
  // turns up.
  test('are gone through in a ring, without those that are closed', async () => {
    await open()
    const step = (direction: 1 | -1) => {
      cycleRegionFocus(direction)
      // Buttons here have no label of their own, so their text stands in for it.
      return document.activeElement?.ariaLabel ?? document.activeElement?.textContent
    }
    expect([step(1), step(1), step(1), step(1), step(-1)]).toEqual([
      'second',
      'Transcript',
      'Message',
      'second',
      'Message',
    ])
  })
})

// The sidebar has to go on working beside the failed view, and choosing 'fine' has to clear the
// failure without a press of any retry button.
test('a view that fails leaves the rest working, and is tried again elsewhere', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await open(['broken', 'fine'])
  await button('broken').click()
  await expect.poll(() => find('[data-render-failed]')?.dataset.renderName).toBe('conversation')
  await button('fine').click()
  await expect.poll(shown).toBe('fine')
})

// From nobody to 'ann' the conversation is kept, so signing in costs nothing. From 'ann' to 'bob'
// it is mounted a second time, so nothing held in it passes from one person to the other.
test('the conversation is built anew for another person, but not for the first', async () => {
  const { tell } = await open()
  tell(hostState({}, 'ann'))
  await button('first').click()
  expect(lives).toBe(1)
  tell(hostState({}, 'bob'))
  await expect.poll(() => lives).toBe(2)
})
