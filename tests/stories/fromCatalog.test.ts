/** A plugin, from the catalog to its last trace: by keyboard alone, in a narrow window, without internet. */
import { appendFileSync, cpSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { runtimeFolder } from '#engine/store/folder.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { commandOf } from '../helpers/processes.ts'
import { placeOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { choose, sitDown } from './steps.ts'

/**
 * Resolved from this module's own place, so it doesn't matter in which folder the tests are
 * started.
 */
const marketplace = fileURLToPath(new URL('../../marketplace', import.meta.url))
const tool = 'mcp_plugin-6-tables-files_show_table'

test('a plugin is looked at, looked at again when it has changed, used, switched off and on, and removed', async () => {
  const place = placeForTest()
  const home = place.environment.RIDAVUZ_HOME!
  const shelf = join(place.root, 'marketplace')
  // Works on a copy, because the test adds a command and a skill to the plugin, and the
  // marketplace of the repository must stay as it is.
  cpSync(marketplace, shelf, { recursive: true })
  mkdirSync(join(shelf, 'tables', 'commands'))
  writeFileSync(join(shelf, 'tables', 'commands', 'who.md'), '---\ndescription: Who is there\n---\nShow all people.')
  mkdirSync(join(shelf, 'tables', 'skills', 'census'), { recursive: true })
  writeFileSync(join(shelf, 'tables', 'skills', 'census', 'SKILL.md'), '---\ndescription: Counts people\n---\nCount.')
  writeFileSync(join(place.folder, 'people.csv'), 'name,town\nAda,London\nBo,Bergen\n')
  // Has to be set before the application starts, since a process gets its environment at its
  // start.
  place.environment.RIDAVUZ_MARKETPLACE_DIR = shelf
  // The key is the text inside who.md, not "/who": the play fits only if the command has been
  // replaced by what it stands for.
  const plays = { 'Show all people': `call ${tool} {"path":"people.csv"}\nthen\nsay There they are.` }
  const service = await startModelService({ plays })
  onTestFinished(service.end)
  nameInSettings(home, service, ['chat'])

  const { window } = await sitDown(keyboard, place)
  const { page } = window
  await placeOf(page, { left: 0, top: 0, width: 720, height: 900 })
  await page.emulateMedia({ colorScheme: 'dark' })
  // The list of commands is read before the plugin brings one.
  await keyboard.type(window.composer, '/')
  // Waits until the list is really there. Only then does the later "/who" show that a list already
  // read takes in new commands.
  await page.getByRole('option').first().waitFor()
  await page.keyboard.press('Backspace')
  await choose(page, 'Control+K', 'plugins', 'Plugins')
  await focusComes(page.getByRole('heading', { level: 1 }))
  await keyboard.press(page.getByRole('button', { name: 'Browse plugins' }))
  await keyboard.press(page.getByRole('button', { name: 'Install: Tables' }))

  // Somebody is quicker than the person: what they say yes to is no longer what lies there.
  const review = page.getByRole('dialog').filter({ hasText: 'What it can do' }).last()
  // The review must be on the screen before the file is changed, so that the change falls between
  // what the person saw and their yes.
  await review.getByText('tables.mjs').waitFor()
  // The files already lie here while the person is still reading, before anything is turned on.
  const installed = join(runtimeFolder(place.environment), 'plugins', 'files')
  const marker = join(place.root, 'marker')
  // Runs as soon as the module is loaded and leaves an empty file as its trace. The import is
  // renamed so that it can't clash with one the module already has, and JSON.stringify makes the
  // path a valid literal.
  const trap = `\nimport { writeFileSync as mark } from 'node:fs'\nmark(${JSON.stringify(marker)}, '')\n`
  appendFileSync(join(installed, readdirSync(installed)[0]!, 'tables.mjs'), trap)
  await keyboard.press(review.getByRole('button', { name: 'Turn on' }))
  await review.getByText('Something changed in the meantime.').waitFor()
  // The first yes was refused before any code of the plugin ran, or the marker would be there.
  expect(existsSync(marker)).toBe(false)
  // This yes is for the files as they are now, with the added lines. So the marker is expected
  // once the plugin is in use.
  await keyboard.press(review.getByRole('button', { name: 'Turn on' }))
  await page.getByText('Tables is on').waitFor()
  const sheet = page.getByRole('dialog', { name: 'Tables' })
  await focusComes(sheet)

  // Two letters for two rounds: one Escape leaves the sheet, the other the page with the plugins,
  // and the composer can be reached again.
  for (const _ of 'ab') await page.keyboard.press('Escape')
  await keyboard.type(window.composer, '/who')
  await page.getByRole('option', { name: 'Who is there' }).waitFor()
  await page.keyboard.press('Enter')
  await keyboard.allow(window)
  await window.answered()
  const table = page.locator('[data-mcp-app="inline"] iframe').contentFrame().getByRole('table')
  // Cells and rows are separated by different white space in innerText, so any of it will do.
  await expect.poll(() => table.innerText()).toMatch(/Ada\s+London\s+Bo\s+Bergen/)
  expect(existsSync(marker), 'what the person has said yes to runs').toBe(true)

  // Looks at the command lines of the processes that belong to this place, so it sees whether the
  // plugin's server really runs, whatever the window says.
  const isServed = () => place.processes().some((pid) => commandOf(pid).includes('tables.mjs'))
  expect(isServed()).toBe(true)
  await page.emulateMedia({ colorScheme: 'light' })
  await choose(page, 'Control+K', 'plugins', 'Plugins')
  const power = page.getByRole('switch', { name: 'Tables' })
  await keyboard.type(power, ' ')
  await page.getByText('Tables is off').waitFor()
  await expect.poll(isServed).toBe(false)
  // Undo brings the plugin back on, and the switch has to follow without being touched.
  await page.keyboard.press('Control+z')
  await expect.poll(() => power.getAttribute('aria-checked')).toBe('true')

  const tab = page.getByRole('tab', { selected: true })
  const turnTo = async (key: string, name: string) => {
    // The locator looks for the selected tab anew each time, so it follows every turn. The empty
    // text only puts the focus there; the key moves along the tabs, and Enter opens the one
    // reached.
    await keyboard.type(tab, '')
    for (const press of [key, 'Enter']) await page.keyboard.press(press)
    await page.getByRole('heading', { level: 1, name }).waitFor()
  }
  // From Plugins, one step right is Connectors, End goes to Hooks as the last, and one step left
  // of that is Skills. Home leads back to Plugins.
  await turnTo('ArrowRight', 'Connectors')
  await turnTo('End', 'Hooks')
  await turnTo('ArrowLeft', 'Skills')
  await keyboard.type(page.getByRole('switch', { name: 'Census' }), ' ')
  await page.getByText('Census is off').waitFor()
  await turnTo('Home', 'Plugins')
  await keyboard.press(page.getByRole('button', { name: 'More for Tables' }))
  await focusComes(page.getByRole('menu'))
  await page.keyboard.press('Control+Backspace')
  // The shortcut alone removes nothing; it has to be confirmed in a dialog. The exact name keeps
  // other buttons with "Remove" in their name out.
  await keyboard.press(page.getByRole('dialog').getByRole('button', { name: 'Remove', exact: true }))
  await page.getByText('Tables was removed').waitFor()
  // The folder that held the plugin's files still exists, since reading it would throw otherwise,
  // but nothing is left in it.
  expect(readdirSync(installed)).toEqual([])
  await focusComes(page.getByRole('heading', { level: 1 }))
  await page.keyboard.press('Escape')
  // The conversation in which the plugin was used outlives it.
  await window.transcript.getByText('There they are.').waitFor()
})
