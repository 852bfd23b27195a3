/*
 * Shows pills and cards for three plugins in a window with a made-up host, and follows one of them
 * from a failed install to being installed by other means. The host's answers are built from two
 * lists that the test changes as it goes. The cards notice a change to the installed plugins
 * through `notifyPluginsChanged`.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { PluginCard } from './PluginCard.tsx'
import { PluginPill } from './PluginPill.tsx'

test('a message leads to the plugins that there are, and to those that come with the program', async () => {
  const on = { trust_status: 'trusted', enabled: true, active: true }
  const plugins: object[] = [
    { id: 'user/0a0a0a0a0a0a/notes', name: 'notes', ...on, ui: { seats: ['workpane.panel'] } },
    { id: 'user/0a0a0a0a0a0a/words', name: 'words', ...on },
  ]
  // Empty until `ensureMarketplace` has been called, so `tables` can be offered only if the window
  // asks for the marketplace first.
  let marketplaces: object[] = []
  const world = createWorld()
  // The lists are read at each request, so later requests see what was changed since. Every
  // install is refused.
  world.answer = (line) => {
    if (line === 'GET /v1/apps/plugins') return ok({ plugins })
    if (line === 'GET /v1/apps/marketplaces') return ok({ marketplaces })
    return line.endsWith('/install') ? refusal(422, 'invalid_plugin', 'The download is broken.') : undefined
  }
  async function ensureMarketplace() {
    marketplaces = [{ name: 'ours', candidates: [{ name: 'tables', install: { installable: true } }] }]
    return true
  }
  const names = ['notes', 'words', 'tables']
  showInWindow(
    <>
      {names.map((name) => (
        <PluginPill key={name} pluginId={name} />
      ))}
      {names.map((name) => (
        <PluginCard key={name} pluginId={name} />
      ))}
    </>,
    { world, host: { ensureMarketplace } },
  )
  const offers = () => [...document.querySelectorAll('article button')].map(({ textContent }) => textContent)
  // `notes` declares a panel and `words` doesn't, hence the two labels; `tables` is known only
  // from the marketplace.
  await expect.poll(offers).toEqual(['Open panel', 'Open plugin', 'Install'])
  // Only pills of usable plugins carry this mark, so `tables` is missing here. `words` has no
  // panel to toggle and thus no pressed state.
  const pills = [...document.querySelectorAll('[data-plugin-pill-ready]')]
  expect(pills.map(({ textContent, ariaPressed }) => [textContent, ariaPressed])).toEqual([
    ['Notes', 'false'],
    ['Words', null],
  ])

  await page.getByRole('button', { name: 'Install' }).click()
  const failure = page.getByText('The download is broken.')
  await expect.element(failure).toBeVisible()
  // Somebody has installed it elsewhere.
  plugins.push({ id: 'user/0a0a0a0a0a0a/tables', name: 'tables', trust_status: 'not-reviewed' })
  // Changing the list alone tells nobody; this makes the cards ask again.
  notifyPluginsChanged()
  await expect.poll(offers).toEqual(['Open panel', 'Open plugin', 'Review'])
  // The failure belongs to the state `marketplace`. The card is now at `installed-review`, so the
  // old words must be gone without another press.
  expect(failure.query()).toBeNull()
})
