/** Whoever doesn't read English: nothing that the application says to them is in it, neither at the start nor at a change. */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { Application } from '../helpers/application.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'

type Code = 'uk' | 'ja' | 'de'
type Texts = Readonly<Record<string, string>>

/**
 * The path is relative, so the tests have to run from the root of the repository.
 */
const read = (file: string): Texts => JSON.parse(readFileSync(`renderer/locales/${file}.json`, 'utf8'))
const catalogs: Record<Code, Texts> = { uk: read('uk'), ja: read('ja'), de: read('de') }
/**
 * Decides what counts as English below: a text needs two letters with a space between them, and a
 * different wording in each of these catalogs. `Save file` qualifies if all three translate it;
 * `Save` alone doesn't, as a single word may be the same elsewhere.
 */
const all = Object.values(catalogs)
/** What can only be English, wherever it stands. */
const english = Object.entries(read('source/english'))
  .filter(([key, text]) => /[a-z] [a-z]/i.test(text) && all.every((texts) => texts[key] && texts[key] !== text))
  .map(([, text]) => text)

const composer = (page: Page) => page.locator('[data-composer] textarea')

/** Notes all English that ever stands in the page, be it for a moment, for as long as this document lives. */
async function watch(page: Page) {
  await page.evaluate((english) => {
    const known = new Set(english)
    const seen = new Set<string>()
    // A whole text node or attribute value has to equal a known text, apart from the space around
    // it. A sentence with a name filled in therefore isn't recognized.
    const note = (text: string | null | undefined) => text && known.has(text.trim()) && seen.add(text.trim())
    const look = () => {
      // Elements are visited for their attributes, such as labels and titles, and text nodes for
      // their words.
      const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
      for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
        if (node instanceof Element) for (const { value } of node.attributes) note(value)
        else note(node.nodeValue)
      }
    }
    look()
    const whatever = { subtree: true, childList: true, characterData: true, attributes: true }
    new MutationObserver(look).observe(document.body, whatever)
    // The set stays in the page, where the returned function reads it later. It would be lost with
    // a reload, so watched windows must not be loaded anew in between.
    Object.assign(globalThis, { englishSeen: seen })
  }, english)
  return () => page.evaluate(() => [...(globalThis as unknown as { englishSeen: Set<string> }).englishSeen])
}

/** The names in the application's menu, which the page's own scripts can't see. */
async function menuOf(page: Page): Promise<string[]> {
  // The accessibility tree, read over the DevTools protocol, includes the menu's items with their
  // names.
  const browser = await page.context().newCDPSession(page)
  const items = async () => {
    const { nodes } = await browser.send('Accessibility.getFullAXTree')
    return nodes.flatMap(({ role, name }) => (role?.value === 'menuitem' ? [String(name?.value)] : []))
  }
  await page.bringToFront()
  await page.keyboard.press('F10')
  const names = await until('the menu', async () => {
    const found = await items()
    // An empty list becomes null so that the waiting goes on until the menu is open.
    return found.length > 0 ? found : null
  })
  await page.keyboard.press('Escape')
  // The menu has to be closed before the caller presses further keys, which it would otherwise
  // receive.
  await until('it has closed', async () => (await items()).length === 0)
  await browser.detach()
  return names
}

/** The window, the menu, and the question before quitting while somebody works. */
async function expectAll(application: Application, code: Code) {
  const texts = catalogs[code]
  for (const page of application.pages()) {
    await page.locator(`html[lang="${code}"]`).waitFor({ state: 'attached' })
    await page.getByRole('navigation', { name: texts['nav.sidebar']!, exact: true }).waitFor()
  }
  // Every window is checked for its language, but the menu and the question only by way of the
  // first one.
  const [page] = application.pages()
  expect(await menuOf(page!)).toEqual(
    expect.arrayContaining(['menu.file', 'menu.view', 'help.menu'].map((key) => texts[key])),
  )
  // The question comes only while a task is running, so `work` has to be called before this
  // function.
  await page!.keyboard.press('Control+q')
  const dialog = await application.dialog('message')
  await dialog.getByText(texts['workspace.stop_running_tasks_and_quit']!).waitFor()
  await dialog.getByRole('button', { name: texts['workspace.stop_and_quit']!, exact: true }).waitFor()
  // Cancelling keeps the application running, so that this check can be repeated after each change
  // of language.
  await pointer.press(dialog.getByRole('button', { name: texts['action.cancel']!, exact: true }))
  await until('the question has gone', () => dialog.isClosed())
}

async function chooseLanguage(page: Page, language: string) {
  await windowOf(page).go('#/settings/appearance?row=language')
  await page.locator('[data-setting="language"]').getByRole('combobox').click()
  await page.locator(`[data-option="${language}"]`).click()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}

test('a system in Ukrainian gets a Ukrainian application, and a change reaches all of it at once', {
  timeout: 240_000,
}, async () => {
  const place = placeForTest()
  // The browser's own texts are English here, as on most such systems.
  const environment = { LANG: 'uk_UA.UTF-8' }
  const first = await startForTest(place, { environment })
  const here = first.page
  const trust = here.getByRole('button', { name: catalogs.uk['action.trust_folder']!, exact: true })
  await trust.waitFor()
  // Starts before the folder is trusted, so that everything which appears from that click on is
  // covered.
  const seenHere = await watch(here)
  await trust.click()
  const work = async (application: Application) => {
    const engine = await application.engine()
    // The command lasts longer than the test may take, so the turn is still running at each
    // question about quitting.
    await engine.say(await engine.begin(place.folder), 'run sleep 600')
  }
  await work(first)
  await expectAll(first, 'uk')

  const there = await first.openWindow(here)
  await composer(there).waitFor()
  // An unfinished message, which has to stay in the composer through both changes of language.
  await composer(here).fill('half a sen')
  const seenThere = await watch(there)
  // German comes last on purpose for what follows: the second start must come up in it, although
  // the system is still Ukrainian.
  for (const code of ['ja', 'de'] as const) {
    await chooseLanguage(here, code)
    await expectAll(first, code)
  }
  expect(await composer(here).inputValue()).toBe('half a sen')
  expect([await seenHere(), await seenThere()]).toEqual([[], []])
  expect(await first.quit()).toBe(0)

  const second = await startForTest(place, { environment })
  await until('both windows', () => second.pages().length === 2)
  await Promise.all(second.pages().map((page) => composer(page).waitFor()))
  // The new start needs a running task of its own, or there would be no question to check.
  await work(second)
  await expectAll(second, 'de')
  const seen = await Promise.all(second.pages().map(watch))
  // `system` gives up the chosen language, and the one from `LANG` applies again: Ukrainian.
  await chooseLanguage(second.page, 'system')
  await expectAll(second, 'uk')
  expect(await Promise.all(seen.map((read) => read()))).toEqual([[], []])
  expect(await second.quit()).toBe(0)
})
