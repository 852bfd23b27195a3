/** What the agent has changed goes back, and what a person has set aside comes back, whatever happened in between. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { onThisMachine, until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { askWhereTo, imageWidths, say, sitDown } from './steps.ts'

test('of five files that the agent changed, the one that the person wrote in stays, and they knew before', async () => {
  const place = placeForTest()
  const names = ['one.txt', 'two.txt', 'three.txt', 'four.txt', 'five.txt']
  // The files are read afresh at each call and given in the order of `names`, so a result can be
  // compared with an array by position.
  const words = () => names.map((name) => readFileSync(join(place.folder, name), 'utf8'))
  for (const name of names) writeFileSync(join(place.folder, name), 'old\n')
  // Makes one line of the play for each file. With `{}` the call carries nothing but its path,
  // which is all that the reads need.
  const calls = (tool: string, input: object) =>
    names.map((path) => `call ${tool} ${JSON.stringify({ path, ...input })}`)
  const edits = calls('edit_file', { old_text: 'old', new_text: 'new' })
  // Five reads, five edits and the closing words, parted by 'then'. The play is found by what the
  // person says, so its key must be the very text that is sent below.
  const play = [...calls('read_file', {}), 'then', ...edits, 'then', 'say All five are new.'].join('\n')
  const service = await startModelService({ models: ['stand-in'], plays: { 'Make them new': play } })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const { window } = await sitDown(keyboard, place)
  const { page } = window

  await say(keyboard, window, 'Make them new')
  // One permission for each edit. Ten calls are played but only five are allowed here, so the
  // reads have to pass without a question.
  for (const _ of names) await keyboard.allow(window)
  await window.answered()
  expect(words()).toEqual(names.map(() => 'new\n'))
  // Written only once all five are known to hold 'new', so that this file differs both from what
  // the agent found and from what it left.
  writeFileSync(join(place.folder, 'three.txt'), 'mine\n')

  await keyboard.type(window.composer, '')
  await askWhereTo(window)
  await focusComes(page.getByRole('option', { name: 'Make them new' }))
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog')
  await keyboard.press(dialog.getByRole('button', { name: 'Session only' }))
  // The arrow goes from 'Session only' to the choice beside it, and Enter takes that one. From
  // here on the dialog speaks of files.
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Enter')
  // This has to be waited for first: `allTextContents` does not wait, and would give an empty list
  // while the dialog is still being filled.
  await dialog.getByText('three.txt stays as it is').waitFor()
  const others = names.filter((name) => name !== 'three.txt')
  // Both sides are sorted because the order in the dialog does not matter here. `sort` changes its
  // array in place, but `filter` has made a new one, so `names` keeps the order that `words`
  // relies on.
  expect((await dialog.getByRole('listitem').allTextContents()).sort()).toEqual(others.sort())
  await keyboard.press(dialog.getByRole('button', { name: 'Restore files and continue' }))
  await keyboard.press(dialog.getByRole('button', { name: 'Open the copy' }))
  // Read once, without polling: the files must be back by the time that the copy can be opened.
  expect(words()).toEqual(['old\n', 'old\n', 'mine\n', 'old\n', 'old\n'])
  await expect.poll(window.draft).toBe('Make them new')
})

test('a draft with four pictures that was set aside outlives the browser', async () => {
  const { application, window, place } = await sitDown(keyboard)
  // The widths come out as 100, 200, 300 and 400, so each picture can be told by its width, and
  // the last check covers their order as well as their number.
  for (let count = 1; count <= 4; count++) {
    const bytes = await window.page.screenshot({ clip: { x: 0, y: 0, width: 100 * count, height: 100 } })
    await keyboard.attach(window, { path: '', bytes })
    // Each picture must have arrived before the next is attached, or a smaller one could overtake
    // a larger one and the order would be chance.
    await expect.poll(async () => (await imageWidths(window)).length).toBe(count)
  }
  await keyboard.type(window.composer, 'Which of these?')
  await window.page.keyboard.press('Alt+Shift+S')
  await window.button('Drafts set aside (1)').waitFor()
  await expect.poll(window.draft).toBe('')
  // Time for the draft to be stored. SIGKILL leaves the browser no chance to write anything on its
  // way out, so what is not stored by then is lost.
  await new Promise((later) => setTimeout(later, onThisMachine(1000)))
  process.kill(await application.browserPid(), 'SIGKILL')
  await application.quit()
  // The next start uses the same place, and must not meet processes of this one.
  await until('nothing is left', () => place.processes().length === 0)

  const again = windowOf((await startForTest(place)).page)
  await again.ready()
  // What was set aside stays aside after a start. It comes into the composer only when the person
  // takes it out.
  expect(await again.draft()).toBe('')
  await keyboard.press(again.button('Drafts set aside (1)'))
  await keyboard.press(again.button('Take out'))
  await expect.poll(again.draft).toBe('Which of these?')
  await expect.poll(() => imageWidths(again)).toEqual([100, 200, 300, 400])
})
