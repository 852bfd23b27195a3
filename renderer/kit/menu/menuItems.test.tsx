/*
 * Runs menus in a real browser, with real clicks and keys, and checks what the page hears and
 * whether the menu is still open. Each test renders into a fresh root through `show`, mostly by
 * way of `open`, which wraps the given items in an open menu. Rendering again without `show(null)`
 * in between updates the same tree, and several tests need that to change props on a living menu.
 * Results that should come about are polled for; those that should not are looked at after the
 * short wait of `settled`.
 */
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import { MenuCheckboxItem, MenuItem, MenuSection } from './Menu.tsx'
import {
  MenuCheckboxItemPart,
  MenuGroupLabel,
  MenuItemIndicator,
  MenuItemPart,
  MenuPopup,
  MenuRadioGroup,
  MenuRadioItem,
  MenuTrigger,
} from './menuParts.tsx'
import { MenuRoot, type MenuRootProps } from './MenuRoot.tsx'

/** A popup that can't be seen from outside. */
const Inside = () => <MenuPopup>Mine</MenuPopup>

let root: Root
/**
 * Flushed, so the page is up to date on return and can be read in the next line. Strict mode also
 * has effects set up, torn down and set up again in development, which the parts have to
 * withstand.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))
/**
 * Exact, since otherwise "New" would match "New: offline" as well.
 */
const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
const radio = (name: string) => page.getByRole('menuitemradio', { name, exact: true })
/**
 * Goes by the open mark and not by the element alone: a popup that is in the page without it
 * counts as closed.
 */
const isOpen = () => !!document.querySelector('[role="menu"][data-open]')
/**
 * For checking that nothing happened, which can't be polled for: a check made at once would pass
 * before a late close.
 */
const settled = () => new Promise((done) => setTimeout(done, 20))
/** An open menu with these items. */
const open = (children: ReactNode, options?: MenuRootProps) =>
  show(
    <MenuRoot defaultOpen {...options}>
      <MenuTrigger>File</MenuTrigger>
      <MenuPopup>{children}</MenuPopup>
    </MenuRoot>,
  )

// A new container and root for each test, so no menu state carries over.
beforeEach(() => {
  document.body.innerHTML = '<main></main>'
  root = createRoot(document.querySelector('main')!)
})
// Unmounting comes first and is flushed, so React takes its nodes out while they are still where
// it put them. Clearing the body then removes the rest.
afterEach(() => {
  flushSync(() => root.unmount())
  document.body.replaceChildren()
})

