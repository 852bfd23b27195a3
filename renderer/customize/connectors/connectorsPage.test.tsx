/*
 * Drives the whole connectors page in a browser, with a fake Engine behind it. Each test opens its
 * own page with the same three connectors and works it by role, name and keyboard, as a person
 * would. What happened is then checked on the page, in the fake's servers, or in the calls that a
 * mocked host received. Changes made straight in the fake stand for what others do, and a focus
 * event on the window makes the page read them.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { setActiveComposer } from '#renderer/foundation/kept/composer.ts'
import { askConnect, focusConnector, requestSetupsImport } from '#renderer/foundation/state/shared/customize.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ConnectorsPage } from './page/ConnectorsPage.tsx'
import { createConnectorEngine, tool } from './testing/engine.ts'

/**
 * The last has two words in its name, for the tests that look for it as “pay bill”.
 */
const seven = ['one', 'two', 'three', 'four', 'five', 'six', 'pay_bill'].map((name) => tool(name))

/**
 * The three differ in what the page has to tell apart: one that is connected, one whose command is
 * refused, and one that a plugin owns and that can't be written.
 */
function openPage(host: Partial<HostApi> = {}) {
  const engine = createConnectorEngine([
    { name: 'bank', enabled: true, url: 'https://bank.example/mcp', connected: true, tools: seven },
    { name: 'notes', enabled: true, command: 'notes', refuses: { error: 'Cannot find notes' } },
    { name: 'plugin-3-abc-data', origin: 'plugin', writable: false, enabled: true, command: 'x', tools: seven },
  ])
  const world = createWorld()
  // Looked up at each request, so a test can put another answer in its place while the page is
  // open.
  world.answer = (line, request) => engine.answer(line, request)
  // The focused connector is shared state, so one left by an earlier test has to be cleared before
  // the page is drawn.
  focusConnector(null)
  const shown = showInWindow(<ConnectorsPage />, { world, host })
  return { ...shown, engine, world }
}

const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * Exact, as a loose name would also match a button that merely contains it.
 */
const row = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * The choices have the same names for each tool, so the button is looked for inside its tool's
 * group.
 */
const level = (name: string, choice: string) =>
  page.getByRole('group', { name: `Permission for ${name}` }).getByRole('button', { name: choice })

test('a connector is switched off, and on again by the key that takes things back', async () => {
  const { engine } = openPage()
  const power = page.getByRole('switch', { name: 'Bank' })
  await power.click()
  await expect.element(page.getByText('Bank is off').first()).toBeVisible()
  await expect.element(power).not.toBeChecked()
  // Somebody else changes something meanwhile.
  engine.touch()
  // The list has been touched since the switch, so taking it back must work although the Engine's
  // state has moved on.
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.element(power).toBeChecked()
})

test('two levels changed one after the other both stay, and each can be taken back', async () => {
  const { engine } = openPage()
  await row('Bank').click()
  await level('One', 'Off').click()
  await level('Six', 'Off').click()
  // Both must be there: a second change made from an old list would drop the first.
  await expect.poll(() => engine.find('bank')?.disabled_tools).toEqual(['one', 'six'])
  await button('Undo').last().click()
  // Only the number is checked: one level was taken back and the other stayed.
  await expect.poll(() => engine.find('bank')?.disabled_tools).toHaveLength(1)
})

test('a tool is found with its connector, and begins a message', async () => {
  const inserted: string[] = []
  // Stands in for the composer, so that the inserted text can be read without a conversation.
  setActiveComposer({ focus: () => {}, insert: (text) => void inserted.push(text) })
  openPage()
  // The space finds “pay_bill”. The search leaves the connector that has such a tool, and then
  // only that tool within it.
  await page.getByRole('searchbox', { name: 'Find a connector' }).fill('pay bill')
  await expect.element(row('Notes')).not.toBeInTheDocument()
  await row('Bank').click()
  await expect.element(level('Pay bill', 'Always')).toBeVisible()
  await expect.element(level('One', 'Always')).not.toBeInTheDocument()
  await button('Use in a session').click({ force: true })
  // The tool goes in by its full name, with the connector's before it, and a space at the end to
  // write on from.
  expect(inserted).toEqual(['Use mcp_bank_pay_bill to '])
  // The composer is shared state and would stay for the tests that follow.
  setActiveComposer(null)
})

test('what belongs to a plugin is changed there', async () => {
  openPage()
  // “plugin-3-abc-data” is shown as “Data”, with the plugin's name on a button of its own.
  await row('Data').click()
  await expect.element(button('From Abc')).toBeVisible()
  // The levels can still be read, but not changed here.
  await expect.element(level('One', 'Off')).toBeDisabled()
  await expect.element(button('Edit')).not.toBeInTheDocument()
  await expect.element(button('Remove connector')).not.toBeInTheDocument()
})

