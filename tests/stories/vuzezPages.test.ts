/** The Vuzez's own pages: what the person changes there holds everywhere, and what they write there isn't lost. */
import { expect, test } from 'vitest'
import { pictureFile, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { killIfThere, until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { openAbout, openProject, say, sitDown } from './steps.ts'

test('memory is turned off and on again by keyboard alone', async () => {
  const { application, window } = await sitDown(keyboard)
  const { page, button } = window
  await openAbout(page)
  await keyboard.press(button(/^Memory/))
  await keyboard.press(button('Turn off memory'))
  await page.getByRole('heading', { name: 'Memory is off' }).waitFor()
  await keyboard.press(button('Back'))
  // Going back puts the focus on the button that led to the page, and its name now tells the new
  // state. That is why a bare Enter opens the page again.
  await focusComes(button(/^Memory.*Memory is off/))
  await page.keyboard.press('Enter')
  await keyboard.press(button('Turn on memory'))
  await button('Turn off memory').waitFor()
  // Each Escape goes up one level: from memory to the list of pages, and from there to the
  // composer.
  await page.keyboard.press('Escape')
  await focusComes(button(/^Memory.*Nothing yet/))
  await page.keyboard.press('Escape')
  await focusComes(window.composer)
  expect(await application.quit()).toBe(0)
})

test('a half-written soul is there again, whatever closes its page', async () => {
  const { application, window, place } = await sitDown(keyboard)
  const { page, button, composer } = window
  const soul = page.locator('[data-soul-editor]')
  // Takes the page as a parameter because it is used in both windows and after the restart.
  // `soul`, in contrast, belongs to the first window.
  const openSoul = async (on = page) => {
    await openAbout(on)
    await keyboard.press(on.getByRole('button', { name: /^Soul/ }))
  }
  await openSoul()
  await keyboard.press(button('Edit'))
  await focusComes(soul)
  await page.keyboard.type('Be calm.')
  await keyboard.press(button('Back'))
  await focusComes(button(/^Soul/))
  // No press of "Edit" is needed this time: with a draft at hand, the page opens in the editor.
  // The cursor is at the end, so the next words are added to `Be calm.`.
  await page.keyboard.press('Enter')
  await focusComes(soul)
  await page.keyboard.type(' Be brief.')
  // The second way to leave the page, after "Back". The draft is now `Be calm. Be brief.`, and it
  // hasn't been saved.
  await page.keyboard.press('Control+N')
  await focusComes(composer)

  const other = windowOf(await application.openWindow(page))
  await openProject(keyboard, application, other)
  // A list that is open when the folder comes would close.
  await other.ready()
  await openSoul(other.page)
  await keyboard.press(other.button('Edit'))
  await other.page.keyboard.type('Be bold.')
  await other.page.keyboard.press('Control+S')
  // "Edit" is back once the editor has closed, so the soul is saved before the first window looks
  // at it.
  await other.button('Edit').waitFor()

  await openSoul()
  await page.getByText('The soul was changed elsewhere.').first().waitFor()
  // The other window's `Be bold.` is announced, but doesn't replace what was being written here.
  expect(await soul.inputValue()).toBe('Be calm. Be brief.')
  await page.screenshot({ path: pictureFile('soul changed elsewhere') })
  // Everything is killed instead of quit, so no step that runs on quitting can save the draft. One
  // process may end because another did, hence `killIfThere`.
  for (const pid of place.processes()) killIfThere(pid)
  await application.exit

  const next = await startForTest(place)
  await windowOf(next.page).ready()
  await openSoul(next.page)
  await expect.poll(() => next.page.locator('[data-soul-editor]').inputValue()).toBe('Be calm. Be brief.')
  // Reloading gives up the draft for the saved soul. Both have thus outlived the kill: the draft
  // as a draft, and `Be bold.` as the soul.
  await keyboard.press(next.page.getByRole('button', { name: 'Reload' }))
  await expect.poll(() => next.page.locator('[data-soul-editor]').inputValue()).toBe('Be bold.')
  expect(await next.quit()).toBe(0)
}, 240_000)

test('by keyboard alone it gets another name and colour, which show everywhere, and is asked', async () => {
  const { application, window } = await sitDown(keyboard)
  const { page, button, sidebar } = window
  await openAbout(page)
  await keyboard.press(button('Edit name').last())
  await focusComes(page.getByRole('textbox', { name: 'Name' }))
  await page.keyboard.type('Otto')
  await page.keyboard.press('Enter')
  await sidebar.getByRole('button', { name: 'Otto, Idle' }).waitFor()
  await focusComes(button('Edit name').last())

  // The pet is drawn on canvases, so its colour can't be read from the markup. The pictures are
  // compared as data instead, in document order.
  const drawn = () =>
    page.locator('[data-dot-pet]').evaluateAll((all: HTMLCanvasElement[]) => all.map((one) => one.toDataURL()))
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    await page.locator(`[data-theme="${colorScheme}"]`).waitFor()
    // Taken after the theme has changed, so that a difference that comes from the theme doesn't
    // pass for the new colour.
    const before = await drawn()
    expect(before).toHaveLength(3)
    await keyboard.press(page.getByRole('radio', { checked: true }))
    // In a group of radio buttons an arrow key moves to the next one and chooses it.
    await page.keyboard.press('ArrowRight')
    await until('sidebar, first page and profile have another colour', async () => {
      const now = await drawn()
      return now.every((picture, at) => picture !== before[at])
    })
  }

  await page.keyboard.press('Escape')
  await say(keyboard, window, 'run true')
  await keyboard.allow(window)
  await window.answered()
  await page.keyboard.press('Control+Shift+H')
  await page.getByRole('region', { name: 'Full view' }).getByRole('img', { name: /^Otto/ }).waitFor()
  await say(keyboard, window, '/vuzez name Bella')
  await page.getByRole('heading', { name: 'Bella' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('region', { name: 'Full view' }).waitFor({ state: 'detached' })
  expect(await application.quit()).toBe(0)
})
