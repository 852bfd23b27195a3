/*
 * Plays one account on two computers: the application in its window, and a second caller that
 * speaks to the platform directly. What one side saves or tests is looked up on the other, first
 * for plugins, then for connectors. At the end both change the same policy, so the order of edit,
 * foreign write and refresh matters. The platform is started for this test and stopped after it.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'
import { signIn, withPlatform } from '../helpers/account.ts'
import { reachesDocumentation } from '../helpers/connectors.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { windowOf } from '../helpers/window.ts'

test('a plugin saved and a connector tested on one computer show on the other, until the organization forbids it', async () => {
  const platform = await startPlatform({ marketplace: 'marketplace', reach: reachesDocumentation() })
  onTestFinished(() => platform.stop())
  const other = await callerFor('Ada', platform.url)
  const savedThere = async () => (await other('GET', '/api/plugins/saved')).plugins.map(idOf)
  const { organization } = await other('POST', '/api/dev/organizations', { name: 'Northlight', owner: 'Ada' })
  const policy = `/api/organizations/${organization.id}/connector-policy`
  // The plugin is saved by the revision the index has now, so the index must be read first.
  const { index } = await other('GET', '/api/plugins/saved')
  await other('PUT', '/api/plugins/saved/tables', { pinnedRevision: index.revision, expectedAbsent: true })

  const place = placeForTest()
  const application = await startForTest(place, { environment: withPlatform(place, platform.url) })
  const { page, button, ...window } = windowOf(application.page)
  await window.ready()
  expect((await signIn(page, place, 'Ada')).person).toMatchObject({ org: 'Northlight' })
  await window.go('#/customize/plugins')
  await button('Account').click()
  await page.getByRole('region', { name: 'Saved' }).getByText('Tables', { exact: true }).waitFor()
  await button('Save to account: Notepad').click()
  await page.getByRole('region', { name: 'Saved' }).getByText('Notepad', { exact: true }).waitFor()
  // In the order of saving: the one from the other computer, then the one from this window.
  expect(await savedThere()).toEqual(['tables', 'notepad'])

  await page.getByRole('tab', { name: 'Connectors' }).click()
  await button('Context7').click()
  await button('Connect').click()
  await page.getByRole('dialog').getByText('Tested').waitFor()
  const { plugins } = await other('GET', '/api/plugins')
  expect(plugins.find(({ id }: { id: string }) => id === 'context7').installation.status).toBe('verified')
  // Closes the dialog, which would otherwise lie over the page.
  await page.keyboard.press('Escape')

  // Two who run the organization change the connectors at the same moment.
  await window.go('#/settings/org-policies')
  await page.getByRole('switch', { name: 'Only approved connectors' }).click()
  const exa = page.getByRole('checkbox', { name: 'Exa', exact: true })
  await exa.click()
  // Read after the switch and the box were changed but not saved, so the tag is still the current
  // one and the other's write is accepted. The window is now left with a draft based on an older
  // policy.
  const { etag } = await other('GET', policy)
  const onlyLinear = { allowedCatalogIds: ['linear'], allowArbitraryMcp: false }
  expect(await other('PUT', policy, onlyLinear, { 'if-match': etag })).toMatchObject({ status: 200 })
  // Makes the page look again as if the person had come back to it, which is when it learns of the
  // other's change.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await page.getByText('Someone else changed this in the meantime.').first().waitFor()
  // Cancel gives up the draft and shows what the other has saved. Ticking Exa again then adds to
  // that, so the result holds both Linear and Exa.
  await button('Cancel').click()
  await page.getByText('Only Linear · None outside the catalog').waitFor()
  await exa.click()
  await button('Save').click()
  await page.getByText('Only Linear and Exa · None outside the catalog').waitFor()
  await window.go('#/customize/connectors')
  // The saved policy must reach the list: a connector outside it disappears, and one that is no
  // longer allowed shows as off.
  await page.getByText('Stripe', { exact: true }).waitFor({ state: 'detached' })
  await page.getByText('Off', { exact: true }).waitFor()
  expect(await application.quit()).toBe(0)
})

/**
 * Declared below its use, which works because the test runs only after the module has been
 * evaluated.
 */
const idOf = ({ marketplaceEntryId }: { marketplaceEntryId: string }) => marketplaceEntryId