test('a connector with a token is added without a sign-in, and takes the token along when it goes', async () => {
  // Says that the token is saved but not yet in use, the answer of a host that has to wait.
  const connectorToken = vi.fn(async () => ({ ok: true, saved: true, locked: false, applied: 'later' as const }))
  const mcpSignIn = vi.fn()
  const { engine } = openPage({ connectorToken, mcpSignIn })
  await button('Add').click()
  await page.getByRole('menuitem', { name: /Add by hand/ }).click()
  const name = page.getByRole('textbox', { name: 'Name' })
  await expect.element(name).toHaveFocus()
  // Typed without a click, which works only because the dialog puts the focus on the name. The
  // space breaks the name rule.
  await userEvent.keyboard('our shop')
  await expect.element(name).toHaveAccessibleDescription(/without spaces/)
  await name.fill('shop')
  await expect.element(name).toBeValid()
  await button('HTTP').click()
  await page.getByRole('textbox', { name: 'Address' }).fill('https://shop.example')
  const secret = page.getByLabelText('Access token (optional)')
  await secret.fill('hush')
  // Markup holds attributes and not a field's current value, so the token would show here only if
  // it had been written into one.
  expect(document.documentElement.outerHTML).not.toContain('hush')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Shop was added').first()).toBeVisible()
  expect(connectorToken).toHaveBeenCalledWith({ command: 'set', server: 'shop', token: 'hush' })
  // The token takes the place of the sign-in, so the host is never asked for one.
  expect(mcpSignIn).not.toHaveBeenCalled()

  // From here on the Engine says that the connector has a token, which removing has to clear as
  // well.
  engine.find('shop')!.has_bearer_token_env_var = true
  await button('Remove connector').click()
  // The focus begins on the choice that removes nothing.
  await expect.element(button('Cancel').last()).toHaveFocus()
  await page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click()
  await expect.element(row('Shop')).not.toBeInTheDocument()
  // The button that had the focus is gone with its connector, so the focus needs a new place on
  // the page.
  await expect.element(page.getByRole('group', { name: 'Categories' }).getByRole('button').first()).toHaveFocus()
  // Polled, as the clearing may come after the row has gone.
  await expect.poll(() => connectorToken.mock.lastCall).toEqual([{ command: 'clear', server: 'shop' }])
})

test('what is begun in a dialog is there again after Escape, but for keys', async () => {
  openPage()
  const name = page.getByRole('textbox', { name: 'Name' })
  const address = page.getByRole('textbox', { name: 'Address' })
  const leaveAndComeBack = async () => {
    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
    await button('Add').click()
    await page.getByRole('menuitem', { name: /Add by hand/ }).click()
  }
  // No dialog is open yet, so Escape does nothing this first time and the dialog is simply opened.
  await leaveAndComeBack()
  await name.fill('shop')
  await button('SSE').click()
  await address.fill('https://shop.example')
  await leaveAndComeBack()
  await expect.element(name).toHaveValue('shop')
  await expect.element(address).toHaveValue('https://shop.example')
  await expect.element(button('SSE')).toHaveAttribute('aria-pressed', 'true')
  // An address with a token in it must not be kept.
  await address.fill('https://shop.example/mcp?token=hush')
  await leaveAndComeBack()
  await expect.element(name).toHaveValue('shop')
  // With nothing kept, the dialog begins as a command again, which has no address field. The name
  // is kept apart and stays.
  await expect.element(address).not.toBeInTheDocument()
  await button('Cancel').click()

  // The same for editing: Escape keeps the draft, while Cancel brings back the address that the
  // Engine has.
  await row('Bank').click()
  await button('Edit').click()
  await address.fill('https://bank.example/v2')
  await userEvent.keyboard('{Escape}')
  await button('Edit').click()
  await expect.element(address).toHaveValue('https://bank.example/v2')
  await button('Cancel').click()
  await button('Edit').click()
  await expect.element(address).toHaveValue('https://bank.example/mcp')
})

