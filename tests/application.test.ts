/*
 * Starts the whole application in a place of its own, has the agent list a folder through the
 * window, and looks for the file put there beforehand. It then checks the browser's processes for
 * their sandbox, quits, and waits until none is left. Run by root, the same steps are repeated as
 * an ordinary user.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pictureFile, placeForTest, startForTest } from './helpers/forTest.ts'
import { commandOf, isFiltered, until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'

const root = process.getuid?.() === 0

test.each([
  [root ? 'root' : 'an ordinary user', false],
  // Only root can start something as somebody else; elsewhere the case above is this one.
  ...(root ? [['an ordinary user', true] as const] : []),
] as const)('%s starts it, asks for the files of the folder and sees them', async (who, ordinaryUser) => {
  const place = placeForTest({ ordinaryUser })
  writeFileSync(join(place.folder, 'a story.txt'), 'Once upon a time')
  const application = await startForTest(place)
  const { page } = application

  const window = windowOf(page)
  await window.trust()
  await window.talk('list')
  expect((await window.rows()).at(-1)).toContain('a story.txt')
  await page.screenshot({ path: pictureFile(who) })

  const browser = await application.browserPid()
  // Skipped only where root itself runs the application.
  if (ordinaryUser || !root) {
    expect(commandOf(browser)).not.toContain(' --no-sandbox')
    const renderers = place.processes().filter((pid) => commandOf(pid).includes(' --type=renderer'))
    // `every` is true of an empty list, so there must be a renderer for the next check to mean
    // anything.
    expect(renderers.length).toBeGreaterThan(0)
    expect(renderers.every(isFiltered), 'pages run in the sandbox').toBe(true)
  }
  expect(await application.quit()).toBe(0)
  await until('nothing is left running', () => place.processes().length === 0)
})
