/*
 * Tries the dialogs, choosers and menus that the shell draws itself, by pressing keys and clicking
 * in a browser. One browser and one `drawn` serve all tests, while each test gets a fresh window
 * whose page records what it hears. Dialogs open in windows that `browser.nextOwn()` hands over;
 * menus are drawn in the page's own tab. A dialog test asks for the next window, opens the dialog
 * without awaiting the answer, acts in it, and only then awaits what it returns.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import type { Display, MenuItem } from '#desktop/shell.ts'
import { buildDrawn } from './build.mjs'
import { createDrawn } from './drawn.ts'
import { startTestInside, type TestWindow } from './testInside.ts'

const folder = mkdtempSync(join(tmpdir(), 'ridavuz-drawn-'))
/**
 * A made-up home inside the temporary folder, so the choosers never start in the real one, and one
 * removal at the end clears it all.
 */
const home = join(folder, 'home')
const area = { x: 0, y: 0, width: 1280, height: 800 }
const display: Display = { id: '0', bounds: area, workArea: area, scale: 1, primary: true }

/** What the page's own code hears while something is drawn over it. */
const listening = `<!doctype html><html lang="de" data-theme="light"><input id="field" value="text"><script>
  heard = []
  for (const type of ['keydown', 'pointerdown', 'click']) addEventListener(type, (e) => heard.push(type + ' ' + e.key))
</script>`

let browser: Awaited<ReturnType<typeof startTestInside>>
let drawn: ReturnType<typeof createDrawn>
let window: TestWindow
let quits = 0

beforeAll(async () => {
  // The documents must be built before the browser starts, because it is given their folder.
  await buildDrawn(join(folder, 'shell'))
  browser = await startTestInside(join(folder, 'shell'))
  drawn = createDrawn(browser.inside, {
    system: 'linux',
    name: 'Ridavuz',
    version: '1.2.3',
    documents: join(folder, 'shell'),
    home,
    user: 'jana',
    // The shell's own language and darkness differ from those of the page, which is German and
    // light. So a test can tell whose look a dialog has taken on: without a window the labels are
    // English.
    languages: () => ['en-GB'],
    dark: () => true,
    displays: { all: () => [display], nearest: () => display, onChange: () => () => {} },
    quit: () => void quits++,
  })
})
afterAll(async () => {
  // `browser` is still undefined if the build failed, and the folder must be removed even then.
  await browser?.end()
  rmSync(folder, { recursive: true, force: true })
})
beforeEach(async () => {
  window = await browser.openWindow(listening)
  // The focus starts in the field, so that tests can check that it returns there.
  await window.tab.focus('#field')
})
afterEach(() => window.tab.close())

/** A dialog can be gone before the browser has confirmed the press that closes it; its answer tells what happened. */
const closing = (press: Promise<void>) => press.catch(() => {})

/**
 * `default` and `cancel` are positions in `buttons`: Enter gives 0 for "Keep", Escape gives 2 for
 * "Cancel".
 */
const question = {
  kind: 'question' as const,
  message: 'Keep the draft?',
  buttons: ['Keep', 'Throw away', 'Cancel'],
  default: 0,
  cancel: 2,
}

