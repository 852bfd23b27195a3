/*
 * Runs one story once for each entry of `bothHands`. A window is filled with a running command,
 * two waiting messages, a picture and half a sentence, and is then quit at once. A second start in
 * the same place must show all of it again, at the same bounds. Then the person finishes the
 * sentence, sends the waiting messages on, and the Engine is asked what arrived. The place is all
 * that the two starts share, so the first must have exited before the second begins.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startForTest } from '../helpers/forTest.ts'
import { bothHands, focusComes, keyboard } from '../helpers/hands.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { imageWidths, lastRow, say, sitDown } from './steps.ts'

test.each(bothHands)('who quits in the middle of a draft finds everything again, $name', async (hands) => {
  const { application, window, place } = await sitDown(hands)
  const bounds = { left: 90, top: 60, width: 1010, height: 720 }
  await placeOf(window.page, bounds)

  await say(hands, window, 'run sleep 600')
  await hands.allow(window)
  await window.transcript.getByRole('img', { name: 'Running' }).waitFor()
  // `sleep 600` outlasts the test, so these two cannot be answered now and stay in the queue.
  for (const text of ['list', 'find nothing']) await say(hands, window, text, 'Control+Enter')
  const bytes = await window.page.screenshot({ clip: { x: 0, y: 0, width: 120, height: 80 } })
  const path = join(place.root, 'sketch.png')
  writeFileSync(path, bytes)
  // Both forms are given, since the hands differ in how they attach: one may use the file, another
  // only its bytes.
  await hands.attach(window, { path, bytes })
  await expect.poll(() => imageWidths(window)).toEqual([120])
  await hands.type(window.composer, 'Make it look like th')

  // At once, with no time to store anything by itself.
  if (hands === keyboard) await window.page.keyboard.press('Control+q')
  else await application.closeWindow(window.page)
  await hands.press((await application.dialog('message')).getByRole('button', { name: 'Quit' }))
  expect(await application.exit).toBe(0)

  const next = await startForTest(place, { words: [] })
  const back = windowOf(next.page)
  await expect.poll(back.draft).toBe('Make it look like th')
  await expect.poll(() => imageWidths(back)).toEqual([120])
  await expect.poll(back.queued).toEqual(['list', 'find nothing'])
  await expect.poll(back.rows).toContain('person: run sleep 600')
  await back.page.getByRole('navigation', { name: 'Where you are' }).getByText('project').waitFor()
  expect(await next.page.evaluate('ridavuz.state()')).toMatchObject({ workspace: place.folder })
  // Polled, because the window may reach its stored bounds only some time after it has appeared.
  await expect.poll(() => placeOf(back.page)).toEqual(bounds)
  expect(next.pages()).toHaveLength(1)

  // They go on where they were. What waited leaves only when they say so, in its order and once.
  await focusComes(back.composer)
  // Nothing is clicked first: the focus must be in the composer by itself, with the caret at the
  // end, so that 'th' and 'is' become 'this'.
  await back.page.keyboard.type('is')
  expect(await back.draft()).toBe('Make it look like this')
  // The waiting messages have not left by themselves, neither at the start nor on typing.
  expect(await back.queued()).toHaveLength(2)
  await hands.press(back.page.locator('[data-queue-card]').getByRole('button', { name: 'Try again' }))
  // This answers 'find nothing', the last of the queue, so 'list' must have gone before it.
  await expect.poll(() => lastRow(back)).toBe('reply: I find no nothing.')
  await back.idle()
  // Adds no words, and so sends the draft as it stands, together with its picture.
  await say(hands, back, '')
  await expect.poll(() => lastRow(back), { message: 'the image has arrived' }).toContain('Pictures I can’t look at yet')
  const engine = await next.engine()
  const [thread] = await engine.threads()
  const { items } = await engine.thread(thread!.id)
  // The exact list shows the order, and also that no message was lost or sent twice over the two
  // starts.
  expect(items.filter(({ kind }) => kind === 'user_message').map(({ detail }) => detail)).toEqual([
    'run sleep 600',
    'list',
    'find nothing',
    'Make it look like this',
  ])
  expect(await next.quit()).toBe(0)
})
