/*
 * Damages the stored sessions between two runs in the same place, then checks that the second run
 * tells of it and shows the same rows. The first host must have ended before the file is
 * overwritten.
 */
import { existsSync, openSync, closeSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { windowOf } from '../helpers/window.ts'
import { leavePicture, sitDown } from './steps.ts'

test('a store that was damaged while nobody used it: a window says what was saved, and it is all there', async () => {
  const { application, window, place } = await sitDown()
  await window.talk('list')
  const rows = await window.rows()
  await application.quit()

  // `r+` writes into the existing file without emptying it, so only its first 4096 bytes become
  // zeros and the rest stays.
  const store = openSync(join(place.root, '.ridavuz/tasks/runtime/store.db'), 'r+')
  writeSync(store, Buffer.alloc(4096), 0, 4096, 0)
  closeSync(store)

  const again = await startForTest(place)
  const dialog = await again.dialog('message')
  await dialog.getByText('The file with your sessions was damaged.').waitFor()
  const said = await dialog.locator('body').innerText()
  expect(said).toContain('Sessions saved: 1.')
  // Takes the rest of that line after `~`, which stands for the place's root here: `~/a/b` is
  // looked up as `a/b` under it.
  const kept = /kept in this folder:\n~(.+)/.exec(said)![1]!
  expect(existsSync(join(place.root, kept, 'store.db'))).toBe(true)
  await leavePicture(windowOf(dialog), 'damaged store')
  await keyboard.press(dialog.getByRole('button', { name: 'Close' }))

  const next = windowOf(again.page)
  await next.open('list')
  await expect.poll(next.rows).toEqual(rows)
})
