/** Tool servers elsewhere that take an access token: it reaches them without a sign-in, and is locked after each start. */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '#engine/connectors/testing/service.ts'
import { toolProgram } from '#engine/connectors/testing/world.ts'
import { addToolServer } from '../helpers/connectors.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { startKeyring } from '../helpers/keyring.ts'
import { commandOf } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { lastRow } from './steps.ts'

const token = 'the-token-of-ann'
/**
 * Looks a connector up by the name it was given, in small letters, and not by the label that its
 * buttons show: 'crm', not 'Crm'.
 */
const connector = (page: Page, name: string) => page.locator(`[data-connector="${name}"]`)

async function openConnectors(page: Page) {
  await page.getByRole('button', { name: 'Plugins', exact: true }).click()
  await page.getByRole('tab', { name: 'Connectors' }).click()
}

/** By its form, with a token. */
async function add(page: Page, name: string, url: string) {
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await page.getByRole('menuitem', { name: /^Add by hand/ }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('textbox', { name: 'Name' }).fill(name)
  await dialog.getByRole('button', { name: 'HTTP' }).click()
  await dialog.getByRole('textbox', { name: 'Address' }).fill(url)
  await dialog.getByLabel('Access token (optional)').fill(token)
  // Enter in the token's field sends the form. The dialog must be gone before a caller goes on
  // with the page behind it.
  await page.keyboard.press('Enter')
  await dialog.waitFor({ state: 'detached' })
}

test('a token works at once, cuts no turn short, waits locked for the next day, and goes with its connector', async () => {
  const place = placeForTest()
  // One service stands behind both connectors, 'crm' and 'docs', so `crm.asked` holds the requests
  // of both.
  const crm = await startService({ token })
  onTestFinished(crm.end)
  // 'List them' makes eight calls to the same tool and then speaks. 'Wait for it' runs a command
  // that ends only when a file named `there` exists, so the test decides how long that turn lasts.
  const service = await startModelService({
    plays: {
      'List them': [...Array(8).fill('call mcp_shop_list_number_1 {}'), 'then', 'say All of them.'].join('\n'),
      'Wait for it': `call exec_shell {"command":"until [ -e there ]; do sleep 0.1; done"}\nthen\nsay There it is.`,
    },
  })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const environment = await startKeyring(place)
  const tokens = join(place.userData, 'connectors', 'tokens.bin')
  const first = await startForTest(place, { environment })
  const window = windowOf(first.page)
  const { page, button } = window
  await window.trust()
  const engine = await first.engine()
  await addToolServer(engine, 'shop', 'well', '1')
  const thread = await engine.begin(place.folder)
  await engine.say(thread, 'List them')
  // This conversation was begun through the Engine and not in the window, so its end is awaited
  // there too.
  await engine.events(thread, ({ event }) => event === 'turn.completed')

  await openConnectors(page)
  await add(page, 'crm', crm.url)
  await connector(page, 'crm').getByText('Ready').waitFor()

  await page.keyboard.press('Escape')
  await window.send('Wait for it')
  // The command starts only when it is allowed. From here the turn is in progress until the file
  // is written.
  await button('Allow once').click()
  await openConnectors(page)
  await add(page, 'docs', crm.url)
  // The second connector is added in the middle of the turn. It is stored, but has to wait until
  // the work is finished.
  await page.getByText('It takes effect when the work in progress is finished.').first().waitFor()
  // Ends the command's loop. The command names the file without a folder, so it must be running in
  // the project's folder to see it.
  writeFileSync(join(place.folder, 'there'), '')
  // Can come only after the turn has ended, which the file has just made possible.
  await connector(page, 'docs').getByText('Ready').waitFor()
  await page.keyboard.press('Escape')
  // The turn has reached its last words, so the new connector did not break it off.
  expect(await lastRow(window)).toMatch(/^reply: There it is\./)
  // All requests are joined into one text, so a single check tells that no sign-in was begun for
  // either connector.
  expect(crm.asked.join()).not.toContain('authorize')
  expect(await first.quit()).toBe(0)
  // The tokens outlast the application. Both starts share the place and the keyring's environment,
  // which the second needs to unlock them.
  expect(existsSync(tokens)).toBe(true)

  // Reading what was done with a tool starts nothing, and nor does a turn that needs none.
  const second = await startForTest(place, { environment })
  const next = windowOf(second.page)
  await next.ready()
  await next.open('List them')
  await next.transcript.getByText(/^Worked for/).click()
  await next.talk('Anything else?')
  // Looked at after both the reading and the talk, so it holds for the two together: the program
  // of 'shop' has not been started.
  expect(place.processes().filter((pid) => commandOf(pid).includes(toolProgram))).toEqual([])

  await openConnectors(next.page)
  await connector(next.page, 'crm').getByRole('button', { name: 'Crm', exact: true }).click()
  // After a new start the stored token is not used until the person unlocks it; only then does the
  // connector become ready.
  await connector(next.page, 'crm').getByRole('button', { name: 'Unlock' }).click()
  await connector(next.page, 'crm').getByText('Ready').waitFor()
  // The labels have a capital and the looked-up names have none, hence `toLowerCase`. Each
  // connector must be gone before the next is removed, so that the two dialogs are not mixed up.
  for (const name of ['Docs', 'Crm']) {
    await connector(next.page, name.toLowerCase())
      .getByRole('button', { name: `More for ${name}` })
      .click()
    await next.page.getByRole('menuitem', { name: 'Remove connector' }).click()
    await next.page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click()
    await connector(next.page, name.toLowerCase()).waitFor({ state: 'detached' })
  }
  // Both tokens lie in this one file, which goes with the last of them. It is polled, as the file
  // may vanish a little later than the row on the page.
  await expect.poll(() => existsSync(tokens)).toBe(false)
}, 240_000)
