/*
 * Drives the model chip in a real browser page against a fake Engine, at home, in a conversation,
 * with two chips mounted, and through the effort command. Two set-up functions lay a test's own
 * answers over those of the Engine and wait until the chip reads Otter 3, so each test that uses
 * them starts from a loaded catalog. Choices live in the shared modelChoice store, which is why
 * tests reset it when they finish. Most checks poll, since a choice reaches the screen and the
 * Engine at different times.
 */
import { describe, expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { held, showHome } from '#renderer/composer/home/testing/home.tsx'
import { createModelEngine, model } from '#renderer/composer/models/testing/engine.ts'
import { one, showView, textOf } from '#renderer/composer/view/testing/view.tsx'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useCurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import { createWorld, hostState, type World } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import { findAction } from '#renderer/shell/actions/registry.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ModelChip } from './ModelChip.tsx'
import '#renderer/composer/models/register.ts'

const name = () => textOf('[data-model-name]')
/**
 * Undefined when the model has no thinking levels, because the pill isn't drawn then.
 */
const effort = () => one('[data-model-effort]')?.dataset.modelEffort
const think = () => runActionHandlers('app.thinking')

/** By keyboard alone, as with its shortcut. */
async function choose(words: string) {
  // The steps wait for each other: keys typed before the search has focus would go elsewhere, and
  // Enter needs a row to choose.
  runActionHandlers('app.choose_model')
  await expect.element(page.getByRole('combobox', { name: translate('model.search') })).toHaveFocus()
  await expect.poll(() => one('[data-row]')).not.toBeNull()
  await userEvent.keyboard(`${words}{Enter}`)
}

type Answer = World['answer']

/**
 * Prints what the chip reports to the rest of the app, as the text 'true' or 'false', and
 * 'undefined' when there is no current model.
 */
const Images = () => <output>{String(useCurrentModel()?.images)}</output>

/**
 * The given function is asked first, and whatever it leaves undefined the Engine answers.
 */
async function atHome(answer: Answer = () => undefined) {
  onTestFinished(() => modelChoice.store.setState({ pending: null, agent: null, defaultEffort: null, efforts: {} }))
  const engine = createModelEngine()
  const home = showHome({ answer: (line, request) => answer(line, request) ?? engine.answer(line, request) })
  await expect.poll(name).toBe('Otter 3')
  return { ...home, engine }
}

/**
 * The thread is listed with its own model and provider, so the chip reads these and not the
 * default for new conversations.
 */
async function inConversation(answer: Answer = () => undefined) {
  onTestFinished(() => modelChoice.store.setState({ pending: null, agent: null, defaultEffort: null, efforts: {} }))
  const engine = createModelEngine()
  const view = await showView({
    listing: { model: 'otter-3', model_provider: 'otter' },
    prepare(world) {
      world.answer = (line, request) => answer(line, request) ?? engine.answer(line, request)
    },
  })
  await expect.poll(name).toBe('Otter 3')
  // Gives the bodies of all requests to one exact method and path, in the order they were sent.
  const bodies = (line: string) =>
    view.world.fake.sent.filter(({ method, path }) => `${method} ${path}` === line).map(({ body }) => body)
  return { ...view, engine, bodies }
}

describe('for a new conversation', () => {
  it('waits for a folder, whose Engine tells the models', async () => {
    const { answer } = createModelEngine()
    showHome({ state: { workspace: null }, recent: ['/other'], answer })
    const folder = page.getByRole('button', { name: 'other', exact: true })
    await expect.element(folder).toBeVisible()
    // No chip at all without a folder, not even a waiting one.
    expect(one('[data-model-chip]')).toBeNull()
    await folder.click()
    await expect.poll(name).toBe('Otter 3')
  })

  // The anchored patterns pick the failing step: creating the thread, or sending the first turn to
  // a thread that was already made.
  it.each([
    ['can’t be made', /^POST \/v1\/threads$/],
    ['is taken back with its first message', /^POST .*\/turns$/],
  ])('keeps the chosen model when it %s', async (_, refused) => {
    let isRefusing = true
    const home = await atHome((line) => (isRefusing && refused.test(line) ? refusal(422) : undefined))
    await choose('seal 1')
    await expect.poll(name).toBe('Seal 1')
    await page.getByRole('textbox').fill('hello')
    await userEvent.keyboard('{Enter}')
    await expect.poll(home.problem).toBeTruthy()
    await expect.poll(name).toBe('Seal 1')

    isRefusing = false
    // Nothing is typed again, so the message must still be in the box after the failure.
    await userEvent.keyboard('{Enter}')
    const begun = () => home.sent('POST /v1/threads').at(-1)
    // Two in both cases, as the first attempt had also asked for a thread. The second must carry
    // the model that was chosen before the failure.
    await expect.poll(() => home.sent('POST /v1/threads').length).toBe(2)
    expect(begun()).toMatchObject({ model: 'seal-1', model_provider: 'seal' })
    // A choice for one conversation leaves the configured default alone.
    expect(home.engine.config['model']).toBe('otter-3')
  })

  it('makes the first that is ever chosen the one that all begin with, and none after it', async () => {
    onTestFinished(() => modelChoice.store.setState({ pending: null }))
    const engine = createModelEngine()
    // No provider is current and no model configured, so the chip starts with its plain title.
    Object.assign(engine, { current: null, config: { model: null, model_available: false } })
    // As with servers of one's own: nobody knows which of their models to begin with.
    for (const provider of engine.providers) delete provider['default_model']
    showHome({ answer: engine.answer })
    await expect.poll(name).toBe(translate('model.title'))
    await choose('seal 1')
    // With no default to protect, the first choice is written to the Engine as well, both provider
    // and model.
    await expect.poll(() => [engine.current, engine.config['model']]).toEqual(['seal', 'seal-1'])
    // Opening does nothing while the picker is open, so the next choice has to wait until it has
    // closed.
    await expect.poll(() => one('[data-model-picker]')).toBeNull()
    await choose('otter 2')
    await expect.poll(name).toBe('Otter 2')
    // The chip moved to Otter 2, yet the default provider is still the one from the first choice.
    expect(engine.current).toBe('seal')
  })

  it('begins with the model that all new ones begin with since, not with an earlier choice', async () => {
    await atHome()
    await choose('seal 1')
    await expect.poll(name).toBe('Seal 1')
    await expect.poll(() => one('[data-model-picker]')).toBeNull()
    runActionHandlers('app.choose_model')
    await expect.element(page.getByRole('combobox', { name: translate('model.search') })).toHaveFocus()
    await expect.poll(() => one('[data-row]')).not.toBeNull()
    // Control and D makes the found row the default for new conversations instead of choosing it
    // for the next one, which clears the pending Seal 1.
    await userEvent.keyboard('otter 2{Control>}d{/Control}')
    await expect.poll(modelChoice.pending).toBeNull()
  })

  it('thinks as was chosen last, and writes no step in between', async () => {
    // Holds back the answer to config writes, so that all three steps are taken while the first
    // write is still under way.
    const slow = held<void>()
    const home = await atHome((line) =>
      line === 'POST /v1/config' ? slow.promise.then(() => ok({ persisted: true })) : undefined,
    )
    expect(effort()).toBe('auto')
    for (const next of ['low', 'high', 'auto']) {
      think()
      await expect.poll(effort).toBe(next)
    }
    // The store follows each step at once and doesn't wait for the Engine.
    expect(modelChoice.defaultEffort()).toBe('auto')
    slow.release()
    // Low was already on its way and auto is the last choice; high was replaced before its turn
    // and is never sent.
    await expect.poll(() => home.sent('POST /v1/config').map(({ value }) => value)).toEqual(['low', 'auto'])
  })
})

describe('in a conversation', () => {
  it('says what another window, or another dialog, has changed there', async () => {
    const view = await inConversation()
    expect(effort()).toBe('auto')
    // Stands for a change made elsewhere: it arrives as an event, without any action on this chip.
    const to = (model: string, model_provider: string) =>
      view.say('thread.updated', { thread: { model, model_provider, model_provider_id: '' } })
    to('seal-2', 'seal')
    await expect.poll(name).toBe('Seal 2')
    // Seal 2 has no levels, so the pill goes away.
    expect(effort()).toBeUndefined()
    // A model that the catalog doesn't have is still named, by its id.
    to('lost-1', 'seal')
    await expect.poll(name).toBe('lost-1')
    // While the Engine starts again, the name stays and the button isn't marked busy.
    view.tell(hostState({}, null, 'starting'))
    await view.world.settle()
    expect([name(), one('[data-model-chip]')?.ariaBusy]).toEqual(['lost-1', null])
  })

  it('sends a model no thinking that it doesn’t know', async () => {
    const view = await inConversation((line) => {
      // Picks the thread id out of a turn request and echoes it in the reply; for other lines the
      // match is null, the id undefined, and the Engine answers.
      const [, thread_id] = /^POST .*\/(thr_.*)\/turns$/.exec(line) ?? []
      return thread_id ? ok({ turn: { id: 'next', thread_id, status: 'in_progress' } }) : undefined
    })
    const send = async () => {
      await page.getByRole('textbox').fill('go on')
      await userEvent.keyboard('{Enter}')
    }
    const turns = `POST /v1/threads/${view.id}/turns`
    think()
    await expect.poll(effort).toBe('low')
    think()
    await expect.poll(effort).toBe('high')
    await send()
    await expect.poll(() => view.bodies(turns)).toMatchObject([{ reasoning_effort: 'high' }])
    // The first turn has to begin and end before the next message is sent.
    view.start()
    view.end()
    await choose('otter 2')
    await expect.poll(name).toBe('Otter 2')
    // Otter 2 doesn't know the chosen high, so auto is shown, and the next turn must leave the
    // field out.
    expect(effort()).toBe('auto')
    await send()
    await expect.poll(() => view.bodies(turns)).toHaveLength(2)
    expect(view.bodies(turns).at(-1)).not.toHaveProperty('reasoning_effort')
    // Effort travels with the turns; the thread itself is patched just once, for the model.
    expect(view.bodies(`PATCH /v1/threads/${view.id}`)).toEqual([
      { model: 'otter-2', model_provider: 'otter', model_provider_id: null },
    ])
  })

  // A stale selection has its own words, and another failure gets the general ones.
  it.each<[string, RequestResult, string]>([
    ['gone', refusal(409, 'route_selection_stale'), translate('model.selection_changed')],
    ['refused', refusal(500), translate('model.apply_failed')],
  ])('keeps its model, and the picker, when the new one is %s', async (_, answer, told) => {
    await inConversation((line) => (line.startsWith('PATCH') ? answer : undefined))
    await choose('seal 1')
    await expect.element(page.getByText(told)).toBeVisible()
    // The picker is still open after the failure, so it is closed by hand before the chip is read.
    await userEvent.keyboard('{Escape}{Escape}')
    await expect.poll(() => one('[data-model-picker]')).toBeNull()
    expect(name()).toBe('Otter 3')
  })
})

it('does only what the chip on top is asked, and refuses no images on a guess', async () => {
  const engine = createModelEngine()
  const world = createWorld()
  world.answer = engine.answer
  // This model says nothing about images. The chip treats just an explicit no as no, so true is
  // expected for it below.
  engine.models['seal']!.push({ ...model('seal-3'), image_input: undefined })
  showInWindow(
    <>
      <ModelChip model={null} agents={false} />
      <ModelChip model={null} agents={false} />
      <Images />
    </>,
    { world },
  )
  onTestFinished(() => modelChoice.store.setState({ pending: null }))
  await expect.poll(name).toBe('Otter 3')
  // Seal 1 states that it reads no images, hence false. Between rounds the check counts pickers in
  // the whole document, as either chip could have opened one.
  for (const [wanted, images] of [
    ['seal 1', 'false'],
    ['seal 3', 'true'],
    ['otter 3', 'true'],
  ] as const) {
    await choose(wanted)
    await expect.poll(() => textOf('output')).toBe(images)
    await expect.poll(() => document.querySelectorAll('[data-model-picker]').length).toBe(0)
  }
})

// The columns are the typed word, the effort afterwards and the toast. Light is taken as low,
// while max isn't accepted here: the effort stays at auto and a message says so.
it.each([
  ['high', 'high', null],
  ['light', 'low', null],
  ['max', 'auto', 'actions.not_done'],
] as const)('"/effort %s" is %s', async (argument, expected, toast) => {
  await atHome()
  findAction('app.thinking')!.run!({} as CommandContext, { kind: 'app' }, argument)
  await expect.poll(effort).toBe(expected)
  if (toast) await expect.element(page.getByText(translate(toast)).first()).toBeInTheDocument()
})
