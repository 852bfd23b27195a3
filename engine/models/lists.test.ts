/*
 * Checks the path from a provider's raw list to the facts and the recommendation drawn from it.
 * Made-up rows go through `readList` as JSON text, so parsing, filtering and field reading run
 * together without a network. Published data then passes through `factsOf`, and bare ids through
 * `recommendedOf` with OpenAI's real pattern.
 */
import { expect, it } from 'vitest'
import { factsOf, recommendedOf } from './facts.ts'
import { knownProviders } from './known.ts'
import { readList } from './lists.ts'
import { readPublished } from './published.ts'
import type { Format } from './route.ts'

const read = (format: Format, body: unknown) => readList(format, JSON.stringify(body))

// Prices for one token become prices for a million: '0.000003' turns into 3. A `created` of 1
// yields no date, since only numbers above 1e9 count as seconds.
it.each<[Format, string, object, object]>([
  [
    'chat',
    'an aggregator, with its prices for a single token',
    {
      id: 'maker/otter-3',
      name: 'Maker: Otter 3',
      created: 1_767_225_600,
      context_length: 200_000,
      architecture: { input_modalities: ['text', 'image'], output_modalities: ['text'] },
      pricing: { prompt: '0.000003', completion: '0.000015', input_cache_read: '0.0000003' },
      top_provider: { max_completion_tokens: 64_000 },
      supported_parameters: ['tools', 'reasoning_effort'],
    },
    {
      id: 'maker/otter-3',
      name: 'Maker: Otter 3',
      date: '2026-01-01',
      contextTokens: 200_000,
      outputTokens: 64_000,
      readsImages: true,
      callsTools: true,
      efforts: ['low', 'medium', 'high'],
      price: { input: 3, output: 15, cacheRead: 0.3 },
    },
  ],
  ['chat', 'a price that depends', { id: 'auto', pricing: { prompt: '-1', completion: '-1' } }, { id: 'auto' }],
  ['responses', 'names alone', { id: 'otter', created: 1, object: 'model' }, { id: 'otter' }],
  [
    'messages',
    'abilities',
    {
      id: 'otter-3',
      display_name: 'Otter 3',
      created_at: '2026-03-04T00:00:00Z',
      max_input_tokens: 1_000_000,
      capabilities: {
        image_input: { supported: true },
        effort: { supported: true, low: { supported: true }, high: { supported: true }, max: { supported: false } },
      },
    },
    {
      id: 'otter-3',
      name: 'Otter 3',
      date: '2026-03-04',
      contextTokens: 1_000_000,
      readsImages: true,
      efforts: ['low', 'high'],
    },
  ],
])('reads of %s %s', (format, _, row, model) => {
  // The same row twice, an empty id and a bare number must leave one model: `seen` drops the
  // repeat, `readModel` the empty id, and `isRecord` the number.
  expect(read(format, { data: [row, row, { id: '' }, 7] })).toEqual([model])
})

it('leaves out what can’t hold a conversation, and takes no page for a list', () => {
  const models = [
    {
      name: 'models/otter-3',
      displayName: 'Otter 3',
      inputTokenLimit: 5,
      supportedGenerationMethods: ['generateContent'],
    },
    { name: 'models/otter-embedding', supportedGenerationMethods: ['embedContent'] },
    { name: 'models/otter-3-tts', supportedGenerationMethods: ['generateContent'] },
  ]
  // The embedding model falls out by its methods, the tts one by its name alone, as it does claim
  // `generateContent`.
  expect(read('google', { models })).toEqual([{ id: 'otter-3', name: 'Otter 3', contextTokens: 5 }])
  expect(readList('chat', '<html>')).toBeNull()
  // Valid JSON without `data` or `models` gives null, not an empty list; `askForModels` answers
  // 'none' on null.
  expect(read('chat', { message: 'hello' })).toBeNull()
})

it('adds what was published, says so, and guesses nothing', async () => {
  // Every plain object inherits a `constructor`, so a careless lookup by that id would find
  // something.
  const published = await readPublished('openai', ['gpt-5.5', 'constructor'])
  const of = { format: 'responses', own: false } as const
  const facts = (id: string, own = false) => factsOf({ ...of, own }, { id, published: published.get(id)! })
  const { price, contextTokens, ...known } = facts('gpt-5.5')
  // `contextBundled` appears because the model passed in has no `contextTokens` of its own. The
  // efforts come from the rule for `gpt-5.` and a digit.
  expect(known).toEqual({ name: 'GPT-5.5', contextBundled: true, efforts: ['off', 'low', 'medium', 'high', 'xhigh'] })
  expect(contextTokens).toBeGreaterThan(200_000)
  expect(price).toMatchObject({ source: 'bundled', above: [{ tokens: expect.any(Number) }] })
  // Long questions are dearer.
  expect(price!.above![0]!.input).toBeGreaterThan(price!.input)
  expect(facts('constructor')).toEqual({ efforts: [] })
  // `own` is looked at before any price, so even a published one gives way to zero.
  expect(facts('gpt-5.5', true).price).toEqual({ input: 0, output: 0, source: 'settings' })
  expect((await readPublished('perplexity')).size).toBeGreaterThan(2)
})

// Without dates the ids decide, compared as numbers: 5.10 beats 5.9, which plain text order would
// reverse. When nothing fits, only a list of one yields a model.
it.each([
  [['gpt-5.9', 'gpt-5.10', 'gpt-5.10-mini', 'o9'], 'gpt-5.10'],
  [['o9', 'o8'], null],
  [['stand-in'], 'stand-in'],
])('recommends of %j %s', (ids, model) => {
  const openai = knownProviders.find(({ id }) => id === 'openai')!
  expect(
    recommendedOf(
      ids.map((id) => ({ id })),
      openai.recommended,
    ),
  ).toBe(model)
})
