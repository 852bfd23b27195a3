/**
 * Tool servers that another program uses: found, looked at, taken over, and used by the agent, who then wants one more. All by
 * keyboard, in a narrow window.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '#engine/connectors/testing/service.ts'
import { openedAddress, withoutBrowser } from '../helpers/account.ts'
import { toolServer } from '../helpers/connectors.ts'
import { engineAfterLines } from '../helpers/engine.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { startKeyring } from '../helpers/keyring.ts'
import { filesWith, type Place } from '../helpers/place.ts'
import { commandOf } from '../helpers/processes.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { choose, pick, say } from './steps.ts'

/**
 * Searched for as plain text in the page, the application's output and the files, so it must not
 * occur there for another reason.
 */
const password = 'correct-horse-battery'

/** Lets Engines find a service here that is known under another address. */
async function serveAs(place: Place, known: string) {
  const service = await startService({ known })
  onTestFinished(service.end)
  const detour = join(place.root, 'detour.mjs')
  writeFileSync(
    detour,
    `const real = fetch
    globalThis.fetch = (to, more) => real(String(to.url ?? to).replace('${known}', '${service.own}'), more)`,
  )
  return {
    environment: engineAfterLines(place, `export NODE_OPTIONS='--import ${detour}'`),
    // The test's own process does not load the detour, so an address that names the known host is
    // turned round here by hand.
    follow: (address: string) => fetch(address.replace(known, service.own)),
  }
}

test('what another program has is shown, taken over and used, and nothing tells its password', async () => {
  const place = placeForTest()
  // The two calls of 'Pay Ann' differ in one character. `mcp_shop_edit_payment` is `edit_payment`
  // of `shop`; `mcp_shop-edit_payment` is `payment` of `shop_edit`, whose underscore is written as
  // a hyphen there. Without that, both tools would bear the same name.
  const service = await startModelService({
    plays: {
      'Pay Ann': `call mcp_shop_edit_payment {"to":"Ann","amount":7}\ncall mcp_shop-edit_payment {}\nthen\nsay Done.`,
      'What fails?': 'call connect_connector {"id":"sentry"}\nthen\nsay Now I can look.',
    },
  })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  // Kept relative to the place's root, because the last check compares it with what `filesWith`
  // gives.
  const source = join('.cursor', 'mcp.json')
  mkdirSync(join(place.root, '.cursor'))
  const shop = { ...toolServer('well'), env: { SHOP_PASSWORD: password } }
  // The names are chosen to collide: `shop` with `edit_payment` and `shop_edit` with `payment`
  // read the same once they are joined by underscores.
  const setup = { mcpServers: { shop, shop_edit: toolServer('well', '0', 'payment') } }
  writeFileSync(join(place.root, source), JSON.stringify(setup))
  const elsewhere = await serveAs(place, 'https://mcp.sentry.dev')
  // Where two of these parts set the same variable, the later one wins.
  const application = await startForTest(place, {
    environment: { ...withoutBrowser(place), ...(await startKeyring(place)), ...elsewhere.environment },
  })
  const window = windowOf(application.page)
  const { page, button, approval } = window
  await window.trust()
  await placeOf(page, { left: 0, top: 0, width: 720, height: 900 })

  await choose(page, 'Control+K', 'connectors', 'Connectors')
  await focusComes(page.getByRole('heading', { level: 1, name: 'Connectors' }))
  await pick(button('Add'), 'Import from another app')
  const found = (name: string) => page.locator(`[data-setup="${name}"]`)
  expect(await found('shop').innerText()).toMatch(/toolProgram\.mjs well\n.*Copies SHOP_PASSWORD into/s)
  // Importing starts nothing yet: a server is added turned off, and a second press turns it on.
  // 'Ready' is awaited before the next one is touched.
  for (const name of ['shop', 'shop_edit']) {
    await keyboard.press(button(`Add, turned off: ${name}`))
    await keyboard.press(button(`Turn on and check: ${name}`))
    await found(name).getByText('Ready').waitFor()
  }
  // `content` gives the whole markup, so a password in an attribute would be found as well as one
  // in the visible text.
  expect(await page.content()).not.toContain(password)
  // The command must end right after 'well ', which leaves out the server of `shop_edit` with its
  // further arguments.
  const given = place.processes().filter((pid) => commandOf(pid).endsWith('toolProgram.mjs well '))
  // Linux keeps here the environment that a process was started with. If no process were found,
  // the joined text would be empty and the check for the password would fail, so the check after
  // it cannot pass on nothing.
  const environments = given.map((pid) => readFileSync(`/proc/${pid}/environ`, 'utf8'))
  expect(environments.join()).toContain(`SHOP_PASSWORD=${password}`)
  expect(environments.join()).not.toContain('RIDAVUZ_')
  await page.keyboard.press('Escape')
  // The first Escape closes the dialog. The second is meant for what lies beneath, so the dialog
  // must be gone before it is pressed.
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')

  // "edit_payment" of "shop", and "payment" of "shop_edit": what is allowed for one holds for that one.
  await say(keyboard, window, 'Pay Ann')
  await expect.poll(() => approval.innerText()).toMatch(/edit_payment of shop\n.*"to": "Ann".*"amount": 7/s)
  expect(await approval.getAttribute('data-heading')).toBe('Use a connected app?')
  // This covers `edit_payment` of `shop` for the whole session. The question for `payment` of
  // `shop_edit` must come all the same.
  await pick(button('More ways to allow'), 'Allow for this session')
  await expect.poll(() => approval.innerText()).toContain('payment of shop_edit')
  await keyboard.allow(window)
  await window.answered()
  // Looks up the latest request at each call, so the same function serves this turn and the one
  // about Sentry.
  const heard = () => service.asked().at(-1)!.heard!.said
  expect(JSON.stringify(heard())).toMatch(/Paid 7 to Ann.*payment it is/)
  await keyboard.press(window.transcript.getByRole('button', { name: /^Worked for/ }))
  const rows = async () => (await window.rows()).filter((row) => row.startsWith('tools:'))
  await expect
    .poll(rows)
    .toEqual([
      expect.stringContaining('Use Edit payment from shopAllowed · this session'),
      expect.stringContaining('Use Payment from shop-editAllowed · once'),
    ])

  // The agent asks for one more, and hears of it although nobody waits on its page.
  await say(keyboard, window, 'What fails?')
  await page.getByText('Finish signing in in your browser.').waitFor()
  // No browser opens in this test. The address that would have been opened is picked up here, and
  // `follow` then goes to it in the browser's stead.
  const address = await openedAddress(place)
  await page.keyboard.press('Escape')
  expect((await elsewhere.follow(address)).status).toBe(200)
  await window.answered()
  // The call ends only when the sign-in has, so the model hears of the connection in the same
  // turn.
  expect(heard().at(-1)!.text).toMatch(/^Sentry is connected with/)
  expect(await application.quit()).toBe(0)
  expect(application.output()).not.toContain(password)
  // The file it was imported from still holds the password, and no other file of the place has it
  // as plain text.
  expect(filesWith(place, password)).toEqual([source])
}, 240_000)
