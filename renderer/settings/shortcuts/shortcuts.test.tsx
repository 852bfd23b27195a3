import { beforeEach, describe, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { FloatingPrefs } from '#core/records/floating.ts'
import { setSendKey } from '#renderer/composer/box/preferences.ts'
import { openSettingsWindow } from '#renderer/settings/testing/settings.tsx'
import {
  getShortcutOverrides,
  type ShortcutOverrides,
  setShortcutOverrides,
} from '#renderer/shell/actions/shortcuts/overrides.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Looks the element up at once and not on each retry, so the row must already be there when this
 * is called.
 */
const row = (id: string) => page.elementLocator(document.querySelector(`[data-shortcut="${id}"]`)!)

beforeEach(() => void setShortcutOverrides({}))

/**
 * By default the host accepts: set answers with the bindings it was given. A test can pass one
 * that fails.
 */
async function open(set = async (bindings: ShortcutOverrides) => bindings) {
  const shortcuts = { set, get: async () => ({}), onChange: () => () => {} }
  const settings = openSettingsWindow({ at: '/shortcuts', host: { shortcuts } })
  // The page is loaded by a dynamic import, so its heading is awaited before a test looks for
  // rows.
  await expect.element(page.getByRole('heading', { name: 'Getting around' })).toBeVisible()
  return settings
}

async function press(action: string, keys: string) {
  await button(`Add a shortcut for ${action}`).click()
  // Typed keys go to whatever has the focus, so they must wait until the recording button has it.
  await expect.element(button('Press the keys…')).toHaveFocus()
  await userEvent.keyboard(keys)
}

test('a pressed key is added, and nothing else hears it', async () => {
  const { isClosed } = await open()
  await press('Open home', '{Control>}f{/Control}')
  await expect.element(row('app.home')).toHaveTextContent('Ctrl+F')
  await expect.element(button('Add a shortcut for Open home')).toHaveFocus()
  expect(getShortcutOverrides()).toEqual({ 'app.home': ['Ctrl+F'] })

  // Escape ends the recording only: the settings window stays open.
  await press('Open home', '{Escape}')
  await expect.element(button('Press the keys…')).not.toBeInTheDocument()
  expect(isClosed()).toBe(false)

  await button('Remove Ctrl+F from Open home').click()
  await expect.element(row('app.home')).toHaveTextContent('No shortcut')
  // The remove button is gone with its key, and the focus has moved to the add button of the same
  // row.
  await expect.element(button('Add a shortcut for Open home')).toHaveFocus()
  await button('Reset all shortcuts').click()
  expect(getShortcutOverrides()).toEqual({})
})

test('a key that has a use can be taken over, and the other action keeps its remaining ones', async () => {
  setShortcutOverrides({ 'app.new': ['Mod+N', 'F7'] })
  await open()
  await press('Open home', '{F7}')
  const question = page.getByText('F7 already belongs to “New session”')
  await expect.element(question).toBeVisible()
  // Cancel has the focus and nothing is stored yet: the key moves only after the second button is
  // pressed.
  await expect.element(button('Cancel')).toHaveFocus()
  expect(getShortcutOverrides()).toEqual({ 'app.new': ['Mod+N', 'F7'] })
  await button('Use it here').click()
  await expect.element(question).not.toBeInTheDocument()
  // Only F7 leaves the other action. Mod+N stays with it.
  expect(getShortcutOverrides()).toEqual({ 'app.new': ['Mod+N'], 'app.home': ['F7'] })
})

test('an action that gets its usual key back takes it from whoever has it now', async () => {
  // An empty list means that the action has no key, which differs from having no entry. The reset
  // removes the entry, and the usual key, Ctrl+N here, is taken from app.home, which keeps F7.
  setShortcutOverrides({ 'app.new': [], 'app.home': ['Ctrl+N', 'F7'] })
  await open()
  await row('app.new').getByText('Reset').click()
  expect(getShortcutOverrides()).toEqual({ 'app.home': ['F7'] })
})

test('a key of a command that isn’t there is free', async () => {
  await open()
  await press('Open home', '{Control>}{Shift>}H{/Shift}{/Control}')
  await expect.element(row('app.home')).toHaveTextContent('Ctrl+Shift+H')
  // The key is taken without a question, since its holder has no row here. The holder still gets
  // an empty list, so that the two don't share the key if that command appears.
  expect(getShortcutOverrides()).toEqual({ 'app.home': ['Ctrl+Shift+H'], 'vuzez.full': [] })
})

test.for([
  ['{Shift>}k{/Shift}', 'Add Ctrl, Alt or Cmd'],
  ['{Tab}', 'needed for writing and editing'],
  ['{Control>}-{/Control}', 'changes the zoom'],
])('%s is refused with its reason', async ([keys, reason]) => {
  await open()
  await press('Open home', keys!)
  await expect.element(row('app.home')).toHaveTextContent(reason!)
  expect(getShortcutOverrides()).toEqual({})
})

test('what the host refuses is taken back, and said', async () => {
  // The host refuses to save. The row has to say so and be without the key again.
  await open(() => Promise.reject(new Error('Disk full')))
  await press('Open home', '{F8}')
  await expect.element(row('app.home')).toHaveTextContent('Couldn’t save this setting')
  await expect.element(row('app.home')).toHaveTextContent('No shortcut')
})

test('the search goes by names, keys, slash names and whole groups', async () => {
  setSendKey('mod-enter')
  await open()
  const names = () =>
    [...document.querySelectorAll<HTMLElement>('[data-shortcut]')].map(({ dataset }) => dataset.shortcut)
  const search = page.getByRole('searchbox', { name: 'Find a shortcut' })
  // The first query needs the slash name and the second the written keys; 'ctrl+o' isn't part of a
  // text such as 'ctrl+shift+o'. The third is in the title of a group, so all its rows come,
  // composer-0 to composer-7.
  for (const [query, found] of [
    ['/home', ['app.home']],
    ['ctrl+o', ['app.open_folder']],
    ['message box', Array.from({ length: 8 }, (_, at) => `composer-${at}`)],
  ] as const) {
    await userEvent.fill(search, query)
    await expect.poll(names).toEqual(found)
  }
  await expect.element(row('composer-0')).toHaveTextContent('SendCtrl+↩')
  // A word that matches nothing brings up the button to clear, which empties the field and gives
  // it the focus.
  await userEvent.fill(search, 'submarine')
  await page.getByText('Clear search').click()
  await expect.element(search).toHaveFocus()
  await expect.element(search).toHaveValue('')
})

describe('the keys that work in every program', () => {
  const usual = { shown: false, accelerator: 'Control+Alt+Space', fallback: 'Control+Alt+Space', held: true }

  // Plays the host's side of the global keys. The given prefs win over the usual ones, and a
  // problem makes each change fail. The list it returns is filled later, as the page asks, so it
  // is read at the end of a test.
  async function openWith(prefs: Partial<FloatingPrefs>, problem: 'taken' | null = null) {
    const asked: (string | null)[] = []
    let now = { ...usual, everywhere: true, ...prefs }
    const floatingVuzez = {
      get: async () => now,
      setShown: async () => now,
      async setShortcut(accelerator: string | null = null) {
        asked.push(accelerator)
        // Null means back to the fallback. With a problem nothing changes, and the answer holds
        // the old prefs beside it.
        if (!problem) now = { ...now, accelerator: accelerator ?? now.fallback }
        return { prefs: now, problem }
      },
    }
    openSettingsWindow({ at: '/shortcuts', host: { floatingVuzez } })
    await expect.element(page.getByRole('heading', { name: 'Getting around' })).toBeVisible()
    return asked
  }

  test('are changed by pressing others, and given back', async () => {
    const asked = await openWith({})
    await expect.element(page.getByRole('heading', { name: 'From any app' })).toBeVisible()
    await press('Ask Vuzez', '{Alt>}{F6}{/Alt}')
    await expect.element(row('vuzez.ask')).toHaveTextContent('Alt+F6')
    await press('Ask Vuzez', '{Control>}n{/Control}')
    await expect.element(row('vuzez.ask')).toHaveTextContent('Ctrl+N already belongs to “New session”')
    await button('Reset all shortcuts').click()
    await expect.element(row('vuzez.ask')).toHaveTextContent('Ctrl+Alt+Space')
    // Ctrl+N isn't in the list: the conflict with a key of the main window was found before the
    // host was asked. The null comes from resetting all, which includes the global keys once they
    // are changed.
    expect(asked).toEqual(['Alt+F6', null])
  })

  test('stay as they are when another program has the others', async () => {
    await openWith({}, 'taken')
    // The host still holds the former keys, so the message can say that they work.
    await press('Ask Vuzez', '{Alt>}{F6}{/Alt}')
    await expect
      .element(row('vuzez.ask'))
      .toHaveTextContent('Another app uses that shortcut. Ctrl+Alt+Space still works')
  })

  test('aren’t said to work when other programs have both', async () => {
    // Here held is false, so the message must not promise that the former keys work.
    await openWith({ held: false }, 'taken')
    await press('Ask Vuzez', '{Alt>}{F6}{/Alt}')
    await expect
      .element(row('vuzez.ask'))
      .toHaveTextContent('Another app uses that shortcut, and Ctrl+Alt+Space doesn’t work right now either')
  })

  test('are not offered where no system has them', async () => {
    // Without its only row the group is left out, and its heading with it.
    await openWith({ held: false, everywhere: false })
    await expect.element(page.getByText('From any app')).not.toBeInTheDocument()
  })
})
