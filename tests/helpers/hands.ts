/** Two ways to use a window, so that one story can be told twice: with a pointer, and by keyboard alone. */
import type { Locator, Page } from 'playwright'
import { until } from './processes.ts'
import type { MainWindow } from './window.ts'

export interface Hands {
  name: string
  /** A button, or a row that acts as one. */
  press(control: Locator): Promise<void>
  /** Goes on writing in a field. */
  type(field: Locator, text: string): Promise<void>
  /** In the window in which the host lets one be chosen, from the folder above it. */
  chooseFolder(chooser: Page, name: string): Promise<void>
  /** The command that waits. */
  allow(window: MainWindow): Promise<void>
  /** The question that waits, by the words of an option and its place among them. */
  answer(window: MainWindow, option: string, number: number): Promise<void>
  stop(window: MainWindow): Promise<void>
  /** Up in the transcript, and back to its end. */
  leafBack(window: MainWindow): Promise<void>
  toEnd(window: MainWindow): Promise<void>
  attach(window: MainWindow, png: { path: string; bytes: Buffer }): Promise<void>
  rename(window: MainWindow, from: string, to: string): Promise<void>
}

export const pointer: Hands = {
  name: 'with a pointer',
  press: (control) => control.click().catch(unlessClosed(control.page())),
  async type(field, text) {
    await field.click()
    await field.page().keyboard.type(text)
  },
  async chooseFolder(chooser, name) {
    await chooser.getByRole('option', { name }).click()
    await pointer.press(chooser.getByRole('button', { name: 'Open' }))
  },
  allow: ({ button }) => button('Allow once').click(),
  answer: ({ transcript }, option) => transcript.getByRole('button', { name: option }).click(),
  stop: ({ button }) => button('Stop').click(),
  async leafBack({ page, transcript }) {
    await transcript.hover()
    await page.mouse.wheel(0, -400)
  },
  toEnd: ({ page }) => page.locator('[data-jump-to-bottom]').click(),
  async attach({ page, composer }, { path }) {
    const { x, y } = (await composer.boundingBox())!
    const browser = await page.context().newCDPSession(page)
    const data = { items: [], files: [path], dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await browser.send('Input.dispatchDragEvent', { type, x: x + 10, y: y + 10, data })
    }
  },
  async rename({ page, sidebar, session }, from, to) {
    await session(from).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Rename' }).click()
    await replaceWords(sidebar.getByRole('textbox'), to)
  },
}

/** It never puts the focus anywhere itself: what its keys can't reach, a person can't either. */
export const keyboard: Hands = {
  name: 'by keyboard alone',
  async press(control) {
    await reach(control)
    await control.page().keyboard.press('Enter').catch(unlessClosed(control.page()))
  },
  async type(field, text) {
    await reach(field)
    await field.page().keyboard.type(text)
  },
  async chooseFolder(chooser, name) {
    await focusComes(chooser.getByRole('listbox'))
    await chooser.keyboard.type(name)
    await chooser.getByRole('option', { name, selected: true }).waitFor()
    await keyboard.press(chooser.getByRole('button', { name: 'Open' }))
  },
  async allow({ page, approval, button }) {
    // It takes no answer in its first moments: the key may have been meant for something else.
    await approval.getByRole('button', { name: 'Allow once', disabled: false }).waitFor()
    await page.keyboard.press('Control+Shift+A')
    await focusComes(button('Deny'))
    await page.keyboard.press('y')
  },
  async answer({ page, transcript }, option, number) {
    const asked = transcript.getByRole('toolbar').filter({ has: page.getByRole('button', { name: option }) })
    await asked.waitFor()
    await page.keyboard.press('Control+Shift+A')
    await focusComes(asked)
    await page.keyboard.press(String(number))
  },
  async stop({ page, composer }) {
    await reach(composer)
    await page.keyboard.press('Escape')
  },
  async leafBack({ page, transcript }) {
    await reach(transcript)
    await page.keyboard.press('PageUp')
  },
  toEnd: ({ page }) => page.keyboard.press('End'),
  async attach({ page, composer }, { bytes }) {
    await reach(composer)
    // As another program would have left it there; our own pages have no right to.
    const browser = await page.context().browser()!.newBrowserCDPSession()
    const { origin } = new URL(page.url())
    await browser.send('Browser.setPermission', { origin, permission: { name: 'clipboard-write' }, setting: 'granted' })
    await page.evaluate(
      (bytes) => {
        const png = new Blob([new Uint8Array(bytes)], { type: 'image/png' })
        return navigator.clipboard.write([new ClipboardItem({ [png.type]: png })])
      },
      [...bytes],
    )
    await page.keyboard.press('Control+v')
  },
  async rename({ page, sidebar }, _, to) {
    await page.keyboard.press('Control+Alt+r')
    await replaceWords(sidebar.getByRole('textbox'), to)
  },
}

export const bothHands = [pointer, keyboard]

/** A dialog can be gone before the browser has confirmed the press that closed it. */
const unlessClosed = (page: Page) => (error: unknown) =>
  until('it has closed', () => page.isClosed(), 10_000).then(
    () => {},
    () => Promise.reject(error),
  )

/** Waits until the page itself has put the focus there, or inside. */
export const focusComes = (place: Locator) =>
  until(`the focus comes to ${place}`, () => place.evaluate((element) => element.contains(document.activeElement)))

async function replaceWords(field: Locator, words: string) {
  await focusComes(field)
  await field.page().keyboard.type(words)
  await field.page().keyboard.press('Enter')
}

/** Tab leads from one control or toolbar to the next (out of code after Escape), and the arrow keys lead through a toolbar. */
async function reach(control: Locator) {
  for (let presses = 0; presses < 80; presses++) {
    const key = await control.evaluate((target) => {
      const focused = document.activeElement!
      if (focused === target) return null
      const toolbar = target.closest('[role="toolbar"]')
      const isAmongItems = toolbar?.contains(focused) && focused.hasAttribute('data-orientation')
      const isInCode = focused.matches('.cm-content:not([aria-readonly])')
      if (!toolbar || !isAmongItems || target.tabIndex >= 0) return isInCode ? 'Escape, Tab' : 'Tab'
      const isAhead = focused.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_FOLLOWING
      const [on, back] = toolbar.ariaOrientation === 'vertical' ? ['Down', 'Up'] : ['Right', 'Left']
      return `Arrow${isAhead ? on : back}`
    })
    if (key === null) return
    for (const one of key.split(', ')) await control.page().keyboard.press(one)
  }
  throw new Error(`No key leads to ${control}`)
}
