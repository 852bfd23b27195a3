/*
 * Shows the pool panel of provider `p` in a window and answers its requests from a small Engine
 * held in memory. Each test starts with `showPanel`, which says whether the Engine keeps the
 * choice and what pool it already has. The test then clicks as a person would and looks at what
 * the Engine was sent, or at `localStorage` where the page keeps the choice itself. The returned
 * `engine` object is shared with the request handler, so a test can change the Engine's answers
 * halfway through.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { EngineProvider } from '#core/engine/providers.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { FleetPoolPanel } from './FleetPoolPanel.tsx'

const row = (id: string) => ({
  ...{
    id,
    type: 'chat',
    capabilities: { tools: { supported: true } },
    facts: { modalities: { input: ['text'], output: ['text'] } },
  },
  route: { selection: { route_id: 'p', binding_id: 'b' }, model: id, evidence: 'advertised', readiness: 'ready' },
})
const list = {
  ...{ provider: 'p', models: [row('large'), row('small')], binding_id: 'b' },
  ...{ inventory_revision: '1', inventory_status: { state: 'fresh' }, discovery_supported: true },
}

/** `keeps`: the Engine keeps the choice. */
function showPanel(keeps: boolean, pool: object | null = null) {
  // The handler below reads these fields anew at each request. Setting `pool` or `refusal` after
  // the panel is shown therefore changes the very next answer.
  const engine = {
    pool,
    refusal: null as string | null,
    saved: [] as unknown[],
  }
  const world = createWorld()
  world.answer = (line, request) => {
    if (line === 'GET /v1/runtime/info') return ok({ capabilities: { fleet_worker_model_pool: keeps } })
    if (line.includes('/models')) return ok(list)
    if (!line.includes('/worker-model-pool')) return undefined
    if (request.method === 'GET') return ok(engine.pool)
    // A refusal comes before anything is recorded, so a refused save leaves both `saved` and
    // `pool` as they were.
    if (engine.refusal) return refusal(409, engine.refusal)
    engine.saved.push(request.body)
    const {
      mode,
      models,
      expected_revision: before,
    } = request.body as { mode: string; models: string[]; expected_revision: number }
    // The revision goes up by one from what the request expected: a save that expects 4 leaves
    // revision 5.
    engine.pool = { mode, models, revision: before + 1, needs_reselection: false }
    return ok(engine.pool)
  }
  showInWindow(<FleetPoolPanel provider={{ id: 'p' } as EngineProvider} open />, { world })
  return engine
}

const choose = async (name: string) => {
  await page.getByRole('combobox', { name: 'Fleet models' }).click()
  await page.getByRole('option', { name }).click()
}

test('the Engine keeps what the person has saved, and nothing that somebody else has changed meanwhile', async () => {
  const engine = showPanel(true)
  await choose('Choose models')
  const save = page.getByRole('button', { name: 'Save changes' })
  // Choosing the mode alone isn't enough to save: no model is ticked yet.
  await expect.element(save).toBeDisabled()
  await page.getByRole('checkbox', { name: 'small' }).click()
  engine.refusal = 'worker_pool_revision_conflict'
  // Stands for a change made elsewhere: the panel loaded no pool at all, and now the Engine holds
  // one at revision 4.
  engine.pool = { mode: 'none', models: [], revision: 4, needs_reselection: false }
  await save.click()
  await expect.element(page.getByRole('alert').getByText(translate('fleet.pool.changed'))).toBeVisible()
  await expect.element(page.getByRole('combobox', { name: 'Fleet models' })).toHaveTextContent('None')
  engine.refusal = null
  await choose('Choose models')
  await page.getByRole('checkbox', { name: 'small' }).click()
  await save.click()
  // Only the second save is here, as the first was refused. Its `expected_revision` of 4 shows
  // that the panel took over the other change before it saved again.
  await expect
    .poll(() => engine.saved)
    .toEqual([{ mode: 'selected', models: ['small'], binding_id: 'b', expected_revision: 4 }])
  await expect.element(save).not.toBeInTheDocument()
  await expect.element(page.getByRole('combobox', { name: 'Fleet models' })).toHaveFocus()
})

test('a choice can be changed when the provider has dropped one of its models', async () => {
  // The provider lists only `large` and `small`, so `dropped` must be missing from what is saved
  // after `small` is ticked.
  const pool = { mode: 'selected', models: ['large', 'dropped'], revision: 1, needs_reselection: false }
  const engine = showPanel(true, pool)
  await page.getByRole('checkbox', { name: 'small' }).click()
  await page.getByRole('button', { name: 'Save changes' }).click()
  await expect.poll(() => engine.saved).toMatchObject([{ models: ['large', 'small'] }])
})

test('for an older Engine the choice holds at once, here', async () => {
  showPanel(false)
  await choose('Choose models')
  await page.getByRole('checkbox', { name: 'large' }).click()
  // No save button is pressed here and nothing is polled: the choice must be in storage once the
  // click is done. Only the start of the key is matched.
  const kept = () => Object.entries(localStorage).filter(([key]) => key.startsWith('ridavuz.fleet-models.'))
  expect(kept().map(([, text]) => JSON.parse(text))).toEqual([{ mode: 'selected', ids: ['large'] }])
})
