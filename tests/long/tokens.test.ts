/**
 * Tool servers elsewhere that take an access token: it reaches them without a sign-in, and is locked after each start. Their
 * page is used by keyboard, in a narrow window.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '#engine/connectors/testing/service.ts'
import { toolProgram } from '#engine/connectors/testing/world.ts'
import { addToolServer } from '../helpers/connectors.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard, pointer } from '../helpers/hands.ts'
import { startKeyring } from '../helpers/keyring.ts'
import { commandOf } from '../helpers/processes.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { choose, lastRow, pick, say } from '../stories/steps.ts'

/**
 * The service is started with it and the form is filled with it. The tool's answer names Ann,
 * which shows that it arrived.
 */
const token = 'the-token-of-ann'
const connector = (page: Page, name: string) => page.locator(`[data-connector="${name}"]`)

/**
 * The page counts as open once its heading has the focus, so that the keys which follow start from
 * there.
 */
async function openConnectors(page: Page) {
  await choose(page, 'Control+K', 'connectors', 'Connectors')
  await focusComes(page.getByRole('heading', { level: 1, name: 'Connectors' }))
}

/** By its form, with a token. */
async function add(page: Page, name: string, url: string) {
  await pick(page.getByRole('button', { name: 'Add', exact: true }), 'Add by hand')
  const dialog = page.getByRole('dialog')
  await focusComes(dialog.getByRole('textbox', { name: 'Name' }))
  await page.keyboard.type(name)
  await keyboard.press(dialog.getByRole('button', { name: 'Command', exact: true }))
  // From `Command` the arrow goes to the neighbouring kind and Enter takes it. The field for an
  // address is looked for only after that.
  for (const key of ['ArrowRight', 'Enter']) await page.keyboard.press(key)
  await keyboard.type(dialog.getByRole('textbox', { name: 'Address' }), url)
  await keyboard.type(dialog.getByLabel('Access token (optional)'), token)
  await page.keyboard.press('Enter')
  // The dialog goes away when the form is accepted. Whether the server can be used is for the
  // caller to await.
  await dialog.waitFor({ state: 'detached' })
}

// Two windows and two starts share one place. In the first start a token is added while nothing
// runs, and another during a turn; in the second they are unlocked and removed, and the file that
// holds them has to go.
test('a token works at once in every folder, cuts no turn short, waits locked for the next day, and goes with its connector', async () => {
  const place = placeForTest()
  const crm = await startService({ token })
  onTestFinished(crm.end)
  const service = await startModelService({
    plays: {
      'List them': [...Array(200).fill('call mcp_shop_list_number_1 {}'), 'then', 'say All of them.'].join('\n'),
      'Who am I?': 'call mcp_crm_who {}\nthen\nsay I have asked.',
      'Wait for it': `call exec_shell {"command":"until [ -e there ]; do sleep 0.1; done"}\nthen\nsay There it is.`,
    },
  })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  // Both starts get this same environment, so the second finds the keyring that the first has
  // used.
  const environment = await startKeyring(place)
  const tokens = join(place.userData, 'connectors', 'tokens.bin')
  const first = await startForTest(place, { environment })
  const window = windowOf(first.page)
  const { page } = window
  await window.trust()
  // The second window needs a folder of its own to choose, and it has to exist before the chooser
  // is used.
  mkdirSync(join(place.root, 'second'))
  const other = windowOf(await first.openWindow(page))
  await other.sidebar.getByRole('button', { name: 'Choose folder' }).click()
  await pointer.chooseFolder(await first.dialog('chooser'), 'second')
  await other.trust()
  await placeOf(page, { left: 0, top: 0, width: 720, height: 900 })
  await placeOf(other.page, { left: 720, top: 0, width: 720, height: 900 })
  const engine = await first.engine()
  await addToolServer(engine, 'shop', 'well', '1')
  // The long list of calls is made through the engine and not by hand. The second start opens this
  // thread by its words, `List them`.
  const thread = await engine.begin(place.folder)
  await engine.say(thread, 'List them')
  await engine.events(thread, ({ event }) => event === 'turn.completed')

  await openConnectors(page)
  await add(page, 'crm', crm.url)
  await connector(page, 'crm').getByText('Ready').waitFor()
  // The other window was opened on its folder before the token was added, and it uses the tool
  // without being started again.
  await say(keyboard, other, 'Who am I?')
  await keyboard.allow(other)
  await other.answered()
  // The last thing said in the latest request to the model is what the tool returned. Looking
  // there shows that the answer came back, not just that a call was made.
  expect(service.asked().at(-1)!.heard!.said.at(-1)!.text).toBe('You are Ann')

  await first.closeWindow(other.page)
  await page.bringToFront()
  await page.keyboard.press('Escape')
  // The command runs until a file named `there` exists, so the turn lasts exactly as long as the
  // test needs it to.
  await say(keyboard, window, 'Wait for it')
  await keyboard.allow(window)
  await openConnectors(page)
  await add(page, 'docs', crm.url)
  // With a turn still running, the new connector has to wait. Only after this is seen is the file
  // written that ends the turn.
  await page.getByText('It takes effect when the work in progress is finished.').first().waitFor()
  writeFileSync(join(place.folder, 'there'), '')
  await connector(page, 'docs').getByText('Ready').waitFor()
  await page.keyboard.press('Escape')
  // The turn has come to its own last words, so adding a connector didn't break it off.
  expect(await lastRow(window)).toMatch(/^reply: There it is\./)
  // Nothing of a sign-in was asked of the server in all this time, neither for `crm` nor for
  // `docs`.
  expect(crm.asked.join()).not.toContain('authorize')
  expect(await first.quit()).toBe(0)
  expect(existsSync(tokens)).toBe(true)

  // Reading what was done with a tool starts nothing, and nor does a turn that needs none.
  const second = await startForTest(place, { environment })
  const next = windowOf(second.page)
  await next.page.emulateMedia({ colorScheme: 'dark' })
  await next.ready()
  await choose(next.page, 'Control+K', 'List them')
  await keyboard.press(next.transcript.getByRole('button', { name: /^Worked for/ }))
  await next.transcript.locator('[data-tool-row]').first().waitFor()
  await next.talk('Anything else?')
  // Opening the old thread, unfolding its tools and talking once have all happened by now. A tool
  // server started by one of them would show up here by its command.
  expect(place.processes().filter((pid) => commandOf(pid).includes(toolProgram))).toEqual([])

  await openConnectors(next.page)
  await keyboard.press(connector(next.page, 'crm').getByRole('button', { name: 'Crm', exact: true }))
  // After a start the token is locked, and the connector becomes ready only when this is pressed.
  await keyboard.press(connector(next.page, 'crm').getByRole('button', { name: 'Unlock' }))
  await connector(next.page, 'crm').getByText('Ready').waitFor()
  // The buttons carry the name with a capital, the attribute has it as it was typed, hence the
  // lower case below.
  for (const name of ['Docs', 'Crm']) {
    await pick(next.button(`More for ${name}`), 'Remove connector')
    await keyboard.press(next.page.getByRole('dialog').getByRole('button', { name: 'Remove' }))
    await connector(next.page, name.toLowerCase()).waitFor({ state: 'detached' })
  }
  // The file may go a moment after the last row does, so it is asked for repeatedly.
  await expect.poll(() => existsSync(tokens)).toBe(false)
}, 240_000)
