/*
 * The catalog browser and its two dialogs are tested in a real browser page against a fake host. A
 * shared helper shows the list with one catalog of four offers and returns the handles to steer
 * it: the state from which the host answers, the spies for the callbacks, and a way to change the
 * query. Tests change that state between clicks, since each answer is worked out when its request
 * arrives. The dialogs for adding a catalog and for installing from a source are shown by
 * themselves, with a host of their own.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { noteMarketplaceRemoved } from '#renderer/apps/plugins/removedMarketplaces.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { AddCatalogDialog } from './AddCatalogDialog.tsx'
import { InstallFromSourceDialog } from './InstallFromSourceDialog.tsx'
import { MarketplaceBrowse, type MarketplaceBrowseProps } from './MarketplaceBrowse.tsx'

/**
 * An installable offer with the least it needs. more is spread last, so a test offer can replace
 * any of it, as the one for another system does with install.
 */
const offer = (name: string, more: object = {}) => ({ name, version: '1.0.0', install: { installable: true }, ...more })
/**
 * Each offer serves a purpose: one with additions, one whose homepage isn't a web page, one plain,
 * and one that can't be installed here.
 */
const shelf = {
  name: 'ridavuz',
  candidates: [
    offer('notepad', { description: 'Notes beside the session.', adds: { commands: ['take-note'] } }),
    offer('tables', { homepage: 'javascript:alert(1)', categories: ['documents'] }),
    offer('review-skills'),
    offer('for-mac', { install: { installable: false, reason: 'It is made for macOS.' } }),
  ],
}

/**
 * Tells the requests these tests answer from whatever else the window may ask.
 */
const isOurs = (line: string) => /\/v1\/(apps|network)\//.test(line)

/**
 * What the host says about the installed plugin. It carries a review, and the installation test
 * expects the flow to end in one.
 */
const installed = { id: 'user/notepad', name: 'notepad', content_hash: 'h', review: { token: 't' } }

/**
 * Shows the list with defaults that a test can override by props. state is read anew at each
 * request, so changing it later changes the next answer.
 */
function open(props: Partial<MarketplaceBrowseProps> = {}) {
  const world = createWorld()
  const state = {
    catalogs: [shelf] as object[],
    refusal: null as ReturnType<typeof refusal> | null,
    // What an installation waits for before it is answered; a test can replace it to hold the
    // answer back.
    meanwhile: async () => {},
  }
  // A spy, so tests can count how often the usual catalog is made known to the host.
  const ensureMarketplace = vi.fn(async () => true)
  world.answer = (line) => {
    if (line === 'GET /v1/apps/marketplaces') return ok({ marketplaces: state.catalogs })
    // Any removal empties the list, so the reload after it finds no catalogs.
    if (line.startsWith('DELETE')) state.catalogs = []
    if (line.endsWith('/install')) {
      const done = ok({ name: 'notepad', content_hash: 'h', outcome: 'installed' })
      // The refusal is looked up after the wait, so the answer follows the state at the end of the
      // installation and not at its start.
      return state.meanwhile().then(() => state.refusal ?? done)
    }
    if (line.startsWith('GET /v1/apps/plugins/')) return ok(installed)
    return isOurs(line) ? ok() : undefined
  }
  const calls = { onInstalled: vi.fn(), onUpdated: vi.fn(), onClearQuery: vi.fn() }
  const asked = { onOpenInstalled: vi.fn(), onReviewInstalled: vi.fn() }
  const api = { ...world.host, ensureMarketplace } as unknown as MarketplaceBrowseProps['api']
  // props comes last, so a test's own value wins over the default and over the spies.
  const all = { api, query: '', plugins: [], builtinPluginIds: [], ...calls, ...asked, ...props }
  const shown = showInWindow(<MarketplaceBrowse {...all} />, { world })
  // Renders the same component with another query, as its owner would do while somebody types.
  const search = (query: string) => shown.show(<MarketplaceBrowse {...all} query={query} />)
  return { ...shown, ...calls, world, state, ensureMarketplace, search }
}

