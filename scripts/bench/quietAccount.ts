/** What the pages of an account still ask, of the platform and the Engine, once the person has left them. */
import { setTimeout as wait } from 'node:timers/promises'
import { startPlatform } from '#platform/platform.ts'
import { signIn, withPlatform } from '#tests/helpers/account.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { windowOf } from '#tests/helpers/window.ts'
import type { Figure } from './figure.ts'
import { installCounter } from './idle.ts'

/**
 * Signs a person in, opens four pages that ask for things of the account, leaves them for a
 * conversation, and counts for a minute which requests still go out. The counter goes into the
 * place before the application starts, and its environment is passed along. `asked` filters its
 * list afresh on each call, so `open` and the final figure both work with what has been added
 * since a remembered length.
 */
const settleMs = 10_000

/** Where what they ask begins. */
const theirs = [
  ...['projects', 'project-invitations', 'customer-operations', 'integrations/channels', 'artifacts'],
  ...['organizations', 'policy-settings', 'plugins', 'connectors'],
].map((name) => `/api/${name}`)
/**
 * The start of a path is enough, so `/api/projects/7/room` counts through `/api/projects`.
 */
const isTheirs = (path: string) => [...theirs, '/v1/artifacts'].some((start) => path.startsWith(start))

export async function measureQuietAccount(display: string): Promise<Figure[]> {
  const place = makePlace()
  const platform = await startPlatform({ marketplace: 'marketplace' })
  try {
    const counter = installCounter(place)
    const asked = () => counter.paths().filter(isTheirs)
    const environment = { ...withPlatform(place, platform.url), ...counter.environment }
    const { page, context, quit } = await startApplication(place, { display, environment })
    const window = windowOf(page)
    await window.trust()
    await window.talk('list')
    await signIn(page, place, 'Mira Okafor')
    /** Opens a page, and waits until it has asked for this. */
    async function open(hash: string, path: string, press = async () => {}) {
      // Taken before the page is opened, so that a request made by an earlier page cannot pass for
      // one of this page. A part of a path suffices in the check: `/audit` may stand behind any of
      // the prefixes.
      const before = asked().length
      await window.go(hash)
      await press()
      await until(`${hash} asks for ${path}`, () => asked().slice(before).join(' ').includes(path))
    }
    await open('#/artifacts', '/v1/artifacts')
    await open('#/settings/org-audit', '/audit')
    await open('#/customize/connectors', '/api/plugins', () => window.button('Account').click())
    await open('#/projects', '/room', () => window.button('Faster uploads').click())
    await window.sidebar.getByRole('button', { name: /^list/ }).first().click()
    await window.transcript.waitFor()
    // While the driver is there, a page believes that it has the focus.
    await context.browser()!.close()
    await wait(settleMs)
    // Requests that were under way when the pages were left have had `settleMs` to finish, and
    // count as before.
    const before = asked().length
    await wait(60_000)
    const value = asked().length - before
    await quit()
    return [{ what: 'signed in, its pages left: requests a minute', value, most: 0, unit: '' }]
  } finally {
    await place.clear()
    await platform.stop()
  }
}
