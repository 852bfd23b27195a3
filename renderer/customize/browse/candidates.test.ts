/*
 * Feeds plain records through the catalog schemas and then through the browse functions, so an
 * expectation covers the whole path from a catalog's raw entry to what is shown. Parsing matters
 * here: the functions read lists such as categories and platforms without a check, and the bare
 * offers leave them out. Most tests build catalogs, merge them into entries and then ask for an
 * order, a count or a next step. The key, version and label tests call their function directly.
 */
import { expect, test } from 'vitest'
import { Marketplace, PluginCandidate } from '#core/engine/plugins.ts'
import { candidateAdditions, platformLabels } from './additions.ts'
import { candidateKey, mergeMarketplaceCandidates } from './candidates.ts'
import { nextStep } from './installed.ts'
import { browseCandidates, countCandidateCategories, type Sifting } from './sift.ts'
import { compareVersions } from '#core/versionOrder.ts'

type Fields = Record<string, unknown>
/**
 * The spec moves under install, where the schema has it. Other fields are spread last, so a row
 * that passes its own install replaces the whole object, as the "unsupported" row does.
 */
const offer = (name: string, { spec, ...fields }: Fields = {}) => ({
  name,
  install: { installable: true, spec },
  ...fields,
})
const catalog = (name: string, ...candidates: Fields[]) => Marketplace.parse({ name, candidates })

test.each([
  ['a', { spec: 'npm:@acme/tool@1.2.0' }, 'npm:@acme/tool'],
  ['a', { spec: 'npm:@Acme/Tool' }, 'npm:@acme/tool'],
  ['a', { spec: 'https://a.b/@acme/tool/-/tool-1.2.0.tgz?x=1' }, 'npm:@acme/tool'],
  ['a', { homepage: 'https://www.npmjs.com/package/tool#readme' }, 'npm:tool'],
  ['@acme/tool', {}, 'npm:@acme/tool'],
  ['Notes', { spec: 'github:a/notes' }, 'name:notes'],
])('%s from %j has the key %s', (name, fields, key) => {
  expect(candidateKey(PluginCandidate.parse(offer(name, fields)))).toBe(key)
})

test('a plugin of several catalogs stands there once, as ours has it', () => {
  // Both specs come down to the key npm:tool although names and versions differ, so these two are
  // joined. The offer below has no package and keeps a key of its own.
  const theirs = offer('tool-pack', { spec: 'npm:tool@2', keywords: ['theirs'], platforms: ['darwin'] })
  const posing = offer('posing', { author: 'Ridavuz' })
  const ours = offer('tool', { spec: 'npm:tool@1', version: '1', display_name: 'Tool' })
  // Ours is passed last on purpose: it must come out first by rank, not by its place in the input.
  const [entry, ...others] = mergeMarketplaceCandidates([catalog('others', theirs, posing), catalog('ridavuz', ours)])
  expect(others).toMatchObject([{ candidate: { name: 'posing' }, isOfficial: false }])
  // "Tool" is missing because it differs from "tool" only in its letters' case. Our names stand
  // before the added one.
  expect(entry).toMatchObject({ market: 'ridavuz', isOfficial: true, aliases: ['tool', 'tool-pack'] })
  // The version stays ours, while the platforms come from the other catalog because ours lists
  // none.
  expect(entry!.candidate).toMatchObject({ version: '1', platforms: ['darwin'] })
  // Ours has no keywords, so some are made from its words and theirs are added. Hence a check for
  // one word and not for the whole list.
  expect(entry!.candidate.keywords).toContain('theirs')
})

test.each([
  ['deploy', 'Deploys workers to Cloudflare by a GitHub workflow, and searches the web', ['cloud', 'productivity']],
  ['pdf-tools', 'A plugin for PDF files', ['documents']],
  ['writing', 'A skill pack with security', ['skills', 'security']],
  ['zebra', 'Stripes', ['productivity']],
])('%s is guessed to be for %s', (name, description, categories) => {
  const [entry] = mergeMarketplaceCandidates([catalog('c', offer(name, { description }))])
  // The order counts as well as the content. "deploy" also speaks of the web, but cloud and
  // productivity have filled both places before the search rule is reached. "zebra" fits no rule
  // and gets the fallback.
  expect(entry!.candidate.categories).toEqual(categories)
})

