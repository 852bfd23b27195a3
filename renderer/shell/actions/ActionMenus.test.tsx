/*
 * Opens the menus of actions on a bench of sessions and messages, by keyboard and by mouse, and
 * checks what they list and what a choice does. `showBench` gives the rows and records the
 * outcome: deletions in `asked`, copies in `copied`, quotes in `inserted`. Most tests open a menu
 * with `openMenuOf`, press a letter and then look at those records. The last test needs no page
 * and gives `menuSections` its entries directly.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { isSessionPinned } from '#renderer/foundation/state/shared/pinned.ts'
import { Menu } from '#renderer/kit/menu/Menu.tsx'
import { menuSelectionText } from '#renderer/shell/keyboard/menuKeyboard.ts'
import { ActionContextMenu, ActionMenu } from './ActionMenus.tsx'
import { menuSections } from './menuActions.ts'
import { setShortcutOverrides } from './shortcuts/overrides.ts'
import { REPLY, showBench } from './testing/bench.tsx'
import type { Action, ActionTarget } from './types.ts'

const keys = userEvent.keyboard
const menu = (name: string) => page.getByRole('menu', { name })
const item = (action: string) => document.querySelector<HTMLElement>(`[data-action="${action}"]`)!

/**
 * Waits until the focus is inside the menu. A letter pressed sooner would go to the element below
 * it.
 */
async function openMenuOf(element: HTMLElement, name: string) {
  element.focus()
  await keys('{Shift>}{F10}{/Shift}')
  await expect.poll(() => menu(name).query()?.contains(document.activeElement)).toBe(true)
}

/**
 * Writes a menu as short lines: `P conversation.pin` for an action, `F >` for a submenu, which has
 * a letter but no action, and `--` for a separator, which has no letter.
 */
const lines = (name: string) =>
  [...menu(name).element().querySelectorAll<HTMLElement>('[role="menuitem"], [role="separator"], hr')].map(
    ({ dataset }) => (dataset.letter ? `${dataset.letter} ${dataset.action ?? '>'}` : '--'),
  )

function Message({ id, text }: { id: string; text: string }) {
  // A function, so the selection is read when the target is asked for and not when the message is
  // drawn.
  const target = (): ActionTarget => {
    const selected = menuSelectionText(id)
    return selected ? { kind: 'selection', text: selected } : { kind: 'message', role: 'reply', id, text }
  }
  return (
    <ActionContextMenu target={target} name={id}>
      <article id={id} data-message-id={id} tabIndex={-1}>
        {text}
      </article>
    </ActionContextMenu>
  )
}

const messages = (
  <>
    <Message id="reply-1" text="Done." />
    <Message id="reply-2" text={REPLY} />
  </>
)
const messageOf = (id: string) => document.getElementById(id)!

test("a row's menu lists what applies, in sections; a letter does once what a click does", async () => {
  const { row, asked, until } = await showBench()
  await openMenuOf(row('b'), 'About b')
  expect(lines('About b')).toEqual([
    ...['P conversation.pin', 'U conversation.read', '--', 'R conversation.rename', 'F >', '--', 'C >', '--'],
    ...['E conversation.archive', '--', 'D conversation.delete'],
  ])
  expect(item('conversation.pin').ariaKeyShortcuts).toBe('Alt+Control+P')
  await keys('d')
  // The whole list is compared, so a letter that also set off a click would show as a second
  // entry.
  await until(() => asked).toEqual(['conversation.delete b true'])
  await expect.element(menu('About b')).not.toBeInTheDocument()

  await userEvent.click(row('a'), { button: 'right' })
  await userEvent.click(document.querySelector('[data-menu-delete]')!)
  await until(() => asked).toEqual(['conversation.delete b true', 'conversation.delete a true'])
  await expect.element(row('a')).toHaveFocus()
})

test('an item that becomes impossible while the menu is open says why, and swallows its letter', async () => {
  const { row, open, beginTurn, asked } = await showBench()
  await open('a')
  await openMenuOf(row('a'), 'About a')
  await beginTurn('a')
  await expect.element(item('conversation.delete')).toHaveAccessibleDescription(/working/i)
  // Neither the letter nor the click may delete now, and neither may close the menu: the `p` after
  // them still has to find it open.
  await keys('d')
  item('conversation.delete').click()
  await keys('p')
  await expect.poll(() => isSessionPinned('a')).toBe(true)
  // Looked at after the pin has gone through, by which time a deletion from the earlier keys would
  // have been recorded.
  expect(asked).toEqual([])
  await expect.element(menu('About a')).not.toBeInTheDocument()
  await openMenuOf(row('a'), 'About a')
  expect(item('conversation.pin').ariaLabel).toBe('Unpin')
})

