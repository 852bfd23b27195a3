import { useEffect } from 'react'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { useApp, useLayout } from '#renderer/foundation/state/contexts.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import '#renderer/shell/register.ts'
import { ConversationSlot, CustomizeSlot, RightPanelSlot, SettingsSlot, SidebarSlot } from '#renderer/shell/slots.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { cycleRegionFocus } from '#renderer/shell/stores/focus.ts'
import { useFocusRecovery } from '#renderer/shell/stores/focusRecovery.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { Shell } from './Shell.tsx'

let lives = 0

function Conversation() {
  const id = useApp(({ activeId }) => activeId)
  const { setLeft, setRight } = useLayout()
  useFocusRecovery()
  useEffect(() => void lives++, [])
  if (id === 'broken') throw new Error('Broken')
  return (
    <main data-conversation={id ?? 'new'}>
      <button type="button" data-show-sidebar="" onClick={() => setLeft(true)}>
        Show sidebar
      </button>
      <button type="button" data-show-panel="" onClick={() => setRight(true)}>
        Show panel
      </button>
      <div data-composer="">
        <textarea aria-label="Message" />
      </div>
    </main>
  )
}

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
      <button type="button" onClick={() => setLeft(false)}>
        Hide sidebar
      </button>
    </nav>
  )
}

fill(ConversationSlot, Conversation)
fill(SidebarSlot, Sidebar)
fill(RightPanelSlot, () => (
  <aside data-right-panel="" style={{ overflow: 'auto' }}>
    <input aria-label="Terminal" style={{ marginBlock: 2000 }} />
  </aside>
))
fill(CustomizeSlot, () => (
  <main data-vuzez-center="">
    <button type="button" onClick={() => openSettings()}>
      Settings
    </button>
  </main>
))
fill(SettingsSlot, ({ onClose }: { onClose(): void }) => (
  <button type="button" style={{ position: 'fixed', bottom: 0 }} onClick={onClose}>
    Done
  </button>
))

const find = (selector: string) => document.querySelector<HTMLElement>(selector)
const button = (name: string) => page.getByRole('button', { name, exact: true })
const shown = () => find('[data-conversation]')?.dataset.conversation

async function resize(width: number) {
  await page.viewport(width, 700)
  await expect.poll(() => innerWidth).toBe(width)
}

async function open(ids = ['first', 'second']) {
  const world = createWorld()
  for (const id of ids) world.thread(id)
  const window = showInWindow(<Shell />, { world })
  onTestFinished(closeOverlays)
  if (innerWidth >= 900) await expect.element(button(ids.at(-1)!)).toBeVisible()
  return window
}

beforeEach(async () => {
  lives = 0
  await resize(1300)
})

describe('a link', () => {
  test('opens its conversation once, and works again later', async () => {
    await open()
    for (const _ of [1, 2]) {
      writeHash('#/c/first')
      await expect.poll(shown).toBe('first')
      await button('second').click()
      await expect.poll(shown).toBe('second')
    }
  })

  test('finds a conversation that is too old for the list', async () => {
    await open(Array.from({ length: 60 }, (_, at) => `c${at}`))
    expect(button('c0').query()).toBe(null)
    writeHash('#/c/c0')
    await expect.element(button('c0')).toBeInTheDocument()
    expect([shown(), find('[data-route-missing]')]).toEqual(['c0', null])
  })

  test.each([
    ['#/c/gone', 'data-route-missing'],
    ['#/nowhere', 'data-route-not-found'],
    ['#/automations', 'data-route-not-found'],
  ])('to %s says so, and takes nothing away', async (hash, marker) => {
    await open()
    writeHash(hash)
    await expect.poll(() => document.activeElement?.closest('main')?.hasAttribute(marker)).toBe(true)
    expect(find('[data-route-announce]')?.textContent).toContain(document.activeElement?.textContent)
    await page.getByRole('button').click()
    await expect.element(page.getByRole('textbox')).toBeVisible()
    expect([lives, location.hash]).toEqual([1, '#/'])
  })
})

describe('the settings', () => {
  test('lead back to where one was, and to what had the focus', async () => {
    await open()
    openCustomize('skills')
    await button('Settings').click()
    await button('Done').click()
    await expect.element(button('Settings')).toHaveFocus()
    expect(location.hash).toBe('#/customize/skills')
  })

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
      await expect.poll(() => [isParked(), panel.scrollTop]).toEqual([false, 900])
    }
    expect(find('[data-right-panel]')).toBe(panel)
  })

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
    await page.getByRole('separator').dblClick()
    await expect.poll(width).toBe(268)
  })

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

  test('leave the focus to the composer when they close with it', async () => {
    vi.spyOn(document, 'hasFocus').mockReturnValue(true)
    await open()
    await button('Hide sidebar').click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
  })

  test('are gone through in a ring, without those that are closed', async () => {
    await open()
    const step = (direction: 1 | -1) => {
      cycleRegionFocus(direction)
      return document.activeElement?.ariaLabel ?? document.activeElement?.textContent
    }
    expect([step(1), step(1), step(1), step(1), step(-1)]).toEqual([
      'second',
      'Show sidebar',
      'Message',
      'second',
      'Message',
    ])
  })
})

test('a view that fails leaves the rest working, and is tried again elsewhere', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await open(['broken', 'fine'])
  await button('broken').click()
  await expect.poll(() => find('[data-render-failed]')?.dataset.renderName).toBe('conversation')
  await button('fine').click()
  await expect.poll(shown).toBe('fine')
})

test('the conversation is built anew for another person, but not for the first', async () => {
  const { tell } = await open()
  tell(hostState({}, 'ann'))
  await button('first').click()
  expect(lives).toBe(1)
  tell(hostState({}, 'bob'))
  await expect.poll(() => lives).toBe(2)
})