// 1 means that the first is newer, -1 that it is older, and null that the two can't be ordered.
// Numbered parts compare as numbers, so alpha.2 is before alpha.10, and a missing part counts as
// zero, so v2 equals 2.0.0.
test.each([
  ['1.0.0', '1.0.0-rc.1', 1],
  ['1.0.0-alpha.2', '1.0.0-alpha.10', -1],
  ['1.0.0-alpha', '1.0.0-alpha.1', -1],
  ['1.0.0-1', '1.0.0-a', -1],
  ['v2', '2.0.0+build.5', 0],
  ['1.10', '1.9.9', 1],
  ['latest', '1.0.0', null],
])('%s beside %s', (a, b, order) => expect(compareVersions(a, b)).toBe(order))

test('sifting and sorting', () => {
  const entries = mergeMarketplaceCandidates([
    catalog(
      'c',
      offer('beta', { version: '1.9', categories: ['Web', 'web'] }),
      offer('alpha', { categories: ['web'] }),
      offer('ridavuz-skills', { version: 'v1.10', categories: ['skills'] }),
      offer('tamsel-skills', { version: '0.1', categories: ['skills'] }),
    ),
  ])
  // Starts from settings that leave out nothing and reorder nothing, so that a case shows the
  // effect of just the fields it passes.
  const names = (sifting: Partial<Sifting>) =>
    browseCandidates(entries, { tab: 'all', category: null, sort: 'recommended', query: '', ...sifting })
      .map(({ candidate }) => candidate.name)
      .join(' ')
  expect(names({ sort: 'version' })).toBe('ridavuz-skills beta tamsel-skills alpha')
  expect(names({ sort: 'name', category: 'web' })).toBe('alpha beta')
  // The catalog has these two the other way round; the fixed ranks 0 and 1 of the known packs turn
  // them.
  expect(names({ tab: 'skills' })).toBe('tamsel-skills ridavuz-skills')
  // Each word may match a different text: "web" is found in the category, "bet" in the name. Alpha
  // has the first word but not the second.
  expect(names({ query: 'WEB  bet' })).toBe('beta')
  // Beta names its category twice, as "Web" and "web", yet counts once. Both counts are 2, so the
  // labels decide the order.
  expect(countCandidateCategories(entries)).toEqual([
    { id: 'skills', label: 'Skills', count: 2 },
    { id: 'web', label: 'Web', count: 2 },
  ])
})

test.each([
  [{ version: 'v1.10.0' }, { version: '1.2.0', scope: 'user' }, 'update'],
  [{ version: '1.10.0' }, { version: '1.10.0', scope: 'user' }, 'open'],
  [{ version: '1.10.0' }, { version: '1.2.0', scope: 'workspace' }, 'open'],
  [{}, null, 'install'],
  [{ install: { installable: false } }, null, 'unsupported'],
])('%j while %j is there leads to %s', (fields, existing, kind) => {
  const existing_plugin = existing && { name: 'a', ...existing }
  const [entry] = mergeMarketplaceCandidates([catalog('c', offer('a', { ...fields, existing_plugin }))])
  // With null for the installed plugins, scope and version come from the catalog's own
  // existing_plugin. An older version in the workspace scope still leads to "open", since updates
  // are offered for the user scope alone.
  expect(nextStep(entry!, null, []).kind).toBe(kind)
})

test('a plugin with the name of one that the settings switch leads there, installed or not', () => {
  // Without the check for settings, the first case would end as "built_in" and the second as
  // "open".
  const steps = [null, { name: 'computer-use', scope: 'user' }].map((existing_plugin) => {
    const [entry] = mergeMarketplaceCandidates([catalog('c', offer('computer-use', { existing_plugin }))])
    return nextStep(entry!, null, ['computer-use']).kind
  })
  expect(steps).toEqual(['in_settings', 'in_settings'])
})

test('what it adds, and where it runs', () => {
  const adds = { commands: ['deploy-app'], connectors: ['linear'] }
  expect(candidateAdditions(PluginCandidate.parse(offer('a', { adds })))).toEqual([
    { kind: 'plugins.kind.command', label: 'Deploy app', id: '/deploy-app' },
    { kind: 'plugins.kind.connector', label: 'linear', id: 'linear' },
  ])
  // "darwin" and "mac" share one label, which is listed once. A platform without a known name is
  // put into readable words.
  expect(platformLabels(['darwin', 'mac', ' Linux', 'free-bsd'])).toEqual(['macOS', 'Linux', 'Free bsd'])
})
