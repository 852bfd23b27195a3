/*
 * Drives the whole plugins page in a real browser while a small engine made of plain objects
 * answers its requests. `open` builds that engine, shows the page and hands the engine back, so a
 * test can change what the next request finds and read which deeds were asked for. Plugins are
 * held by reference: a test that keeps its `Fake` sees `trusted` and `enabled` change on it. Most
 * expectations wait for the page to catch up, but a bare `expect` on `deeds` or on `elements()`
 * looks once, so it has to follow something that was waited for.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { setLocale } from '#renderer/foundation/texts/texts.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { createComputerUseHost } from '#renderer/shell/testing/computerUse.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { PluginsPage } from './page/PluginsPage.tsx'
import '#renderer/customize/place/actions/register.ts'

/**
 * The engine's side of a plugin. `token` is what a trust request must send back, and `hosts` also
 * decides the content hash that `told` reports. `more` is laid over the finished answer and can
 * replace any of its fields.
 */
interface Fake {
  name: string
  enabled: boolean
  trusted: boolean
  token: string
  hosts: string[]
  more: object
}

const fake = (name: string, fields: Partial<Fake> = {}): Fake => ({
  ...{ name, enabled: false, trusted: false, token: 'one', hosts: [], more: {} },
  ...fields,
})

/**
 * The answer for a plugin as the page reads it. The hash comes from the hosts: none gives 'hash',
 * while ['evil.example'] gives 'evil.example'. So a test changes the content by changing the
 * hosts, and can change the token alone without touching the content.
 */
const told = ({ name, enabled, trusted, token, hosts, more }: Fake) => ({
  ...{ id: `user/${name}`, name, enabled, active: enabled, state: enabled ? 'enabled' : 'disabled' },
  ...{ trust_status: trusted ? 'trusted' : 'not-reviewed', staged: trusted, content_hash: hosts.join() || 'hash' },
  review: { token, network_hosts: hosts },
  ...more,
})

const loop = {
  ...{ id: 'agent_loop', title: 'Agent loop', experimental: true },
  settings_schema: { properties: { rounds: { type: 'number', default: 3 } } },
}

function open(...installed: Fake[]) {
  const world = createWorld()
  const engine = {
    plugins: installed,
    hasIndex: true,
    /** What happens before the next yes is heard. */
    meanwhile: async () => {},
    deeds: [] as string[],
    catalogReadings: 0,
    /** From where updates come, until the person allows that. */
    blockedHost: null as string | null,
  }
  // The fixed paths have to be matched before the pattern for single plugins further down. That
  // pattern would read 'catalog' or 'install' as the name of a plugin and answer 404.
  world.answer = (line, { body }) => {
    const [method = '', path = ''] = line.split(' ')
    if (path === '/v1/apps/plugins') return ok({ plugins: engine.plugins.map(told) })
    if (path === '/v1/apps/plugin-index') {
      if (!engine.hasIndex) return refusal(500)
      const items = engine.plugins.map(({ name }) => ({ id: `plugin:user/${name}`, kind: 'plugin', name }))
      return ok({ items: items.map((item) => ({ ...item, state: 'enabled' })) })
    }
    if (path === '/v1/apps/plugins/catalog') {
      engine.catalogReadings++
      return ok({ builtin: [{ id: 'cot-translation' }], experimental: [loop], more: [] })
    }
    // Whatever link is sent, 'tables' arrives, neither trusted nor on, so its review follows.
    if (path === '/v1/apps/plugins/install') {
      engine.plugins.push(fake('tables'))
      return ok({ name: 'tables', outcome: 'installed' })
    }
    if (path === '/v1/network/allow') {
      engine.blockedHost = null
      return ok()
    }
    // Settings of a feature are recorded as the JSON text of the body, which lets a test check the
    // exact value and its type.
    if (path.includes('/catalog/')) {
      engine.deeds.push(JSON.stringify(body))
      return ok()
    }
    // '/v1/apps/plugins/notes/trust' gives the name 'notes' and the deed 'trust'; without a last
    // part `deed` is undefined. A name with a hyphen, such as 'computer-use', doesn't match and
    // ends in the undefined answer below.
    const [, name, deed] = /^\/v1\/apps\/plugins\/(\w+)(?:\/(\w+))?$/.exec(path) ?? []
    const plugin = engine.plugins.find((one) => one.name === name)
    if (!name) return undefined
    if (!plugin) return refusal(404)
    if (method === 'GET') return ok(told(plugin))
    // Recorded before the outcome is known, so refused attempts count too. A request without a
    // deed that isn't a GET is taken for the removal.
    engine.deeds.push(deed ?? 'delete')
    if (!deed) engine.plugins = engine.plugins.filter((one) => one !== plugin)
    if (deed === 'update' && engine.blockedHost) {
      return refusal(
        403,
        'network_approval_required',
        `network access to '${engine.blockedHost}' requires explicit approval`,
      )
    }
    if (deed === 'disable') plugin.enabled = false
    if (deed === 'enable') plugin.enabled = true
    if (deed !== 'trust') return ok()
    // `meanwhile` runs after the request was sent and before its token is compared. What a test
    // changes there therefore happens between the person's yes and the engine's check.
    return engine.meanwhile().then(() => {
      if ((body as { token: string }).token !== plugin.token) return refusal(409, 'review_changed')
      plugin.trusted = true
      return ok()
    })
  }
  showInWindow(<PluginsPage />, { world, host: { computerUse: createComputerUseHost().api } })
  return engine
}