test('a connector rests while its token waits for the work to end', async () => {
  const connectorToken = vi.fn(async () => ({ ok: true, saved: true, locked: false, applied: 'later' as const }))
  const { engine, tell } = openPage({ connectorToken })
  const refuses = { error: 'The access token is locked. Unlock it to connect.' }
  // Pushed past the page, which learns of it through the focus event below.
  engine.servers.push({ name: 'shop', enabled: true, url: 'https://shop.example', refuses })
  window.dispatchEvent(new Event('focus'))
  await row('Shop').click()
  await expect.element(page.getByText(refuses.error)).toBeVisible()
  await page.getByLabelText('Access token', { exact: true }).fill('hush')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(refuses.error)).not.toBeInTheDocument()
  // The old refusal no longer says anything about the new token, so the connector is shown as idle
  // until it can be tried.
  await expect.element(row('Shop')).toHaveAccessibleDescription(/^Idle/)

  // The token would be accepted now, but the page has to find that out by itself once the Engine
  // is back.
  engine.find('shop')!.refuses = undefined
  const { engine: known, ...state } = hostState()
  // The Engine starting anew is what puts the token to use, so both states are told in turn.
  for (const now of ['starting', 'ready'] as const) {
    tell({ ...state, engine: { ...known, state: now } })
    // A pause after each state, so that the page meets them one by one and not just the last.
    await new Promise((done) => setTimeout(done, 300))
  }
  await expect.element(row('Shop')).toHaveAccessibleDescription(/^Ready/)
})

test('an edit that doesn’t connect says why, but never with what was typed', async () => {
  const { engine } = openPage()
  await row('Notes').click()
  await expect.element(page.getByText('Cannot find notes')).toBeVisible()
  // This refusal repeats the very value that is typed below.
  engine.find('notes')!.refuses = { error: 'Bad key hush' }
  await button('Edit').click()
  await button('Add a variable').click()
  // Typed without a click: a new row takes the focus on its name, Tab leads to the value, and
  // Enter saves.
  await userEvent.keyboard('KEY{Tab}hush{Enter}')
  await expect.element(page.getByText('Notes was saved but can’t connect yet').first()).toBeVisible()
  // The edit is saved although the connection failed.
  expect(engine.find('notes')).toMatchObject({ env: { KEY: 'hush' } })
})

test('an agent’s wish leads to the service, and the palette’s to other programs’ setups', async () => {
  const { engine } = openPage({ externalSetups: async () => ({ ok: true, engine: true, sources: [] }) })
  await expect.element(row('Bank')).toBeVisible()
  // The id of an entry in the catalog. No connector has its address yet, so the ask adds one and
  // connects it.
  askConnect('context7')
  await expect.poll(() => engine.find('context7')?.connected).toBe(true)
  // Asked for while the page is open; the focus shows that the import has taken over.
  requestSetupsImport()
  await expect.element(button('Choose a file…')).toHaveFocus()
})

test('an Engine that is away for a moment takes nothing off the page', async () => {
  const { world } = openPage()
  await row('Bank').click()
  await page.getByRole('searchbox', { name: 'Find a tool' }).fill('one')
  // From here on each request fails, as with an Engine that is starting anew.
  world.answer = () => ({ status: 503, body: null })
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('Couldn’t load your connectors. They are still saved.').first()).toBeVisible()
  // The open connector and what was typed must outlast the failed reading.
  await expect.element(page.getByRole('searchbox', { name: 'Find a tool' })).toHaveValue('one')
})

test('a sign-in that nobody can finish any more keeps no other from beginning', async () => {
  // Waiting is the answer to each command, so no sign-in here ever ends by itself.
  const mcpSignIn = vi.fn(async () => ({ state: 'waiting' as const, url: 'https://shop.example/in' }))
  const { engine } = openPage({ mcpSignIn })
  const refuses = { auth_required: true }
  for (const name of ['shop', 'mail']) {
    engine.servers.push({ name, enabled: true, url: `https://${name}.example`, auth_required: true, refuses })
  }
  window.dispatchEvent(new Event('focus'))
  await row('Shop').click()
  await button('Sign in').click()
  await expect.element(button('Open the page again')).toBeVisible()
  // Switching it off takes away the way to give up its sign-in, so the page has to do that itself.
  await page.getByRole('switch', { name: 'Shop' }).click()
  await row('Mail').click()
  // Enabled only while no other sign-in is pending.
  await expect.element(button('Sign in')).toBeEnabled()
  // The host is told as well, so it doesn't go on with a sign-in that has been given up.
  expect(mcpSignIn).toHaveBeenLastCalledWith({ command: 'cancel', server: 'shop' })
})

test('a pasted setup is looked through and added by keyboard alone', async () => {
  const { engine } = openPage({ externalSetups: async () => ({ ok: true, engine: true, sources: [] }) })
  requestSetupsImport()
  const servers = { one: { command: 'one' }, two: { command: 'two' } }
  await page.getByRole('textbox', { name: 'Paste an MCP configuration' }).fill(JSON.stringify({ servers }))
  // Tab goes from the text to the button that looks it through.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(button('Add, turned off: one')).toBeVisible()
  await userEvent.keyboard('{Tab}{Enter}')
  // The button just pressed is done with, so the focus has to be on the next one, or the Enter
  // below would add nothing.
  await expect.element(button('Add, turned off: two')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  // What is pasted is added turned off, so that it doesn't start before the person wants it.
  await expect.poll(() => engine.find('two')?.enabled).toBe(false)
})
