/*
 * Drives the registry button and its dialog in a browser, against a fake Engine and a fake
 * platform that answers from a small table of pages. open() builds that world and returns the
 * Engine and the spies, so a test can check both what is on screen and what was really stored. The
 * last test needs no window: it checks how names and known tools are turned into a setup.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AppInfo } from '#core/records/application.ts'
import type { RegistryConfig } from '#core/records/mcpRegistry.ts'
import { createConnectorEngine } from '#renderer/customize/connectors/testing/engine.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { registryPortableJson, registryServerName } from './entries.ts'
import { McpRegistryButton } from './McpRegistryButton.tsx'

const entry = (name: string, title: string, ...configs: RegistryConfig[]) => ({
  ...{ name, title, configs, version: '1.0.0', description: `About ${title}`, transports: [] },
})
const npx = { command: 'npx' as const, args: ['-y', 'tides'] }

/**
 * Signed in unless null is given. The Engine starts with org-maps, the name that org/maps is
 * converted to, so installing Maps must run into a server that is already there.
 */
function open(person: string | null = 'ada') {
  const engine = createConnectorEngine([{ name: 'org-maps', enabled: true, command: 'maps' }])
  const world = createWorld()
  // Keys are the query strings exactly as useRegistry writes them, without a cursor on the first
  // page. The second page repeats org/tides under a new title and returns its own cursor, which
  // tries both the joining of entries and the end of paging.
  const pages: Record<string, object | undefined> = {
    'search=': { entries: [entry('org/tides', 'Tides', npx), entry('org/maps', 'Maps', npx)], nextCursor: 'two' },
    'search=&cursor=two': { entries: [entry('org/tides', 'Tides now', npx)], nextCursor: 'two' },
  }
  // Engine requests go to the fake Engine. Of the others only registry searches are answered, and
  // a search without a page in the table gets a 502.
  world.answer = (line, request) => {
    if (request.target === 'engine') return engine.answer(line, request)
    const [, query] = line.split('/api/plugins/mcp-registry?')
    return query === undefined ? undefined : pages[query] ? ok(pages[query]) : refusal(502)
  }
  const openExternal = vi.fn(async () => {})
  const appInfo = async () => ({ addresses: { registry: 'https://registry.test/' } }) as AppInfo
  const onImported = vi.fn()
  const state = hostState({}, person)
  showInWindow(<McpRegistryButton onImported={onImported} />, { world, state, host: { openExternal, appInfo } })
  return { engine, openExternal, onImported }
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const dialog = page.getByRole('dialog')

test('an entry becomes a connector that is off, and one that is there is shown in place of being added', async () => {
  const { engine, openExternal, onImported } = open()
  await button('MCP Registry').click()
  await expect.element(dialog.getByRole('searchbox')).toHaveFocus()
  await button('More results').click()
  await expect.element(button(/^Tides now/)).toBeVisible()
  // Three entries were received but two are listed: Tides kept its place and took the newer title.
  // The repeated cursor has removed the button for more.
  expect([button('More results').elements(), dialog.getByRole('listitem').elements().length]).toEqual([[], 2])
  await button('Add: Tides now').click()
  await expect.element(button('Added: Tides now')).toBeDisabled()
  expect(engine.find('org-tides')).toMatchObject({ command: 'npx', args: ['-y', 'tides'], enabled: false })
  expect(onImported).toHaveBeenCalledOnce()

  // The name is taken, so the entry's view opens with its JSON, and the Engine's own command stays
  // maps.
  await button('Add: Maps').click()
  await expect.element(dialog.getByRole('textbox')).toHaveValue(registryPortableJson('org/maps', npx).json)
  expect(engine.find('org-maps')).toMatchObject({ command: 'maps' })
  await button('Source').click()
  // The closing slash of the registry's address is dropped, and the slash in the name is encoded
  // to stay within one path segment.
  expect(openExternal.mock.calls).toEqual([['https://registry.test/v0.1/servers/org%2Fmaps/versions/1.0.0']])

  await button('Back').click()
  // No page exists for this search, so the 502 has to surface as the notice.
  await dialog.getByRole('searchbox').fill('nobody')
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog.getByText('Couldn’t confirm the result.').first()).toBeVisible()
})

test('whoever is signed out finds the registry’s own pages', async () => {
  const { openExternal } = open(null)
  await button('MCP Registry').click()
  expect(openExternal.mock.calls).toEqual([['https://registry.test/']])
  expect(dialog.elements()).toEqual([])
})

test('a known service brings only the tools that are known of it, and each name can be one here', () => {
  const { preset, json } = registryPortableJson('com.stripe/mcp', { url: 'https://mcp.stripe.com/', type: 'http' })
  expect(JSON.parse(json).mcpServers['com.stripe-mcp'].tools).toEqual(preset?.enabledTools)
  // --- loses all its characters and falls back to mcp; of 70 letters the last 64 stay; .-ok loses
  // its leading signs, because a name must begin with a letter, digit or underscore.
  expect(['a/b.c', '---', `${'x'.repeat(70)}`, '.-ok', 'a..b'].map(registryServerName)).toEqual([
    ...['a-b.c', 'mcp', 'x'.repeat(64), 'ok', 'a.b'],
  ])
})