const button = (name: string | RegExp) => page.getByRole('button', { name })
const power = (name: string) => page.getByRole('switch', { name }).first()
/**
 * A locator is looked up anew at each use, so this one finds whichever dialog is open at the time.
 */
const dialog = page.getByRole('dialog')
const turnOn = dialog.getByRole('button', { name: 'Turn on' })

// The selection is set without naming a world, so it is cleared here lest a plugin opened by one
// test be open in the next.
beforeEach(() => selectPlugin(null))

test('what was turned off is on again by the key that takes things back, which belongs to a text first', async () => {
  const engine = open(fake('notes', { enabled: true, trusted: true }))
  // The offer to take it back doesn't stay for ever.
  holdTimers()
  await power('Notes').click()
  await expect.element(page.getByText('Notes is off').first()).toBeVisible()
  await page.getByRole('searchbox', { name: 'Search' }).click()
  // The letter gives the search field something of its own to take back, so the first Control+Z
  // stays there and `deeds` still holds only 'disable'. The second finds no typing left and turns
  // the plugin on.
  await userEvent.keyboard('n{Control>}z{/Control}')
  expect(engine.deeds).toEqual(['disable'])
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.element(power('Notes')).toBeChecked()
})

test('the menu of a row offers the way back too', async () => {
  open(fake('notes', { enabled: true, trusted: true }))
  await button('More for Notes').click()
  await page.getByRole('menuitem', { name: 'Turn off' }).click()
  await expect.element(power('Notes')).not.toBeChecked()
  await button('Undo').click()
  await expect.element(power('Notes')).toBeChecked()
})

test('an update from the menu asks about a host like the one from the sheet', async () => {
  const engine = open(fake('notes', { enabled: true, trusted: true }))
  engine.blockedHost = 'notes.example'
  await button('More for Notes').click()
  await page.getByRole('menuitem', { name: 'Update' }).click()
  await button('Allow notes.example').click()
  await expect.element(page.getByText('Notes is up to date').first()).toBeVisible()
  // One click on the menu, two requests: the first is refused with 403 because of the host, and
  // the second follows by itself once the host is allowed.
  expect(engine.deeds).toEqual(['update', 'update'])
})

test('a double click on what leads to the catalogs doesn’t press what comes in its place', async () => {
  open(fake('notes'))
  // The second click lands on whatever has replaced the button by then. An open dialog would show
  // that it pressed something there.
  await button('Add plugin').first().dblClick()
  await expect.element(page.getByRole('searchbox', { name: 'Find a plugin' })).toBeVisible()
  expect(dialog.elements()).toEqual([])
})

test('what was just installed is in the list, whatever one last looked for there', async () => {
  open(fake('notes'))
  // 'Tables' doesn't match this search, so its row can only appear if the installation clears the
  // filter.
  await page.getByRole('searchbox', { name: 'Search' }).fill('notes')
  await button('Install from a link').first().click()
  // Nothing is clicked before typing: the field for the link must have the focus as soon as its
  // form opens.
  await userEvent.keyboard('https://example.org/tables{Enter}')
  await button('Not now').click()
  await expect.element(power('Tables')).toBeVisible()
})

test('nobody turns on what changed while they read', async () => {
  const plugin = fake('notes')
  const engine = open(plugin)
  await power('Notes').click()
  // New hosts mean a new hash as well as a new token. The page sends 'one', the engine holds 'two'
  // by then and answers 409, and the review has to show the new host. `&& undefined` only makes
  // the result fit the type of `meanwhile`.
  engine.meanwhile = async () => Object.assign(plugin, { token: 'two', hosts: ['evil.example'] }) && undefined
  await turnOn.click()
  await expect.element(dialog.getByText('evil.example', { exact: true })).toBeVisible()
  await expect.element(dialog.getByText(/^Something changed in the meantime/)).toBeVisible()
  expect([plugin.trusted, plugin.enabled]).toEqual([false, false])
  // This press sends the token 'two'. `meanwhile` runs again but sets the same values, so the
  // trust goes through.
  await turnOn.click()
  await expect.poll(() => plugin.enabled).toBe(true)
})