describe('a message box', () => {
  // The focus starts on button 0. ArrowLeft goes round from there to the last one, 2, and Tab
  // moves on to 1.
  it.each([
    ['Enter', 0],
    ['Escape', 2],
    ['ArrowLeft Enter', 2],
    ['Tab Enter', 1],
  ])('answers the keys %s with button %i', async (keys, button) => {
    // Asked for before the dialog is opened, so that its window can't appear unnoticed.
    const opened = browser.nextOwn()
    // Not awaited here: the promise settles only once a button is pressed, which happens further
    // down.
    const answer = drawn.dialogs.message(window, question)
    const box = await opened
    // Keys pressed before the first button has the focus could get lost.
    await box.getByRole('button', { name: 'Keep' }).and(box.locator(':focus')).waitFor()
    for (const key of keys.split(' ')) await closing(box.keyboard.press(key))
    expect(await answer).toBe(button)
  })

  it('says what it is about, in the look of its page', async () => {
    const opened = browser.nextOwn()
    const answer = drawn.dialogs.message(window, { ...question, detail: 'It has 3 lines.' })
    const box = await opened
    const dialog = box.getByRole('alertdialog', { name: 'Keep the draft?', description: 'It has 3 lines.' })
    // "Frage" is German for question: the picture is named in the language of the page, not that
    // of the shell.
    await dialog.getByRole('img', { name: 'Frage' }).waitFor()
    expect(await box.locator('html').getAttribute('data-theme')).toBe('light')
    await closing(dialog.getByRole('button', { name: 'Throw away' }).click())
    expect(await answer).toBe(1)
  })

  it('answers "cancel" when it goes in any other way', async () => {
    const aborted = new AbortController()
    const first = browser.nextOwn()
    const byCall = drawn.dialogs.message(window, { ...question, signal: aborted.signal })
    await first
    aborted.abort()
    expect(await byCall).toBe(2)
    // The signal has been aborted already, so the answer comes without anybody touching a window.
    expect(await drawn.dialogs.message(window, { ...question, signal: aborted.signal })).toBe(2)

    const second = browser.nextOwn()
    // Even with no `cancel` given, closing the window answers 2, here the last of the three
    // buttons.
    const byPerson = drawn.dialogs.message(null, { ...question, cancel: undefined })
    await (await second).close()
    expect(await byPerson).toBe(2)

    const third = browser.nextOwn()
    const byOwner = drawn.dialogs.message(window, question)
    const box = await third
    // Listened for before the owner is closed, as the box may vanish before the answer has been
    // checked.
    const gone = box.waitForEvent('close')
    await window.tab.close()
    expect(await byOwner).toBe(2)
    await gone
  })

  // While the box is open neither a key, nor a click, nor the shell's own quit key has an effect.
  // Afterwards the field has the focus again and takes keys as before.
  it('keeps its page still until it is answered', async () => {
    const opened = browser.nextOwn()
    const answer = drawn.dialogs.message(window, question)
    const box = await opened
    await window.tab.keyboard.press('x')
    await window.tab.mouse.click(20, 20)
    // The field still says "text", and the page's listeners, which write down each key and press,
    // have heard nothing.
    expect(await window.tab.evaluate('[field.value, heard]')).toEqual(['text', []])
    expect(drawn.runShellKey(window, 'quit')).toBeUndefined()
    expect(quits).toBe(0)
    await closing(box.getByRole('button', { name: 'Keep' }).click())
    await answer
    // Polled, because the focus may come back a little after the answer.
    await expect.poll(() => window.tab.evaluate('document.activeElement.id')).toBe('field')
    // Moves the caret behind the text, so that the next key makes "textx" wherever the caret was.
    await window.tab.keyboard.press('End')
    await window.tab.keyboard.press('x')
    expect(await window.tab.evaluate('field.value')).toBe('textx')
  })

  it('comes although its page hangs', async () => {
    // This never returns, so it isn't awaited. It can only fail, when the tab closes, and that
    // failure is swallowed so that it doesn't count against the test.
    window.tab.evaluate('for (;;) {}').catch(() => {})
    const opened = browser.nextOwn()
    const answer = drawn.dialogs.message(window, question)
    // The hung page can't tell its look. The test moves the clock on by hand instead of waiting in
    // real time.
    await browser.clock.advance(400)
    await closing((await opened).getByRole('button', { name: 'Throw away' }).click())
    expect(await answer).toBe(1)
  })
})

