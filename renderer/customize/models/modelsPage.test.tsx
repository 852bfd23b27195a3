import { describe, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { EngineProvider } from '#core/engine/providers.ts'
import { createModelEngine, model, provider } from '#renderer/composer/models/testing/engine.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ModelsPage } from './ModelsPage.tsx'
import { connectedProviders, inOrder, lastCallFailureReason, renewalOf } from './providers.ts'

const one = (id: string, more: object = {}) => provider(id, id, { ...more }) as unknown as EngineProvider
const failed = (message: string | null, category: string | null = null) => ({
  lastCheck: { ok: false, category, message },
})

test('the provider in use comes first, then those in trouble, and hidden ones last, each once', () => {
  const all = [
    one('ant'),
    one('bee', failed('No credit')),
    one('ant', { model_provider_id: 'ant' }),
    one('cat', { model_provider_id: 'second' }),
    one('dog', { credentialState: 'missing' }),
    one('eel', { credentialState: 'local', has_model_catalog: false }),
    one('asp'),
  ]
  const listed = inOrder(connectedProviders(all, 'second'), 'second', new Set(['ant ant']))
  expect(listed.map(({ id }) => id)).toEqual(['cat', 'bee', 'asp', 'ant'])
})

test.each<[name: string, provider: EngineProvider, renewal: object | null]>([
  ['a stored key', one('a', { model_provider_id: 'b' }), { provider: 'b', replace: true }],
  ['a sign-in', one('a', { credentialSource: 'OAuth' }), { provider: 'a', ask: true }],
  ['a key of the environment', one('a', { credentialSource: 'env' }), null],
  ['a key that others manage', one('a', { credentialWritable: false }), null],
  ['a server of one’s own', one('a', { credentialState: 'local', credentialSource: 'local' }), null],
])('%s', (_, provider, renewal) => {
  expect(renewalOf(provider)?.request ?? null).toEqual(renewal)
})

test('why a call has failed is told in one line and without the key', () => {
  const reasons = [
    failed(`Bad\n\tkey  sk-ant-${'a1B2'.repeat(8)}`),
    failed(' \n ', 'rate_limit'),
    failed(null),
    { lastCheck: { ok: true, category: null, message: 'Fine' } },
  ].map((check) => lastCallFailureReason(one('a', check)))
  expect(reasons).toEqual(['Bad key [redacted]', 'rate_limit', 'Error', null])
})

interface Options {
  effort?: object
  refresh?: number
}

function openPage(change: (engine: ReturnType<typeof createModelEngine>) => void = () => {}, options: Options = {}) {
  const engine = createModelEngine()
  change(engine)
  const world = createWorld()
  const schema = { key: 'reasoning_effort', editable: true, options: [{ value: 'default' }, { value: 'medium' }] }
  world.answer = (line, request) => {
    if (line === 'GET /v1/settings/schema') return ok({ settings: [schema] })
    if (line.startsWith('GET /v1/agents/external')) return refusal(404)
    if (options.refresh && line.includes('/models/refresh')) return refusal(options.refresh)
    if (line.startsWith('DELETE')) engine.providers = engine.providers.filter(({ id }) => !line.includes(`/${id}/`))
    return engine.answer(line, request)
  }
  showInWindow(<ModelsPage />, { world })
  return { engine, asked: (text: string) => world.fake.asked(text).map(({ path }) => path) }
}

const button = (name: string | RegExp) => page.getByRole('button', { name })
const row = (name: string) => page.getByRole('listitem').filter({ has: button(`Disconnect ${name}`) })

test('disconnecting asks first, means this very entry, and leaves the focus near', async () => {
  const { asked } = openPage(({ providers }) => {
    providers[1]!['model_provider_id'] = 'seal two'
  })
  const disconnect = button('Disconnect Seal')
  await disconnect.click({ force: true })
  await expect.element(button('Cancel')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(disconnect).toHaveFocus()
  expect(asked('DELETE')).toEqual([])

  await userEvent.keyboard('{Enter}')
  await expect.element(button('Cancel')).toHaveFocus()
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(page.getByText('Seal is disconnected').first()).toBeVisible()
  expect(asked('DELETE')).toEqual(['/v1/providers/seal/key?model_provider_id=seal%20two'])
  await expect.element(disconnect).not.toBeInTheDocument()
  expect(document.activeElement).not.toBe(document.body)

  await button('Disconnect Otter').click({ force: true })
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(button('Add a model')).toHaveFocus()
})

test('the default model is one of those that aren’t hidden', async () => {
  const { engine } = openPage()
  const choose = button(/^Model for new sessions/)
  await button('Hide in model list').first().click({ force: true })
  await choose.click()
  await expect.element(page.getByRole('menuitemradio').first()).toBeVisible()
  expect(
    page
      .getByRole('menuitemradio')
      .elements()
      .map((item) => item.textContent),
  ).toEqual(['Seal 1', 'Seal 2'])
  await page.getByRole('menuitemradio', { name: 'Seal 2' }).click()
  await expect.element(choose).toHaveAccessibleName('Model for new sessions: Seal 2')
  expect([engine.current, engine.config['model']]).toEqual(['seal', 'seal-2'])

  await button('Hide in model list').first().click({ force: true })
  await choose.click()
  await expect.element(page.getByRole('menu').getByText('No matching models')).toBeVisible()
})

describe('thinking', () => {
  const thinking = button(/^Thinking: /)
  const options = async () => {
    await thinking.click()
    return page
      .getByRole('menuitemradio')
      .elements()
      .map((item) => item.textContent)
  }

  test('has the levels of the model', async () => {
    openPage()
    await expect.poll(() => page.getByRole('button', { name: 'Thinking' }).elements().length).toBe(1)
    await expect.poll(options).toEqual(['Auto', 'Low', 'High'])
  })

  test('has those of the settings for a model that nobody knows', async () => {
    openPage(({ config }) => {
      Object.assign(config, { model: 'brand-new', reasoning_effort: 'low' })
    })
    await expect.element(thinking).toBeVisible()
    expect(await options()).toEqual(['Auto', 'Medium', 'Low'])
  })

  test('isn’t offered where the model has none', async () => {
    openPage(({ models, config }) => {
      models['otter']!.push(model('plain', 'Plain', { reasoning_effort: 'unsupported' }))
      config['model'] = 'plain'
    })
    await expect.element(button('Model for new sessions: plain')).toBeVisible()
    await expect.element(thinking).not.toBeInTheDocument()
  })
})

test('a list that can’t be refreshed still shows, and a long one can be searched', async () => {
  openPage(
    ({ models }) => {
      models['otter']!.push(...Array.from({ length: 7 }, (_, at) => model(`more-${at}`)))
    },
    { refresh: 503 },
  )
  await button('Refresh models').first().click({ force: true })
  await expect.element(page.getByText('Couldn’t refresh the models of Otter. Try again.').first()).toBeVisible()
  await button('Show models').first().click()
  await userEvent.fill(page.getByRole('searchbox', { name: 'Find a model' }), 'OTTER')
  expect(row('Otter').getByRole('listitem').elements()).toHaveLength(2)
  await button('Show models').click()
  await expect.element(row('Seal').getByText('Seal 2')).toBeVisible()
  expect(page.getByRole('searchbox', { name: 'Find a model' }).elements()).toHaveLength(1)

  await row('Seal').getByRole('button', { name: 'Hide model', exact: true }).first().click({ force: true })
  await row('Seal').getByRole('button', { name: 'Show hidden (1)' }).click()
  await expect.element(row('Seal').getByText('Hidden')).not.toBeInTheDocument()
  expect(document.activeElement?.closest('[data-model]')).not.toBeNull()

  const choose = row('Seal').getByRole('button', { name: 'Use for new sessions' })
  const chosen = choose.first().element().closest('[data-model]')
  await choose.first().click({ force: true })
  await expect.element(row('Seal').getByText('Default', { exact: true })).toBeVisible()
  expect(document.activeElement?.closest('[data-model]')).toBe(chosen)
})

test('providers that can’t be read can be asked for again', async () => {
  const { engine } = openPage((engine) => {
    const { answer } = engine
    engine.answer = (line, request) => {
      if (line === 'GET /v1/providers' && engine.current === null) return refusal(500)
      return answer(line, request)
    }
    engine.current = null
  })
  await expect.element(page.getByText('Couldn’t load the providers. Try again.')).toBeVisible()
  engine.current = 'otter'
  await button('Try again').click()
  await expect.element(page.getByText('Otter').first()).toBeVisible()
})
