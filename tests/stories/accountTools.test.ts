import { createMcpHandler, McpServer } from '@modelcontextprotocol/server'
import { expect, onTestFinished, test } from 'vitest'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'
import { signIn, withPlatform } from '../helpers/account.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { windowOf } from '../helpers/window.ts'

test('a plugin saved and a connector tested on one computer show on the other', async () => {
  const service = createMcpHandler(() => {
    const server = new McpServer({ name: 'documentation', version: '1' })
    server.registerTool('query-docs', { annotations: { readOnlyHint: true } }, () => ({ content: [] }))
    return server
  })
  const platform = await startPlatform({
    marketplace: 'marketplace',
    reach: (address, init) => service.fetch(new Request(address, init)),
  })
  onTestFinished(() => platform.stop())
  const other = await callerFor('Ada', platform.url)
  const savedThere = async () => (await other('GET', '/api/plugins/saved')).plugins.map(idOf)
  const { index } = await other('GET', '/api/plugins/saved')
  await other('PUT', '/api/plugins/saved/tables', { pinnedRevision: index.revision, expectedAbsent: true })

  const place = placeForTest()
  const application = await startForTest(place, { environment: withPlatform(place, platform.url) })
  const { page, button, ...window } = windowOf(application.page)
  await window.ready()
  await signIn(page, place, 'Ada')
  await page.evaluate(() => void (location.hash = '#/customize/plugins'))
  await button('Account').click()
  await page.getByRole('region', { name: 'Saved' }).getByText('Tables', { exact: true }).waitFor()
  await button('Save to account: Notepad').click()
  await page.getByRole('region', { name: 'Saved' }).getByText('Notepad', { exact: true }).waitFor()
  expect(await savedThere()).toEqual(['tables', 'notepad'])

  await page.getByRole('tab', { name: 'Connectors' }).click()
  await button('Context7').click()
  await button('Connect').click()
  await page.getByRole('dialog').getByText('Tested').waitFor()
  const { plugins } = await other('GET', '/api/plugins')
  expect(plugins.find(({ id }: { id: string }) => id === 'context7').installation.status).toBe('verified')
  expect(await application.quit()).toBe(0)
})

const idOf = ({ marketplaceEntryId }: { marketplaceEntryId: string }) => marketplaceEntryId