describe('choosing an item', () => {
  // Each row gives the item's props, how often the menu should hear of the choice, and whether it
  // should still be open afterwards.
  it.each<[what: string, props: Parameters<typeof MenuItemPart>[0], calls: number, open: boolean]>([
    ['tells the menu and closes it', {}, 1, false],
    ['leaves it open when told to', { closeOnSelect: false }, 1, true],
    ['does nothing more when the page prevents it', { onSelect: (event: Event) => event.preventDefault() }, 0, true],
    ['does nothing while it is disabled', { disabled: true }, 0, true],
  ])('%s', async (_, props, calls, stays) => {
    const onAction = vi.fn()
    open(
      <MenuItemPart value="new" {...props}>
        New
      </MenuItemPart>,
      { onAction },
    )
    // Forced, as the click would otherwise wait for the disabled item to become enabled.
    await item('New').click({ force: true })
    await settled()
    // One call gives [['new'], false] for the first row. None gives an empty list, so the disabled
    // row expects [[], true].
    expect([onAction.mock.calls.map(([value]) => value), isOpen()]).toEqual([Array(calls).fill('new'), stays])
  })

  it('waits for what takes a while, and shows what has failed', async () => {
    // One entry per call of the action, in order, so the test decides when and how each of them
    // ends.
    const settle: { done?: () => void; fail?: (reason: unknown) => void }[] = []
    const onAction = vi.fn(() => new Promise<void>((done, fail) => void settle.push({ done, fail })))
    open(
      <MenuItemPart value="new">
        {({ error }: { error?: Error }) => (error ? `New: ${error.message}` : 'New')}
      </MenuItemPart>,
      { onAction },
    )
    await item('New').click()
    await expect.element(item('New')).toHaveAttribute('aria-busy', 'true')
    // A second click while the first is pending must not call the action again, so there is still
    // one entry to settle.
    await item('New').click({ force: true })
    expect(onAction).toHaveBeenCalledTimes(1)
    // A failure reaches the item's children as `error`, ends the busy state and leaves the menu
    // open for another try.
    settle[0]!.fail!(new Error('offline'))
    await expect.element(item('New: offline')).not.toHaveAttribute('aria-busy')
    expect(isOpen()).toBe(true)

    // Closed and opened again, the menu is another one for what was begun before.
    await item('New: offline').click()
    // The second call is now pending, and the menu is closed over it.
    await expect.element(item('New')).toHaveAttribute('aria-busy', 'true')
    await userEvent.keyboard('{Escape}')
    await vi.waitFor(() => expect(isOpen()).toBe(false))
    // Works only because closing by Escape has given the focus back to the trigger, which Enter
    // then presses.
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(isOpen()).toBe(true))
    // Finishes the call begun before the menu was closed. It must not close the menu that has been
    // opened since.
    settle[1]!.done!()
    await settled()
    expect(isOpen()).toBe(true)
    await item('New').click()
    // The third call belongs to the menu as it is open now, so finishing it does close the menu.
    settle[2]!.done!()
    await vi.waitFor(() => expect(isOpen()).toBe(false))
  })

  it('a ready item never waits for its page', async () => {
    // The promise never settles, so the menu would stay open for good if the item waited for what
    // `onClick` returns.
    open(<MenuItem label="New" detail="An empty one" onClick={() => new Promise(() => {}) as never} />)
    await page.getByRole('menuitem').click()
    await vi.waitFor(() => expect(isOpen()).toBe(false))
  })

  it('a link that the page itself follows counts too, once', async () => {
    const chosen = vi.fn()
    const link = (takes: boolean) => (
      <MenuItemPart
        onSelect={chosen}
        // biome-ignore lint/a11y/useValidAnchor: links within the page do just this
        render={<a href="#there" onClick={(event) => takes && event.preventDefault()} />}
      >
        There
      </MenuItemPart>
    )
    // First the page prevents the default and follows the link itself, then the browser follows
    // it. Either way the item is chosen once, which makes two calls in all.
    for (const takes of [true, false]) {
      open(link(takes))
      await item('There').click()
      await vi.waitFor(() => expect(isOpen()).toBe(false))
      // Takes the menu away, so that the next round mounts a new one and `defaultOpen` counts
      // again.
      show(null)
    }
    expect(chosen).toHaveBeenCalledTimes(2)
    open(link(true))
    // A click with Control is no choice: the count stays at two and the menu stays open. The link
    // prevents the default here, so the browser doesn't follow it either.
    await item('There').click({ modifiers: ['Control'] })
    await settled()
    expect([chosen.mock.calls.length, isOpen()]).toEqual([2, true])
  })
})

describe('checks', () => {
  it('toggle, stay open, and tell both the item’s page and the menu’s', async () => {
    const heard: string[] = []
    open(
      <MenuCheckboxItemPart value="time" onCheckedChange={(checked) => heard.push(`item ${checked}`)}>
        Time
        <MenuItemIndicator>✓</MenuItemIndicator>
      </MenuCheckboxItemPart>,
      {
        // Hears of each change after the item does, and may still refuse it. Here it lets the box
        // be checked but not unchecked.
        onCheckedChange(checked, details) {
          heard.push(`menu ${checked} ${details.value}`)
          if (!checked) details.cancel()
        },
      },
    )
    const box = page.getByRole('menuitemcheckbox')
    await box.click()
    await expect.element(box).toBeChecked()
    await expect.element(box).toHaveTextContent('Time✓')
    await box.click()
    await settled()
    // The second click was heard by both as false, yet the box is still checked because the menu's
    // handler cancelled it.
    await expect.element(box).toBeChecked()
    expect([heard, isOpen()]).toEqual([['item true', 'menu true time', 'item false', 'menu false time'], true])
  })

  it('that the page controls wait for it', async () => {
    const changed = vi.fn()
    open(<MenuCheckboxItem label="Time" checked onCheckedChange={changed} closeOnClick />)
    const box = page.getByRole('menuitemcheckbox')
    // The ready item draws its mark as an svg, here from the `checked` that the page gives.
    expect(box.element().querySelector('svg')).not.toBe(null)
    await box.click()
    await vi.waitFor(() => expect(isOpen()).toBe(false))
    // The page hears the wanted value, and nothing but that: one argument, without the details.
    expect(changed.mock.calls).toEqual([[false]])
  })
})

