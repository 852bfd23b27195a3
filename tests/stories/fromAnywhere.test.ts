/** A person is in another program and asks from there. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { virtualDisplay } from '../../scripts/setup/display.mjs'
import { engineRecords } from '../helpers/application.ts'
import { listen, wordsAtFocus } from '../helpers/ears.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { hearNotices } from '../helpers/notices.ts'
import { otherProgram } from '../helpers/otherProgram.ts'
import { isRunning, killIfThere, until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { openAbout, say, sitDown } from './steps.ts'

const { poll } = expect

test('asked from another program, it works elsewhere, waits for half a question, and its answer leads there', async () => {
  const place = placeForTest()
  // The command makes its file in whatever folder it runs in. That tells further down whether the
  // chosen folder was respected.
  const work = 'play\ncall exec_shell {"command":"touch made.txt"}\nthen\nsay At noon.'
  // 160 times 13 characters make 2080, too much for the small window to show whole.
  const long = `call exec_shell {"command":"echo ${'high and low '.repeat(160)}"}`
  const service = await startModelService({ plays: { 'when is high tide?': work, 'how high?': `play\n${long}` } })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const harbour = join(place.root, 'harbour')
  mkdirSync(harbour)
  // Written before the application starts, so that harbour can be chosen in the small window
  // although no window has ever opened it here.
  writeFileSync(join(place.userData, 'folders.json'), JSON.stringify({ folders: [{ path: harbour, openedAt: 1 }] }))
  const screen = await virtualDisplay()
  onTestFinished(screen.end)
  const { application, window } = await sitDown(keyboard, place, { display: screen.name })
  await say(keyboard, window, 'Hello')
  await window.answered()
  // The second window stays without a folder. The first one is brought to the front again, so that
  // it counts as the one used last.
  const second = windowOf(await application.openWindow(window.page))
  await second.sidebar.getByRole('button', { name: 'Choose folder' }).waitFor()
  await window.page.bringToFront()
  // Title and rows together are what the person has before them. The same look is taken again
  // after the work elsewhere, and must give the same.
  const shown = () => Promise.all([window.title.textContent(), window.rows()])
  const before = await shown()
  // Begins to listen before anything is asked, so that no notice can slip by.
  const { told, click } = await hearNotices(application)

  const program = await otherProgram(screen.name)
  await program.use()
  program.ask()
  // Nobody waits until they see the field, not even the first time.
  await poll(program.hasFocus).toBe(false)
  // These keys are sent before the test has even found the small window. They must still end up in
  // its field.
  program.type('when is ')
  const small: Page = await until('the small window', () =>
    application.pages().find((page) => page.url().includes('#/floating/')),
  )
  const field = small.getByRole('combobox', { name: 'Ask Vuzez' })
  const folder = small.getByRole('combobox', { name: 'Folder' })
  // The driver makes the page think that it always has the focus.
  const hasKeys = async () =>
    (await field.evaluate((field) => document.activeElement === field)) && !(await program.hasFocus())
  // Both halves are needed: the page tells which element is active, and the other program tells
  // that the keys no longer go to it.
  await poll(hasKeys).toBe(true)
  await poll(() => wordsAtFocus(small)).toBe('Ask Vuzez, combobox')
  await poll(() => field.inputValue()).toBe('when is ')
  // Escape gives the focus back but must keep the half question. The next visit types only "high
  // tide", and the field then holds "when is high tide".
  program.press('Escape')
  await poll(program.hasFocus).toBe(true)
  const said = await listen(small)
  program.ask()
  await poll(program.hasFocus).toBe(false)
  program.type('high tide')
  await poll(() => field.inputValue()).toBe('when is high tide')
  await folder.selectOption('harbour')
  // With the question mark the text becomes "when is high tide?", the exact key under which the
  // model service has its play.
  await field.press('?')
  await field.press('Enter')
  await poll(program.hasFocus).toBe(true)
  // The command waits for approval while the person is back in the other program, so only the
  // notice can tell them.
  await poll(told).toMatchObject([{ text: 'when is high tide?: Needs you · approve a command' }])
  expect(await said()).toContain('Sending…')

  program.ask()
  await poll(hasKeys).toBe(true)
  await poll(async () => (await said()).join()).toContain('Needs you · when is high tide?')
  await keyboard.press(small.getByRole('button', { name: 'Activity (1)' }))
  await small.getByText('touch made.txt').waitFor()
  // Types nothing: the button is to have the focus, so that what is read aloud there can be
  // checked before Enter is pressed.
  await keyboard.type(small.getByRole('button', { name: 'Allow' }), '')
  await poll(() => wordsAtFocus(small)).toBe('Allow, button, when is high tide?: touch made.txt')
  await until('it is allowed', async () => {
    // In its first moments it takes no answer.
    await small.keyboard.press('Enter')
    // The file decides, not the window: Enter is repeated until the command has left its trace in
    // harbour, the folder chosen above.
    return existsSync(join(harbour, 'made.txt'))
  })
  // The work may already be over when this is read, so both states are right.
  await poll(() => wordsAtFocus(small)).toMatch(/^when is high tide\? (Running|Ready), listitem$/)
  await poll(async () => (await told()).at(-1)?.text).toBe('when is high tide?: Done')
  expect(await shown()).toEqual(before)
  // No window shows that folder: the one that was used last goes there.
  await click((await told()).at(-1)!.id)
  await poll(() => window.title.textContent()).toBe('when is high tide?')
  // The window without a conversation was passed over and still has no title.
  expect(await second.title.count()).toBe(0)

  // What can't be seen whole is decided where it was asked.
  await program.use()
  program.ask()
  await poll(hasKeys).toBe(true)
  program.type('how high')
  // The project folder is named explicitly, since harbour was the last choice.
  await folder.selectOption('project')
  await field.press('?')
  await field.press('Enter')
  await poll(program.hasFocus).toBe(true)
  await poll(async () => (await told()).at(-1)?.text).toBe('how high?: Needs you · approve a command')
  program.ask()
  await poll(hasKeys).toBe(true)
  await keyboard.press(small.getByRole('button', { name: /^Activity/ }))
  const row = small.getByRole('button', { name: /^how high/ })
  await row.waitFor()
  // The row has been waited for, so the list is there and a count of 0 means that no Allow is
  // offered, not that it is still to come.
  expect(await small.getByRole('button', { name: 'Allow' }).count()).toBe(0)
  await keyboard.press(row)
  await window.approval.waitFor()
  expect(await window.title.textContent()).toBe('how high?')

  // However often one has to ask because the Engine stands still, it is one question; and it costs no half-written soul.
  const soul = window.page.locator('[data-soul-editor]')
  await openAbout(window.page)
  await keyboard.press(window.button(/^Soul/))
  await keyboard.press(window.button('Edit'))
  await focusComes(soul)
  // This text is never saved. It has to survive everything that now happens to the Engine.
  await window.page.keyboard.type('Be calm.')
  await program.use()
  program.ask()
  await poll(hasKeys).toBe(true)
  program.type('and at night')
  // The process numbers are noted before the stop, because the same processes have to be ended
  // later. Records can name one that no longer runs, hence the filter in the next line.
  const engines = engineRecords(place).map(({ record }) => record.pid)
  // SIGSTOP freezes a process without ending it: it is still there, but answers nothing.
  for (const pid of engines.filter(isRunning)) process.kill(pid, 'SIGSTOP')
  await field.press('Enter')
  await until(
    'it is sent',
    async () => {
      // Enter is pressed again only when an error shows, as a person would do. That the question
      // got through is seen by the focus going back to the other program.
      if (await small.locator('[data-floating-error]').count()) await field.press('Enter')
      return program.hasFocus()
    },
    90_000,
  )
  for (const pid of engines) killIfThere(pid)
  // The frozen ones must be gone before the application is asked for its Engine, or the threads
  // might be requested from one that can't answer.
  await until('they have ended', () => !engines.some(isRunning))
  const engine = await application.engine()
  const threads = await Promise.all((await engine.threads()).map(({ id }) => engine.thread(id)))
  const asked = threads.filter((thread) => JSON.stringify(thread).includes('and at night'))
  // One thread with one turn. Had a repeated Enter sent the question again, this would be [2] for
  // the same thread or [1, 1] for two of them.
  expect(asked.map(({ turns }) => turns.length)).toEqual([1])
  await keyboard.press(window.button(/^Soul/))
  await focusComes(soul)
  expect(await soul.inputValue()).toBe('Be calm.')
  expect(await application.quit()).toBe(0)
}, 300_000)