const button = (name: string | RegExp) => page.getByRole('button', { name })

test('by keys from offer to offer, into one and back to it', async () => {
  open()
  // The keys need rows to move between, so the list has to be there first.
  await expect.element(button('Notepad').first()).toBeVisible()
  // Down to the first offer, down to the second, and up again, which ends on the first.
  await userEvent.keyboard('jjk')
  await expect.element(button('Notepad').first()).toHaveFocus()
  // The capital letter moves down as well, from Notepad to Tables, and Enter presses the focused
  // button.
  await userEvent.keyboard('J{Enter}')
  await expect.element(page.getByRole('heading', { name: 'Tables' })).toHaveFocus()
  // Only what a browser shows as a page.
  await expect.element(button('Project page')).not.toBeInTheDocument()
  // Escape closes the page, and the focus lands on the row it was opened from, not on the top of
  // the list.
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Tables').first()).toHaveFocus()
})

test('an offer that was left for a search doesn’t come back, nor take the focus, once that is empty again', async () => {
  const { search } = open()
  await button('Notepad').first().click()
  await expect.element(page.getByRole('heading', { name: 'Notepad' })).toBeVisible()
  // The first change closes the page. The second restores the query under which it was opened,
  // which must not open it again.
  search('t')
  search('')
  await expect.element(button('Install: Tables')).toBeVisible()
})

// A refusal of null stands for an installation that succeeds.
test.each([
  ['has failed', refusal(422, 'invalid_plugin', 'The download is broken.'), 'The download is broken.'],
  ['waits for their review', null, 'Notepad is installed and turned off'],
])('whoever has gone on to something else hears that an installation %s', async (_, refused, said) => {
  const { show, state } = open()
  // Replaced by the promise's own resolver once the installation is asked for; until then it does
  // nothing.
  let go = () => {}
  state.meanwhile = () => new Promise((done) => (go = done))
  state.refusal = refused
  await button('Install: Notepad').click()
  // The list is taken away while the answer is still held back. Only then is it let go, so the
  // outcome has to reach the person by a toast.
  show(null)
  go()
  await expect.element(page.getByText(said).first()).toBeVisible()
})

test('what was installed goes on to its review', async () => {
  const { onInstalled } = open()
  await button('Install: Notepad').click()
  // Polled, because after the click several requests follow one another before the callback is
  // called.
  await expect
    .poll(() => onInstalled.mock.calls)
    .toEqual([['notepad', expect.objectContaining({ kind: 'review' }), 'installed']])
})

test('a host that nobody has allowed is asked about, and then the same is installed', async () => {
  const { onInstalled, state, world } = open()
  state.refusal = refusal(403, 'network_approval_required')
  // The host that needs approval is read from the error in the body, so it is put there by hand.
  Object.assign(state.refusal.body as object, { error: { code: 'network_approval_required', host: 'files.example' } })
  await button('Install: Notepad').click()
  const allow = button('Allow files.example')
  await expect.element(allow).toBeVisible()
  // Cleared before the host is allowed, because allowing it starts the second attempt right away.
  state.refusal = null
  await allow.click()
  await expect.poll(() => onInstalled.mock.calls.length).toBe(1)
  expect(world.fake.asked('/v1/network/allow')[0]!.body).toEqual({ host: 'files.example' })
  // Two equal bodies show that the retry asks for the very same offer, without another click on
  // Install.
  expect(world.fake.asked('/ridavuz/install').map(({ body }) => body)).toEqual([
    { candidate: 'notepad' },
    { candidate: 'notepad' },
  ])
})