it('radio items: one of each group, also where two groups offer the same', async () => {
  // Shared by both groups, so a change that leaked into the other group would show up as an extra
  // call.
  const changed = vi.fn()
  const menuHeard = vi.fn((_value: string, _details: ChangeDetails) => {})
  const group = (name: string) => (
    <MenuRadioGroup name={name} defaultValue="high" onValueChange={changed}>
      <MenuGroupLabel>{name}</MenuGroupLabel>
      {['low', 'high'].map((value) => (
        <MenuRadioItem key={value} value={value}>
          {name} {value}
          <MenuItemIndicator> ✓</MenuItemIndicator>
        </MenuRadioItem>
      ))}
    </MenuRadioGroup>
  )
  open(
    <>
      {group('Effort')}
      {group('Speed')}
    </>,
    { onValueChange: menuHeard },
  )
  // The text includes the indicator, so this checks both the state and that the mark is drawn in
  // the chosen items only.
  const chosen = () => [...document.querySelectorAll('[aria-checked="true"]')].map((el) => el.textContent)
  expect(chosen()).toEqual(['Effort high ✓', 'Speed high ✓'])
  await radio('Effort low').click()
  await vi.waitFor(() => expect(chosen()).toEqual(['Effort low ✓', 'Speed high ✓']))
  // Choosing the one that is on already is no change: both lists of calls below still hold a
  // single entry.
  await radio('Effort low').click()
  expect(changed.mock.calls).toEqual([['low']])
  // The menu's handler serves all groups, so the details name the one that changed. The group's
  // own handler gets the bare value.
  expect(menuHeard.mock.calls.map(([value, { group: of }]) => [value, of])).toEqual([['low', 'Effort']])
  await expect.element(page.getByRole('group', { name: 'Speed' })).toBeVisible()
  expect(isOpen()).toBe(true)
  // The value that the page controls shows at once, and everywhere.
  const controlled = (value: string) =>
    open(
      <MenuRadioGroup value={value}>
        <MenuRadioItem value="a">
          A<MenuItemIndicator>✓</MenuItemIndicator>
        </MenuRadioItem>
        <MenuRadioItem value="b">
          B<MenuItemIndicator>✓</MenuItemIndicator>
        </MenuRadioItem>
      </MenuRadioGroup>,
    )
  // Both renders are flushed and the second updates the first. The result is read without waiting,
  // so a mark that lagged behind on A would fail the test.
  controlled('a')
  controlled('b')
  expect(chosen()).toEqual(['B✓'])
})

it('a section has a name while it has a label', async () => {
  const view = (label?: string) =>
    open(
      <MenuSection label={label}>
        <MenuItem label="New" />
      </MenuSection>,
    )
  view('Files')
  await expect.element(page.getByRole('group', { name: 'Files' })).toBeVisible()
  // The same section without its label: the reference must go too, or it would point to an element
  // that no longer exists.
  view()
  await vi.waitFor(() => expect(page.getByRole('group').element().hasAttribute('aria-labelledby')).toBe(false))
})