test.for(['ltr', 'rtl'])('a letter opens a submenu, the next one chooses in it (%s)', async (direction) => {
  const { open, copied, until } = await showBench(messages)
  document.dir = direction
  await open('a')
  await openMenuOf(messageOf('reply-1'), 'reply-1')
  // Only the last reply can be tried again.
  expect(lines('reply-1')).toEqual(['Q message.quote', 'F message.fork', '--', 'C >'])
  // The same letters mean other things one level down, so the focus must have reached the submenu
  // before `t` is pressed.
  await keys('c')
  await expect.element(item('message.copy')).toHaveFocus()
  await keys('t')
  await until(() => copied).toEqual(['Done.'])
  // The direction belongs to the document, which the following tests share.
  document.dir = ''
})

test('selected words are the target in their own message only', async () => {
  const { copied, inserted, until } = await showBench(messages)
  // Selects the first four characters of the text in `reply-2`; what gets copied below is the
  // three of `Use`.
  const select = () =>
    getSelection()!.setBaseAndExtent(messageOf('reply-2').firstChild!, 0, messageOf('reply-2').firstChild!, 4)
  messageOf('reply-2').focus()
  select()
  await openMenuOf(messageOf('reply-2'), 'reply-2')
  await keys('{Control>}c{/Control}')
  await until(() => copied).toEqual(['Use'])

  messageOf('reply-1').focus()
  // The selection lies in `reply-2` while the menu is opened on `reply-1`. `menuSelectionText`
  // finds nothing for that id, so the target is the whole message and `Done.` is quoted.
  select()
  await openMenuOf(messageOf('reply-1'), 'reply-1')
  expect(menuSelectionText('reply-2')).toBeNull()
  await keys('q')
  await until(() => inserted).toEqual(['> Done.\n\n'])
})

test("the person's key is shown, and gives the letter", async () => {
  const { row } = await showBench()
  await openMenuOf(row('a'), 'About a')
  // Set while the menu is open, which has to follow. The first of the two keys is shown and gives
  // the letter `Y`; `ariaKeyShortcuts` names both.
  setShortcutOverrides({ 'conversation.pin': ['Mod+Y', 'F4'] })
  await expect.element(item('conversation.pin')).toHaveTextContent('Ctrl+Y')
  expect([item('conversation.pin').dataset.letter, item('conversation.pin').ariaKeyShortcuts]).toEqual([
    'Y',
    'Control+Y F4',
  ])
})

test('below a button the menu has its own name too, and a chord that works only there', async () => {
  const toggle = vi.fn()
  await showBench(
    <Menu trigger={<button type="button">More</button>}>
      <ActionMenu
        name="Step"
        target={{ kind: 'tools', text: 'ls', command: true, output: null, open: false, toggle }}
      />
    </Menu>,
  )
  // Pressed before the menu is there, when it must do nothing. The count at the end covers both
  // presses: had this one worked too, `toggle` would have been called twice.
  await keys('{Alt>}v{/Alt}')
  await page.getByRole('button', { name: 'More' }).click()
  await expect.element(menu('Step')).toHaveTextContent('Alt+V')
  await keys('{Alt>}v{/Alt}')
  await expect.poll(() => toggle).toHaveBeenCalledOnce()
})

test('a field keeps the menu key; a menu with nothing in it says so', async () => {
  const { field } = await showBench(
    <ActionContextMenu target={{ kind: 'conversation', ids: ['gone'] }} name="Gone">
      <button type="button" id="gone" />
    </ActionContextMenu>,
  )
  field.focus()
  // `dispatchEvent` returns false once a handler has prevented the default, so true means the
  // field keeps its own menu. Without `cancelable` it would be true in any case.
  const key = new KeyboardEvent('keydown', { key: 'ContextMenu', bubbles: true, cancelable: true })
  expect(field.dispatchEvent(key)).toBe(true)
  await openMenuOf(document.getElementById('gone')!, 'Gone')
  await expect.element(menu('Gone').getByRole('menuitem')).toHaveAttribute('aria-disabled', 'true')
})

test('a group that comes back is another section, with a submenu of its own', () => {
  // Each line is group, id and, where there is one, the submenu it belongs to; for `80 b` the
  // parent is undefined.
  const shown = ['80 a copy', '80 b', '80 c copy', '81 d', '80 e copy'].map((line) => {
    const [group, id, parent] = line.split(' ')
    return { action: { id, group: Number(group), parent } as Action, reason: null }
  })
  const ids = menuSections(shown).map((section) =>
    section.map((entry) => ('parent' in entry ? entry.items.map(({ action }) => action.id) : entry.action.id)),
  )
  // `a` and `c` share one submenu, which stands where `a` stood, before `b`. Group 81 ends that
  // section, so when 80 returns with `e`, its `copy` is a new submenu and doesn't join the first.
  expect(ids).toEqual([[['a', 'c'], 'b'], ['d'], [['e']]])
})
