/*
 * Checks the model picker's list, the marking of search hits, and the choices kept for each
 * person. The list is tested against a small made-up catalog: wishes go through
 * `buildPickerSections`, and the sections come back as plain lines of text to compare. The tests
 * of kept choices work on the real prefs and look at the stored JSON, so each of them empties its
 * pref when it ends.
 */
import { describe, expect, it, onTestFinished } from 'vitest'
import { changePref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { type CatalogModel, modelKey, providerKey } from '#renderer/foundation/models/records.ts'
import { togglePinnedModel, unhideProviderModels, toggleHiddenModel } from './preferences.ts'
import { rememberRecentModel } from './recents.ts'
import { highlightMatches } from './search.ts'
import { buildPickerSections, type PickerRequest } from './sections.ts'

/** "otter/name": its id is the name in small letters with hyphens. A star marks the provider's default. */
function catalogOf(...lines: string[]) {
  const models = lines.map((line, order): CatalogModel => {
    // The parts are the star, the provider, the name and, after an "@", a date. Without a date it
    // is null.
    const [, star, kind = '', name = '', date = null] = /^(\*?)(\w+)\/([^@]+)(?:@(.+))?$/.exec(line) ?? []
    const id = name.toLowerCase().replaceAll(' ', '-')
    const key = providerKey(kind, null)
    const provider = { key, kind, routeId: null, name: kind, defaultModel: star ? id : null }
    const facts = { levels: [], context: null, images: null, tools: false, price: null }
    return { ...facts, key: modelKey(key, id), id, name, date, order, provider } as unknown as CatalogModel
  })
  // Each model has a provider object of its own, and the last one of a key ends up here. A default
  // marked on an earlier line is therefore found on that model's provider, not in this list.
  const providers = [...new Map(models.map(({ provider }) => [provider.key, provider])).values()]
  return { providers, models, byKey: new Map(models.map((model) => [model.key, model])) }
}

/**
 * Builds the key of a model from provider and id: "openai/gpt-5" becomes "openai openai gpt-5",
 * where the first two words are the provider's key.
 */
const keyOf = (text: string) => `${text.split('/')[0]} ${text.replace('/', ' ')}`
/**
 * The names are picked for their edges. Sonnet 9 and 10 would change places if sorted letter by
 * letter, and nine seals are one more than a group shows before it is cut.
 */
const catalog = catalogOf(
  ...['*openai/GPT-5', 'openai/GPT-5 Mini', 'openai/GPT-4.1 nano', 'anthropic/Sonnet 9', 'anthropic/Sonnet 10'],
  ...Array.from({ length: 9 }, (_, n) => `zoo/Seal ${n}`),
)
const codex = { id: 'codex', name: 'Codex', version: null }
const claude = { id: 'claude', name: 'Claude Code', version: null }

/**
 * The wishes are spread last, so a case names just what differs from an empty query over the whole
 * catalog.
 */
function list(wishes: Partial<PickerRequest>) {
  const sections = buildPickerSections(catalog, {
    ...{ query: '', scope: 'all', current: null, activeProvider: null, expanded: new Set(), recents: [], pinned: [] },
    ...{ hiddenModels: new Set(), hiddenProviders: new Set(), includeHidden: false, agents: [], currentAgent: null },
    agentModels: new Map([['codex', [{ value: 'gpt-5-codex', name: 'GPT-5 Codex' }]]]),
    labels: { current: 'Current', pinned: 'Pinned', recent: 'Recent', agents: 'Agents' },
    ...wishes,
  })
  // One line for each section, as "label: names". A section without a label begins with the colon.
  return sections.map(({ label, items }) => {
    const names = items.map((row) => {
      // The count is that of the whole group, not of the rest: eight seals are followed by "+9".
      if (row.kind === 'more') return `+${row.count}`
      return row.kind === 'model' ? row.model.name : row.kind === 'agent' ? row.agent.name : row.choice.name
    })
    return `${label ?? ''}: ${names.join(', ')}`
  })
}

/**
 * `last` is included, so `seals(7)` names eight.
 */
const seals = (last: number) => Array.from({ length: last + 1 }, (_, n) => `Seal ${n}`).join(', ')
const [gpt5, mini, sonnet] = [keyOf('openai/gpt-5'), keyOf('openai/gpt-5-mini'), keyOf('anthropic/sonnet-9')]

describe('the list', () => {
  // In the second case GPT-5 Mini is current and GPT-5 pinned, so of the three recents Sonnet 9
  // alone is left, and the anthropic group keeps Sonnet 10. The pin "gone" belongs to no model and
  // disappears. GPT-4.1 nano is missing because its provider is hidden.
  it.each<[what: string, wishes: Partial<PickerRequest>, expected: string[]]>([
    [
      'goes provider by provider, the default first and then by number, and cuts long groups',
      {},
      ['openai: GPT-5, GPT-4.1 nano, GPT-5 Mini', 'anthropic: Sonnet 9, Sonnet 10', `zoo: ${seals(7)}, +9`],
    ],
    [
      'names what was chosen before only once, and keeps a pin of a hidden provider',
      {
        ...{ current: catalog.byKey.get(mini)!, pinned: [gpt5, 'gone'], recents: [mini, gpt5, sonnet] },
        hiddenProviders: new Set(['openai openai', 'zoo zoo']),
      },
      ['Current: GPT-5 Mini', 'Pinned: GPT-5', 'Recent: Sonnet 9', 'anthropic: Sonnet 10'],
    ],
    [
      'shows the current model among the pins if it is one',
      { current: catalog.byKey.get(gpt5)!, pinned: [gpt5], hiddenProviders: new Set(['zoo zoo', 'openai openai']) },
      ['Pinned: GPT-5', 'anthropic: Sonnet 9, Sonnet 10'],
    ],
    [
      'shows all of one provider but what is hidden there',
      { scope: 'zoo zoo', hiddenModels: new Set([keyOf('zoo/seal-8')]) },
      [`: ${seals(7)}`],
    ],
    ['recommends the defaults', { scope: 'recommended' }, [': GPT-5']],
    [
      'puts agents between what was chosen and the rest, the chosen one first',
      { agents: [claude, codex], currentAgent: claude, hiddenProviders: new Set(['zoo zoo', 'openai openai']) },
      ['Current: Claude Code', 'Agents: Codex', 'anthropic: Sonnet 9, Sonnet 10'],
    ],
    [
      'lists agents with their models',
      { scope: 'agents', agents: [claude, codex] },
      ['Agents: Codex, GPT-5 Codex, Claude Code'],
    ],
    // Searching
    ['finds a name without its signs', { query: 'gpt5' }, [': GPT-5, GPT-5 Mini']],
    ['finds by provider and part of a name', { query: 'open nano' }, [': GPT-4.1 nano']],
    [
      'finds what is hidden, wherever one looks',
      { query: 'sonnet 9', scope: 'zoo zoo', hiddenModels: new Set([sonnet]) },
      [': Sonnet 9'],
    ],
    [
      'finds agents after models',
      { query: 'gpt', agents: [codex] },
      [': GPT-4.1 nano, GPT-5, GPT-5 Mini', 'Agents: Codex, GPT-5 Codex'],
    ],
    ['finds the agent first that is named', { query: 'codex', agents: [codex] }, ['Agents: Codex, GPT-5 Codex']],
    ['takes signs alone for nothing', { query: '?!', scope: 'recommended' }, [': GPT-5']],
  ])('%s', (_, wishes, expected) => {
    expect(list(wishes)).toEqual(expected)
  })
})

// "gpt5" marks nothing in "GPT-5", since the hyphen stands between, although the search finds that
// model. "İ" can become two characters in small letters, which would push the marks one place to
// the right.
it.each([
  ['Claude Sonnet 4.5', 'son 4', 'Claude [Son]net [4].5'],
  ['GPT-5', 'gpt5', 'GPT-5'],
  ['Seal seal', 'seal', '[Seal] seal'],
  ['İstanbul bul', 'bul', 'İstan[bul] bul'],
  ['Seal', '', 'Seal'],
])('Of "%s" the search for "%s" marks %s', (label, query, expected) => {
  const runs = highlightMatches(label, query)
  // Hits are put in brackets. Joining all the runs also shows that no character of the label got
  // lost.
  expect(runs.map(({ text, hit }) => (hit ? `[${text}]` : text)).join('')).toBe(expected)
})

describe('what a person keeps', () => {
  // Reads the stored text directly, past the code under test. A pref that is gone gives null.
  const kept = (pref: 'model-preferences' | 'model-recents') => JSON.parse(readPref(pref) ?? 'null')

  it('is their own, survives another window’s change, and goes with its last entry', () => {
    // Registered first, so the pref is emptied even if an expectation fails.
    onTestFinished(() => writePref('model-preferences', null))
    // A text that can't be parsed counts as empty, so both pins below are new.
    writePref('model-preferences', '{broken')
    expect([togglePinnedModel('ann', 'a'), togglePinnedModel('ann', 'b')]).toEqual([true, true])
    // Writes as another window would, with a number and a repeated key in the list. The next
    // toggle writes the whole text again, and so bea's list comes out as one "c".
    changePref('model-preferences', (text) => JSON.stringify({ ...JSON.parse(text!), bea: { pinned: ['c', 7, 'c'] } }))
    togglePinnedModel(null, 'd')
    expect(kept('model-preferences')).toMatchObject({
      ann: { pinned: ['b', 'a'] },
      bea: { pinned: ['c'] },
      '': { pinned: ['d'] },
    })
    for (const [person, key] of [
      ['ann', 'a'],
      ['ann', 'b'],
      ['bea', 'c'],
      [null, 'd'],
    ] as const) {
      // A second toggle takes the pin away. With the last one no person has anything left, and the
      // pref itself goes.
      expect(togglePinnedModel(person, key)).toBe(false)
    }
    expect(kept('model-preferences')).toBeNull()
  })

  it('is shown again for one provider alone', () => {
    onTestFinished(() => writePref('model-preferences', null))
    // "p p2 m" also begins with "p p", but belongs to another provider and must stay hidden.
    for (const key of ['p p m', 'p p2 m', 'q q m']) toggleHiddenModel(null, key)
    unhideProviderModels(null, 'p p')
    expect(kept('model-preferences')).toMatchObject({ '': { hiddenModels: ['p p2 m', 'q q m'] } })
  })

  it('remembers the last five models', () => {
    onTestFinished(() => writePref('model-recents', null))
    // The second "a" moves to the front instead of standing there twice. After "f" there would be
    // six keys, f e d a c b, so "b" falls out.
    for (const key of ['a', 'b', 'c', 'a', 'd', 'e', 'f']) rememberRecentModel(null, key)
    expect(kept('model-recents')).toEqual({ '': ['f', 'e', 'd', 'a', 'c'] })
  })
})