describe('choosing on the disk', () => {
  beforeEach(() => {
    // Built anew for each test, since one of them makes a folder. `.git` is there to be hidden,
    // `src` to be found one level down, and the capitals of `servers.TOML` to be matched by a kind
    // written in small letters.
    rmSync(home, { recursive: true, force: true })
    for (const path of ['projects/tidepool/src', 'projects/brellum', 'projects/.git', 'Downloads'])
      mkdirSync(join(home, path), { recursive: true })
    for (const file of ['notes.txt', 'setup.json', 'servers.TOML']) writeFileSync(join(home, 'projects', file), '{}')
  })
  const projects = join(home, 'projects')

  it('finds a folder by keys alone, and makes one', async () => {
    const opened = browser.nextOwn()
    const answer = drawn.dialogs.chooseFolder(null, { start: projects, create: true })
    const page = await opened
    const rows = page.getByRole('option')
    // Only folders are listed, in order of their names: the three files and the hidden `.git` are
    // left out.
    await expect.poll(() => rows.allTextContents()).toEqual(['brellum', 'tidepool'])
    // A letter goes to the row that begins with it, and Enter opens that folder.
    await page.keyboard.press('t')
    await page.keyboard.press('Enter')
    await expect.poll(() => rows.allTextContents()).toEqual(['src'])
    // Goes up one folder.
    await page.keyboard.press('Backspace')
    // The folder that one comes from stands out.
    await page.getByRole('option', { name: 'tidepool', selected: true }).waitFor()
    // Shows hidden folders too, which adds `.git` at the top.
    await page.keyboard.press('Control+h')
    await expect.poll(() => rows.allTextContents()).toEqual(['.git', 'brellum', 'tidepool'])

    await page.getByRole('button', { name: 'New folder' }).click()
    const name = page.getByRole('textbox', { name: 'New folder' })
    // This name is taken, so the problem is shown and the field stays for another try.
    await name.fill('brellum')
    await name.press('Enter')
    await page.getByText('Something with this name is already here.').waitFor()
    await name.fill('quay')
    await name.press('Enter')
    // A folder just made is picked at once, so "Open" answers with it and not with the folder
    // around it.
    await page.getByRole('option', { name: 'quay', selected: true }).waitFor()
    await closing(page.getByRole('button', { name: 'Open' }).click())
    expect(await answer).toBe(join(projects, 'quay'))
    expect(existsSync(join(projects, 'quay'))).toBe(true)
  })

  it('follows a typed path, and says in place what is wrong with one', async () => {
    const opened = browser.nextOwn()
    // Neither `gone` nor `away` exists, so the chooser opens the nearest folder above them,
    // `projects`.
    const answer = drawn.dialogs.chooseFolder(null, { start: join(projects, 'gone/away') })
    const page = await opened
    const path = page.getByRole('textbox', { name: 'Folder' })
    await expect.poll(() => path.inputValue()).toBe(projects)
    // Both are read from the shown folder: there is no `nowhere` in it, and `notes.txt` is a file.
    for (const [typed, problem] of [
      ['nowhere', 'This doesn’t exist.'],
      ['notes.txt', 'This is not a folder.'],
    ] as const) {
      await path.fill(typed)
      await path.press('Enter')
      await page.getByRole('status').getByText(problem).waitFor()
    }
    // A path that fails leaves the list as it was, with `brellum` and `tidepool`.
    expect(await page.getByRole('option').count()).toBe(2)
    // The tilde stands for the home that was given to `createDrawn`.
    await path.fill('~/Downloads')
    await path.press('Enter')
    await expect.poll(() => path.inputValue()).toBe(join(home, 'Downloads'))
    // The path is already the shown folder, so a second Enter takes it as the answer.
    await closing(path.press('Enter'))
    expect(await answer).toBe(join(home, 'Downloads'))
  })

  it('shows only files of the chosen kind', async () => {
    const opened = browser.nextOwn()
    const kinds = [
      { name: 'Settings', extensions: ['json', 'toml'] },
      { name: 'All', extensions: ['*'] },
    ]
    const answer = drawn.dialogs.chooseFile(null, { start: projects, kinds })
    const page = await opened
    // Only names with a dot are compared, which leaves out the folders `brellum` and `tidepool`.
    // The list box keeps out the entries of the file type menu, which are options as well.
    const rows = page.getByRole('listbox').getByRole('option').filter({ hasText: '.' })
    await expect.poll(() => rows.allTextContents()).toEqual(['servers.TOML', 'setup.json'])
    // Position 1 is the kind "All", whose `*` lets `notes.txt` in.
    await page.getByRole('combobox', { name: 'File type' }).selectOption({ index: 1 })
    await expect.poll(() => rows.allTextContents()).toEqual(['notes.txt', 'servers.TOML', 'setup.json'])
    await closing(page.getByRole('option', { name: 'notes.txt' }).dblclick())
    expect(await answer).toBe(join(projects, 'notes.txt'))
  })

  it('gives several files where they are asked for, by keys or by hand', async () => {
    for (const byHand of [false, true]) {
      const opened = browser.nextOwn()
      // Without a start the chooser opens in the home, so the path is typed first.
      const answer = drawn.dialogs.chooseFiles(null)
      const page = await opened
      const path = page.getByRole('textbox', { name: 'Folder' })
      await path.fill(projects)
      await path.press('Enter')
      await page.getByRole('option', { name: 'notes.txt' }).click()
      // A plain click picks one row and drops the others, so of the first two clicks only
      // `notes.txt` remains. Control then adds `setup.json`. By keys, Shift+ArrowDown stretches
      // the pick to the next row, `servers.TOML`.
      if (byHand) {
        for (const name of ['tidepool', 'notes.txt']) await page.getByRole('option', { name }).click()
        await page.getByRole('option', { name: 'setup.json' }).click({ modifiers: ['Control'] })
      } else await page.keyboard.press('Shift+ArrowDown')
      expect(await page.getByRole('option', { selected: true }).count()).toBe(2)
      await closing(page.getByRole('button', { name: 'Open' }).click())
      const names = ['notes.txt', byHand ? 'setup.json' : 'servers.TOML']
      expect(await answer).toEqual(names.map((name) => join(projects, name)))
    }
  })

  it('asks before a file is replaced, and adds the ending that was left out', async () => {
    const opened = browser.nextOwn()
    const kinds = [{ name: 'JSON', extensions: ['json'] }]
    const answer = drawn.dialogs.save(null, { name: 'export.json', start: projects, kinds })
    const page = await opened
    // The ending is left alone when the person writes at once.
    await page.getByRole('option', { name: 'setup.json' }).waitFor()
    // Only the part before the ending is selected at first, so typing turns `export.json` into
    // `setup.json`.
    await page.keyboard.type('setup')
    expect(await page.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('setup.json')
    // Without its ending the name is completed to `setup.json`, which exists, so the question
    // comes up.
    await page.getByRole('textbox', { name: 'Name' }).fill('setup')
    await page.keyboard.press('Enter')
    const replace = page.getByRole('alertdialog', { name: 'Replace “setup.json”?' })
    // "Cancel" has the focus, so that a second Enter doesn't replace the file by accident.
    await replace.getByRole('button', { name: 'Cancel' }).and(page.locator(':focus')).waitFor()
    // Escape ends the question alone. The chooser stays, and saving again asks again.
    await page.keyboard.press('Escape')
    await replace.waitFor({ state: 'detached' })
    await page.getByRole('button', { name: 'Save' }).click()
    await closing(replace.getByRole('button', { name: 'Replace' }).click())
    expect(await answer).toBe(join(projects, 'setup.json'))
  })
})

describe('menus', () => {
  // Labels of the items that ran, in order.
  const ran: string[] = []
  // `more` is spread last, so it can add to an item or override it.
  const item = (label: string, more: object = {}): MenuItem => ({ label, run: () => void ran.push(label), ...more })
  // Holds the cases that the keys must get past: hidden and disabled items, separators, one of
  // them at the end, a menu inside a menu, and entries that have a role in place of a label.
  const menu: MenuItem[] = [
    {
      label: 'File',
      items: [
        item('New session', { accelerator: 'CmdOrCtrl+N' }),
        item('Unseen', { visible: false }),
        { kind: 'separator' },
        item('Settings…', { id: 'app.settings', accelerator: 'CmdOrCtrl+,' }),
        item('Update', { enabled: false }),
        { label: 'Recent', items: [item('tidepool'), item('brellum', { checked: true })] },
        { role: 'services' },
        { kind: 'separator' },
      ],
    },
    { role: 'edit_menu' },
    {
      label: 'View',
      items: [{ role: 'zoom_in', visible: false }, item('Look'), { role: 'reset_zoom', enabled: false }],
    },
  ]
  beforeEach(() => {
    // Emptied in place, because the items push into this very array.
    ran.length = 0
    drawn.menus.setApplication(menu)
  })

  /** The element that has the focus, as the accessibility tree tells it: the layer's own elements are closed to pages. */
  async function focused() {
    const session = await window.tab.context().newCDPSession(window.tab)
    const { nodes } = await session.send('Accessibility.getFullAXTree')
    await session.detach()
    // More than one node can be marked as focused, such as the document around a field, so the
    // last one counts.
    const node = nodes.findLast(({ properties }) =>
      properties?.some(({ name, value }) => name === 'focused' && value.value),
    )
    return node ? `${node.role?.value} ${node.name?.value}` : null
  }

  // Hidden and disabled entries shape these paths. ArrowDown from "New session" skips "Unseen" and
  // the separator. End lands on "Recent", past the services entry and the last separator.
  // ArrowLeft goes round from "File" to "View", where "Look" is the first to be seen. Enter on the
  // disabled "Update" runs nothing, so two Escapes are needed, for the list and then the bar.
  it.each([
    ['ArrowDown Enter', 'New session'],
    ['Enter ArrowDown Enter', 'Settings…'],
    ['f s Enter', 'Settings…'],
    ['ArrowDown End ArrowRight ArrowDown Enter', 'brellum'],
    ['ArrowDown r Enter t Enter', 'tidepool'],
    ['ArrowDown ArrowLeft Enter', 'Look'],
    ['v Enter', 'Look'],
    ['ArrowDown u Enter Escape Escape', null],
  ])('runs by the keys %s: %s', async (keys, label) => {
    browser.pressShellKey(window, 'menu')
    await expect.poll(focused).toBe('menuitem File')
    for (const key of keys.split(' ')) await window.tab.keyboard.press(key)
    // The menu is gone once the focus is back in the page's field.
    await expect.poll(focused).toMatch(/^textbox/)
    await expect.poll(() => ran).toEqual(label ? [label] : [])
    // The keys were pressed in the page's own tab, yet its listeners heard none of them.
    expect(await window.tab.evaluate('heard')).toEqual([])
  })

  it('edits in the field that had the focus, in the words of the page’s language', async () => {
    // The browser is shared, so edits from earlier tests are dropped first.
    browser.edits.length = 0
    drawn.menus.openApplication(window)
    await expect.poll(focused).toBe('menuitem File')
    // The letters fit German names: "Bearbeiten" for the edit menu, "Einfügen" for paste.
    for (const key of ['b', 'e', 'Enter']) await window.tab.keyboard.press(key)
    await expect.poll(() => browser.edits).toEqual(['paste'])
    expect(await window.tab.evaluate('document.activeElement.id')).toBe('field')
  })

  it('opens at a point and closes at a press beside it', async () => {
    drawn.menus.popup(window, [item('Copy link'), item('Open')], { x: 700, y: 490 })
    await expect.poll(focused).toBe('menuitem Copy link')
    // Far from the menu at 700, 490, so the press closes it and runs nothing.
    await window.tab.mouse.click(100, 100)
    await expect.poll(focused).toMatch(/^textbox/)
    expect(ran).toEqual([])
  })

  // `zoom_in` is hidden but works and gives 1.1. `reset_zoom` is disabled and `zoom_out` isn't in
  // this menu, so the zoom stays at 1.1. `app.settings` is found by its id.
  it('runs the few keys that are the shell’s own, hidden items too, disabled ones never', () => {
    const key = (name: Parameters<typeof drawn.runShellKey>[1]) => drawn.runShellKey(window, name)
    key('zoom_in')
    expect(window.page.zoom).toBe(1.1)
    key('reset_zoom')
    key('zoom_out')
    expect(window.page.zoom).toBe(1.1)
    key('app.settings')
    expect(ran).toEqual(['Settings…'])
  })
})
