/** A person is in another program and asks from there. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { createHands } from '#core/x11/hands.ts'
import { readKeyboard, signOf } from '#core/x11/keyboard.ts'
import { halves, words } from '#core/x11/packets.ts'
import { activate, showWindow } from '#core/x11/windows.ts'
import { personsDisplay } from '#desktop/system/display.ts'
import { virtualDisplay } from '../../scripts/setup/display.mjs'
import { placeForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { hearNotices } from '../helpers/notices.ts'
import { until } from '../helpers/processes.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { say, sitDown } from './steps.ts'

const { poll } = expect

/** Another program's window, and real keys for whichever has the focus. */
async function otherProgram(name: string) {
  const display = (await personsDisplay({ DISPLAY: name }))!
  const hands = (await createHands(display))!
  const keys = await readKeyboard(display)
  const window = display.newId()
  await display.carryOut(1, 0, words(window, display.root), halves(40, 40, 300, 200, 0, 1), words(0, 0))
  await showWindow(display, window)
  const focused = async () => (await display.ask(43, 0)).word(8)
  function press(...names: (string | number)[]) {
    const held = names.map((key) => keys.find(typeof key === 'number' ? key : signOf(key))!.key)
    for (const key of held) hands.key(key, true)
    for (const key of held.reverse()) hands.key(key, false)
  }
  return {
    press,
    type(text: string) {
      for (const letter of text) press(letter === ' ' ? 'Space' : letter)
    },
    async use() {
      await activate(display, window)
      await poll(focused).toBe(window)
    },
    hasFocus: async () => (await focused()) === window,
  }
}

test('asked from another program, it works elsewhere, waits for half a question, and its answer leads there', async () => {
  const place = placeForTest()
  const work = 'play\ncall exec_shell {"command":"touch made.txt"}\nthen\nsay At noon.'
  const service = await startModelService({ plays: { 'when is high tide?': work } })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const harbour = join(place.root, 'harbour')
  mkdirSync(harbour)
  writeFileSync(join(place.userData, 'folders.json'), JSON.stringify({ folders: [{ path: harbour, openedAt: 1 }] }))
  const screen = await virtualDisplay()
  onTestFinished(screen.end)
  const { application, window } = await sitDown(keyboard, place, { display: screen.name })
  await say(keyboard, window, 'Hello')
  await window.answered()
  const shown = () => Promise.all([window.title.textContent(), window.rows()])
  const before = await shown()
  const { told, click } = await hearNotices(application)

  const program = await otherProgram(screen.name)
  const pressKeys = () => program.press(0xffe3, 0xffe9, 'Space')
  await program.use()
  pressKeys()
  const small: Page = await until('the small window', () =>
    application.pages().find((page) => page.url().includes('#/floating/')),
  )
  const field = small.getByRole('combobox', { name: 'Ask Vuzez' })
  const hasKeys = () => field.evaluate((field) => document.hasFocus() && document.activeElement === field)
  await poll(hasKeys).toBe(true)
  program.type('when is ')
  await poll(() => field.inputValue()).toBe('when is ')
  program.press('Escape')
  await poll(program.hasFocus).toBe(true)
  pressKeys()
  await poll(hasKeys).toBe(true)
  program.type('high tide')
  await small.getByRole('combobox', { name: 'Folder' }).selectOption('harbour')
  await field.press('?')
  await field.press('Enter')
  await poll(program.hasFocus).toBe(true)
  await poll(told).toMatchObject([{ text: 'when is high tide?: Needs you · approve a command' }])

  pressKeys()
  await poll(hasKeys).toBe(true)
  await keyboard.press(small.getByRole('button', { name: 'Activity (1)' }))
  await small.getByText('touch made.txt').waitFor()
  await keyboard.press(small.getByRole('button', { name: 'Allow' }))
  await until('it is allowed', async () => {
    // In its first moments it takes no answer.
    await small.keyboard.press('Enter')
    return existsSync(join(harbour, 'made.txt'))
  })
  await poll(async () => (await told()).at(-1)?.text).toBe('when is high tide?: Done')
  expect(await shown()).toEqual(before)
  await click((await told()).at(-1)!.id)
  await poll(() => window.title.textContent()).toBe('when is high tide?')
  expect(await application.quit()).toBe(0)
})
