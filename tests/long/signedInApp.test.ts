/*
 * Plays the browser's part of signing in to an outside app, then checks that the finished
 * connection belongs to the account and not to one computer. A local service stands in for the
 * app's site: the platform's requests are redirected to it, and the test does the same with the
 * address the application opens. The steps must keep their order, as each page supplies the
 * address for the next.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '#engine/connectors/testing/service.ts'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'
import { openedAddress, signIn, withPlatform } from '../helpers/account.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'

test('somebody signs in to an app in their browser, and it is there on each computer of their account', async () => {
  const site = 'https://mcp.sentry.dev'
  const service = await startService({ known: site })
  onTestFinished(service.end)
  const platform = await startPlatform({
    reach: (address, init) => fetch(String(address).replace(site, service.own), init),
  })
  onTestFinished(() => platform.stop())
  const place = placeForTest()
  const application = await startForTest(place, { environment: withPlatform(place, platform.url) })
  const { page, button, ...window } = windowOf(application.page)
  await window.ready()
  await signIn(page, place, 'Ada')
  await page.evaluate(() => void (location.hash = '#/customize/connectors'))
  await button('Account').click()
  await button('Sentry').click()
  await button('Sign in').click()
  await page.getByText('Finish signing in in your browser.').first().waitFor()

  // Until then it is the page on which Ada has signed in herself.
  const opened = async () => [await openedAddress(place)].find((address) => address.startsWith(site))
  const address = await until('the page of the service is opened', opened)
  // The redirect is not followed, because its location header is what the test needs: the way back
  // to the platform.
  const { headers } = await fetch(address.replace(site, service.own), { redirect: 'manual' })
  const back = headers.get('location')!
  expect(await (await fetch(back)).text()).toContain('Connect Sentry?')
  // Opening that address only asks the question. The connection is made once the answer is posted.
  const yes = await fetch(back, { method: 'POST', body: new URLSearchParams({ answer: 'yes' }) })
  expect(await yes.text()).toContain('You can close this tab')
  // The host gives the same answer to whoever asks twice within a second.
  const isSeen = async () => {
    // A focus event, as when somebody returns from the browser, makes the page look again. Running
    // out of time gives false instead of an error, so until can try once more.
    await page.evaluate(() => dispatchEvent(new Event('focus')))
    const tested = page.getByRole('dialog').getByText('Tested')
    return tested.waitFor({ timeout: 5_000 }).then(
      () => true,
      () => false,
    )
  }
  await until('the window has seen it', isSeen, 60_000)

  // A second caller for the same person asks the platform without this application, so what it
  // gets comes from the account.
  const elsewhere = await callerFor('Ada', platform.url)
  const { plugins } = await elsewhere('GET', '/api/plugins')
  const sentry = plugins.find(({ id }: { id: string }) => id === 'sentry')
  expect(sentry.installation).toMatchObject({ status: 'verified', oauthCredential: { state: 'configured' } })
  expect(await application.quit()).toBe(0)
})