test('another token for the same content needs no second press', async () => {
  const plugin = fake('notes')
  const engine = open(plugin)
  await power('Notes').click()
  // `hosts` stays empty, so the hash is still 'hash'. The first 'trust' is refused, the second is
  // sent with the new token without asking, and 'enable' follows.
  engine.meanwhile = async () => void (plugin.token = 'two')
  await turnOn.click()
  await expect.element(page.getByText('Notes is on').first()).toBeVisible()
  expect(engine.deeds).toEqual(['trust', 'trust', 'enable'])
})

test('"Not now" holds, even when it comes while the plugin is being turned on', async () => {
  const plugin = fake('notes')
  const engine = open(plugin)
  await power('Notes').click()
  let go = () => {}
  // Holds the trust request open until `go` is called. `go` is the real resolver only once the
  // request has arrived, which is why the test waits for 'trust' in `deeds` before it goes on.
  engine.meanwhile = () => new Promise((done) => (go = done))
  await turnOn.click()
  await expect.poll(() => engine.deeds).toEqual(['trust'])
  await button('Not now').click()
  go()
  // The request under way can't be called back, so the plugin does get turned on for a moment; the
  // refusal is kept by the 'disable' sent after it.
  await expect.poll(() => engine.deeds).toEqual(['trust', 'enable', 'disable'])
})

test('one for another harness says how much of it works, before it is turned on and after', async () => {
  open(fake('notes', { more: { origin: 'bmh:notes', compatibility: 'partial' } }))
  await button('Notes').first().click()
  const told = () => page.getByText('Compatible · Partly').elements().length
  // One mention with the sheet open; a second joins it when the review opens as well.
  await expect.poll(told).toBe(1)
  await button('Review').first().click()
  await expect.poll(told).toBe(2)
})

test('a removal asked for elsewhere is confirmed here', async () => {
  const engine = open(fake('notes', { enabled: true, trusted: true }), fake('tables'))
  await expect.element(power('Notes')).toBeVisible()
  selectPlugin('notes', 'remove')
  // The harmless answer has the focus, so a stray Enter doesn't remove anything.
  await expect.element(button('Cancel')).toHaveFocus()
  await dialog.getByRole('button', { name: 'Remove', exact: true }).click()
  await expect.element(power('Notes')).not.toBeInTheDocument()
  // A plugin that is on is turned off before it is deleted. The focus then goes to the heading of
  // the page, as the row it could return to is gone.
  expect(engine.deeds).toEqual(['disable', 'delete'])
  await expect.element(page.getByRole('heading', { name: 'Plugins', exact: true })).toHaveFocus()
})

test('without the list of everything the plugins are there all the same', async () => {
  const engine = open(fake('notes'))
  await expect.element(power('Notes')).toBeVisible()
  engine.hasIndex = false
  await button('Refresh').click()
  await expect.element(page.getByText('Couldn’t load the list')).toBeVisible()
  await expect.element(power('Notes')).toBeVisible()
  engine.hasIndex = true
  // Coming back to the window reads the index again, so the notice goes without another press on
  // Refresh.
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('Couldn’t load the list')).not.toBeInTheDocument()
})

test('Computer Use stands here once, whether its plugin is installed or not, and is switched in the settings', async () => {
  open(fake('notes'), fake('computer-use', { enabled: true, trusted: true }))
  // `elements()` below doesn't wait, so the list has to be there first.
  await expect.element(power('Notes')).toBeVisible()
  const row = page.getByRole('button', { name: /Computer Use/i })
  expect(row.elements()).toHaveLength(1)
  await row.click()
  expect(location.hash).toBe('#/settings/application?row=this_computer')
})

test('a feature is set up in place of the list, and one goes on where one was', async () => {
  const engine = open()
  const row = page.getByRole('button', { name: 'Agent loop', exact: true })
  await row.click()
  await expect.element(page.getByRole('heading', { name: 'Agent loop' })).toHaveFocus()
  const rounds = page.getByRole('textbox', { name: 'Rounds' })
  await rounds.fill('many')
  await button('Save').click()
  await expect.element(page.getByText('Enter a number.')).toBeVisible()
  await rounds.fill('2.5')
  await button('Save').click()
  await expect.element(row).toHaveFocus()
  // A single entry: 'many' was stopped on the page and never sent, and 2.5 went out as a number,
  // not as text.
  expect(engine.deeds).toEqual(['{"settings":{"rounds":2.5}}'])
  // The focus is on the row again, so Enter opens the feature and Escape leaves it without saving.
  await userEvent.keyboard('{Enter}{Escape}')
  await expect.element(row).toHaveFocus()
})

test('another language names the features anew, without asking the Engine', async () => {
  // Registered before anything can fail, so that a failing test doesn't leave German to the ones
  // after it.
  onTestFinished(() => setLocale('en'))
  const engine = open()
  await expect.element(page.getByText('Machine translation of reasoning').first()).toBeVisible()
  const before = engine.catalogReadings
  setLocale('de')
  await expect.element(page.getByText('Maschinelle Übersetzung des Nachdenkens').first()).toBeVisible()
  expect(engine.catalogReadings).toBe(before)
})
