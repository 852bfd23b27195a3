/*
 * Follows written plugin ids through `resolvePluginCard` and on to the offer and the reason
 * against it. One fixed set of plugins, catalog and marketplaces serves every row, so each row
 * shows which source answers for an id and what the card then offers.
 */
import { expect, test } from 'vitest'
import { Marketplace, PluginCatalogEntry, PluginRecord } from '#core/engine/plugins.ts'
import { offerFor, reasonAgainst } from './offers.ts'
import { type KnownPlugins, resolvePluginCard } from './resolve.ts'

const plugin = (name: string, fields: object = {}) =>
  PluginRecord.parse({ id: `user/0a0a0a0a0a0a/${name}`, name, trust_status: 'trusted', ...fields })

/**
 * Not available, yet still `catalog-disabled`: the action stays `enable`, and the reason says why
 * it can't be taken.
 */
const managed = { id: 'browser', title: 'Browser', available: false, managed_by_config: true }
const known: KnownPlugins = {
  plugins: [
    plugin('notes', { enabled: true, active: true }),
    plugin('off'),
    plugin('new', { trust_status: 'not-reviewed' }),
    plugin('broken', { compatibility: 'unsupported' }),
  ],
  catalog: { builtin: [PluginCatalogEntry.parse(managed)], experimental: [], more: [], source: 'catalog' },
  marketplaces: [
    Marketplace.parse({
      name: 'tools',
      candidates: [{ name: 'lint', install: { installable: false, reason: 'No.' } }],
    }),
  ],
}

// The columns are the id as written, the state, the action and the reason. `lint` and
// `tools/plugin/lint` must find the same candidate, while `tools/other` names a known marketplace
// without such a candidate and stays unknown.
test.each([
  ['Notes', 'active', 'open', null],
  ['off', 'installed-disabled', 'enable', null],
  ['user/0a0a0a0a0a0a/new', 'installed-review', 'review', null],
  ['broken', 'installed-unsupported', 'unsupported', null],
  ['browser', 'catalog-disabled', 'enable', 'Set in your settings file.'],
  ['tools/plugin/lint', 'marketplace', 'install', 'No.'],
  ['lint', 'marketplace', 'install', 'No.'],
  ['tools/other', 'unknown', 'browse', null],
])('%s is %s', (id, kind, action, reason) => {
  const resolved = resolvePluginCard(id, known)
  expect([resolved.kind, offerFor(resolved).action]).toEqual([kind, action])
  expect(reasonAgainst(resolved)).toBe(reason)
})
