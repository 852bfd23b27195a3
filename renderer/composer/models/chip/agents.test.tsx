/*
 * Runs the chip with an agent program in place of a model, first at home and then inside a
 * conversation. A scripted host answers the option requests through one shared function, so the
 * two dials, model and thought level, can be read as a pair after each step. The home tests write
 * to the shared modelChoice store and must clear it when they finish, or the next test would begin
 * with their agent. The conversation test keeps its agent in the thread's executor instead.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { held, showHome } from '#renderer/composer/home/testing/home.tsx'
import { createModelEngine } from '#renderer/composer/models/testing/engine.ts'
import { one, showView, textOf } from '#renderer/composer/view/testing/view.tsx'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import '#renderer/composer/models/register.ts'

/**
 * A value and its name differ only in case: 'quick' is shown as QUICK, which tells on screen that
 * the name was used and not the value.
 */
const choices = (...values: string[]) => values.map((value) => ({ value, name: value.toUpperCase() }))

/** Quick thinks in two ways, deep in none. */
const offered = (line: string) =>
  ok({
    controls: [
      { id: 'model', kind: 'model', current: 'quick', choices: choices('quick', 'deep') },
      ...(line.includes('model=deep')
        ? []
        : [{ id: 'config:thought_level', kind: 'config', current: 'low', choices: choices('low', 'high') }]),
    ],
  })

/**
 * Model first, then level; a dial that isn't there reads as null.
 */
const dials = () => [textOf('[data-agent-model]'), textOf('[data-agent-thought-level]')]
const said = (text: string) => expect.element(page.getByText(text).first()).toBeInTheDocument()

it('begins with the agent that was chosen, and with what can be set on it', async () => {
  onTestFinished(() => modelChoice.store.setState({ pending: null, agent: null }))
  const engine = createModelEngine()
  // The refusal is answered until this is set to null further down; from then on the same requests
  // get the normal offer.
  let options: RequestResult | null = refusal(409, 'sign_in', 'Run "codex login" first.')
  const home = showHome({
    answer(line, request) {
      if (line === 'GET /v1/agents/external') {
        return ok({ agents: [{ id: 'codex', name: 'Codex', state: 'installed', runnable: true, version: '1.2' }] })
      }
      return line.includes('/options') ? (options ?? offered(line)) : engine.answer(line, request)
    },
  })
  await expect.poll(() => textOf('[data-model-name]')).toBe('Otter 3')
  runActionHandlers('app.choose_model')
  await expect.poll(() => one('[data-row="agent codex"]')).not.toBeNull()
  // The search finds Codex by a word that isn't in its name.
  await userEvent.keyboard('openai{Enter}')
  await expect.poll(() => textOf('[data-model-name]')).toBe('Codex')

  await expect.poll(() => textOf('[data-agent-options-words]')).toBe('Run "codex login" first.')
  options = null
  await page.getByRole('button', { name: translate('action.try_again') }).click()
  await expect.poll(dials).toEqual(['QUICK', 'LOW'])
  // One step along the ring of low and high moves from the agent's current low to high.
  runActionHandlers('app.thinking')
  await expect.poll(dials).toEqual(['QUICK', 'HIGH'])
  await page.getByRole('textbox').fill('hello')
  await userEvent.keyboard('{Enter}')
  // The changed level must go out with the new thread. The model was left alone, and the match
  // looks at the named fields only.
  const executor = { kind: 'acp', agent_id: 'codex', thought_level: 'high' }
  await expect.poll(() => home.sent('POST /v1/threads')).toMatchObject([{ executor }])
})

it('says when the agent no longer has the chosen model, and begins with another', async () => {
  onTestFinished(() => modelChoice.store.setState({ pending: null, agent: null }))
  // The agent offers quick and deep, so this model is stale from the start; once it is dropped,
  // the dial falls back to the agent's current one.
  modelChoice.selectAgentModel({ id: 'codex', name: 'Codex' }, 'gone')
  const engine = createModelEngine()
  showHome({ answer: (line, request) => (line.includes('/options') ? offered(line) : engine.answer(line, request)) })
  await said(translate('agent.options.stale', { name: 'gone' }))
  await expect.poll(dials).toEqual(['QUICK', 'LOW'])
})

it('drops a thought level that the agent no longer offers', async () => {
  onTestFinished(() => modelChoice.store.setState({ pending: null, agent: null }))
  modelChoice.selectAgentModel({ id: 'codex', name: 'Codex' }, 'quick')
  // The model is a valid one here, so the level alone is dropped, and the dial returns to the
  // agent's current low.
  modelChoice.setAgentThoughtLevel('gone')
  const engine = createModelEngine()
  showHome({ answer: (line, request) => (line.includes('/options') ? offered(line) : engine.answer(line, request)) })
  await expect.poll(dials).toEqual(['QUICK', 'LOW'])
  expect(modelChoice.agentThoughtLevel()).toBeNull()
})

it('changes the agent’s model in its conversation; the last change counts, and a refusal is told', async () => {
  const slow = held<RequestResult>()
  // Taken from the front, one per PATCH: the first change is refused, the second hangs until
  // released, the third succeeds.
  const answers: (RequestResult | Promise<RequestResult>)[] = [
    refusal(422, 'busy', 'Codex is busy.'),
    slow.promise,
    ok({}),
  ]
  const executor = { kind: 'acp', agent_id: 'codex', agent_name: 'Codex', model: 'quick', thought_level: 'low' }
  const view = await showView({
    listing: { executor },
    prepare(world) {
      world.answer = (line) =>
        line.startsWith('PATCH') ? answers.shift() : line.includes('/options') ? offered(line) : undefined
    },
  })
  await expect.poll(dials).toEqual(['QUICK', 'LOW'])
  // In an agent's conversation the chip is a plain span, not the button that opens the picker.
  expect(one('[data-model-chip]')?.tagName).toBe('SPAN')

  async function choose(name: string) {
    runActionHandlers('app.choose_model')
    await page.getByRole('menuitemradio', { name }).click()
  }
  await choose('DEEP')
  await said('Codex is busy.')
  expect(dials()).toEqual(['QUICK', 'LOW'])
  await choose('DEEP')
  // Pressed while the second change to DEEP is still unanswered. The dials then show the old model
  // with the new level.
  runActionHandlers('app.thinking')
  await expect.poll(dials).toEqual(['QUICK', 'HIGH'])
  // The overtaken change now fails late, and the thread's own update decides what is shown. Deep
  // offers no levels, so the second dial disappears.
  slow.release(refusal(500))
  view.say('thread.updated', { thread: { executor: { ...executor, model: 'deep', thought_level: null } } })
  await expect.poll(dials).toEqual(['DEEP', null])
  // Each request carries just the field that was changed, and the refused attempt is listed as
  // well.
  expect(view.world.fake.asked('PATCH').map(({ body }) => body)).toEqual([
    { model: 'deep' },
    { model: 'deep' },
    { thought_level: 'high' },
  ])
})