test('our catalog stays away once it was removed, until the person wants it back', async () => {
  const { ensureMarketplace } = open()
  await button('Catalogs').click()
  await page.getByRole('menuitem', { name: /Remove catalog/ }).click()
  await button('Remove').click()
  const restore = button('Restore the usual catalogs')
  await expect.element(restore).toBeVisible()
  // Once from the first look at the catalogs. The reload after the removal must not add a second
  // call, or the catalog would come straight back.
  expect(ensureMarketplace).toHaveBeenCalledTimes(1)
  await restore.click()
  expect(ensureMarketplace).toHaveBeenCalledTimes(2)
})

// Here the removal was noted before the list is first shown, and the catalog is still listed by
// the host, so nothing but the note can hold the call back.
test('a removed catalog is not made known again by looking', async () => {
  noteMarketplaceRemoved('ridavuz')
  const { ensureMarketplace } = open()
  await expect.element(button('Notepad').first()).toBeVisible()
  expect(ensureMarketplace).not.toHaveBeenCalled()
})

test('a search that finds nothing can be taken back', async () => {
  // No offer matches this word, so the empty state appears with its button for resetting.
  const { onClearQuery } = open({ query: 'zebra' })
  await button('Reset filters').click()
  expect(onClearQuery).toHaveBeenCalled()
})

test('a found catalog fills the form, and Enter adds it', async () => {
  const world = createWorld()
  world.answer = (line) => (isOurs(line) ? ok() : undefined)
  // Stands in for the host's search for catalogs that other programs have set up.
  const findPluginCatalogs = async () => [{ host: 'Claude', name: 'My tools', path: '/home/a/tools.json' }]
  const onAdded = vi.fn()
  const api = { ...world.host, findPluginCatalogs } as unknown as MarketplaceBrowseProps['api']
  showInWindow(<AddCatalogDialog api={api} onClose={() => {}} onAdded={onAdded} />, { world })
  await button(/^Find Claude/).click()
  await button('Claude · My tools').click()
  const name = page.getByRole('textbox', { name: 'Name' })
  // The name of our own catalog is turned down even with a capital letter, and nothing is sent for
  // it.
  await name.fill('Ridavuz')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/comes with Ridavuz/)).toBeVisible()
  await name.fill('My tools')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => onAdded.mock.calls.length).toBe(1)
  // The space in the name is sent as a hyphen, while the path goes out as it was found.
  expect(world.fake.asked('POST /v1/apps/marketplaces')[0]!.body).toEqual({
    name: 'My-tools',
    path: '/home/a/tools.json',
  })
})

test('a refused source says why; one that is installed turned off asks for nothing', async () => {
  const world = createWorld()
  // Reassigned further down; the host reads the variable at each request, so the second attempt
  // gets the new answer.
  let answer = refusal(422, 'invalid_plugin', 'It has no plugin.json.')
  world.answer = (line) => (isOurs(line) ? answer : undefined)
  const onInstalledOff = vi.fn()
  const api = world.host as unknown as MarketplaceBrowseProps['api']
  const nothing = () => {}
  showInWindow(
    <InstallFromSourceDialog
      turnedOff
      api={api}
      onClose={nothing}
      onInstalled={nothing}
      onInstalledOff={onInstalledOff}
    />,
    { world },
  )
  // Typed without a click first, so this also relies on the dialog putting the focus into its
  // field.
  await userEvent.keyboard('/home/a/plugin{Enter}')
  await expect.element(page.getByText('It has no plugin.json.')).toBeVisible()
  answer = ok({ name: 'notepad', content_hash: 'h', outcome: 'installed' })
  // The refused source is still in the field and the focus hasn't left it, so Enter alone tries
  // again.
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => onInstalledOff.mock.calls).toEqual([['notepad']])
  // Just the two attempts to install: with turnedOff, no request to read the plugin or turn it on
  // may follow.
  expect(world.fake.sent.filter(({ path }) => path.startsWith('/v1/apps/plugins/')).map(({ path }) => path)).toEqual([
    '/v1/apps/plugins/install',
    '/v1/apps/plugins/install',
  ])
})