describe('items given as data', () => {
  // One of each kind. The shortcuts are spread over the top level, a submenu and a disabled
  // submenu, for the test of keys below.
  const items: MenuRootProps['items'] = [
    'Plain',
    { value: 'save', label: 'Save', shortcut: 'mod+s' },
    { type: 'separator' },
    { type: 'group', label: 'View', items: [{ type: 'checkbox', value: 'time', label: 'Time', defaultChecked: true }] },
    { type: 'radio-group', name: 'size', value: 'l', label: 'Size', items: [{ value: 'l', label: 'Large' }] },
    { type: 'submenu', label: 'More', items: [{ value: 'deep', label: 'Deep', shortcut: 'mod+d' }] },
    { type: 'submenu', label: 'Off', disabled: true, items: [{ value: 'never', label: 'Never', shortcut: 'mod+e' }] },
  ]

  it('make a menu of their own, until the page brings one', async () => {
    const view = (children?: ReactNode) => (
      <MenuRoot items={items} defaultOpen>
        <MenuTrigger>File</MenuTrigger>
        {children}
      </MenuRoot>
    )
    show(view())
    // In document order. "More" and "Off" add one item each, since the items of a closed submenu
    // aren't in the page.
    const roles = [...document.querySelectorAll('[role="menu"] [role]')].map((el) => el.getAttribute('role'))
    expect(roles.join(' ')).toBe(
      'menuitem menuitem separator group menuitemcheckbox group menuitemradio menuitem menuitem',
    )
    await expect.element(page.getByRole('menuitem', { name: 'Save' })).toHaveTextContent(/Ctrl\+S/)
    // The root can't tell from its children that a popup is coming, so its own gives way only once
    // this one is there. Hence the polling, and the check that just one is left.
    show(view(<Inside />))
    await vi.waitFor(() => expect(document.querySelector('[role="menu"]')!.textContent).toBe('Mine'))
    expect(document.querySelectorAll('[role="menu"]')).toHaveLength(1)
  })

  it('have keys that work while the menu is closed', async () => {
    const onAction = vi.fn()
    const view = (itemShortcuts?: boolean) =>
      show(
        <MenuRoot items={items} onAction={onAction} itemShortcuts={itemShortcuts}>
          <MenuTrigger>File</MenuTrigger>
        </MenuRoot>,
      )
    view()
    // Control is held for all three: "s" is an item of the menu itself, "d" one in a closed
    // submenu, and "e" one in a disabled submenu, which stays silent.
    await userEvent.keyboard('{Control>}sde{/Control}')
    expect(onAction.mock.calls.map(([value]) => value)).toEqual(['save', 'deep'])
    view(false)
    await userEvent.keyboard('{Control>}s{/Control}')
    // Still the two calls from before: with `itemShortcuts` off, the same keys do nothing.
    expect(onAction).toHaveBeenCalledTimes(2)
  })
})

it('parts that stand where they can’t work say so', () => {
  // Renders into a root of its own outside the page and gives the message of the first error, or
  // undefined if there was none. Its error handler gathers what React would otherwise report.
  const failure = (node: ReactNode) => {
    const errors: string[] = []
    const own = createRoot(document.createElement('div'), {
      onUncaughtError: (error) => errors.push((error as Error).message),
    })
    flushSync(() => own.render(node))
    own.unmount()
    return errors[0]
  }
  const inMenu = (node: ReactNode) => (
    <MenuRoot defaultOpen>
      <MenuPopup>{node}</MenuPopup>
    </MenuRoot>
  )
  expect(failure(<MenuItemPart>New</MenuItemPart>)).toBe('The menu item part must be used inside its root.')
  expect(failure(inMenu(<MenuRadioItem value="a" />))).toBe('<MenuRadioItem> must be used inside <MenuRadioGroup>.')
  expect(failure(inMenu(<MenuItemIndicator />))).toBe(
    '<MenuItemIndicator> must be used inside a checkbox or radio item.',
  )
  expect(failure(inMenu(<MenuGroupLabel />))).toBe(
    '<MenuGroupLabel> must be used inside <MenuGroup> or <MenuRadioGroup>.',
  )
  // A trigger is the exception: without a root it renders and raises no error.
  expect(failure(<MenuTrigger>File</MenuTrigger>)).toBe(undefined)
})
