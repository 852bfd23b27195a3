/*
 * Drives the connect dialog in a real browser page against a fake host, from the list of providers
 * through keys, models and agents. showConnect puts up the dialog and hands back what the tests
 * look at: the current step, the saved keys and the requests that were made. A test bends single
 * answers with its answer function, where undefined leaves a request to the fake host's usual
 * answer. Since much happens after an await, the tests poll for what should come, and let the
 * world settle before they claim that something did not happen.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { GUIDE } from '#core/engine/providers.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { provider, showConnect } from './testing/connect.tsx'

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const search = () => page.getByRole('searchbox')
const keyField = () => page.getByLabelText(translate('connect.key_label'))
/**
 * Has the shape of a key, so that typing it into the search leads straight to the key field.
 */
const key = `sk-proj-${'x'.repeat(30)}`

const openai = provider('openai', { display_name: 'OpenAI', default_model: 'big' })
/**
 * Only 'big' carries a name of its own, which lets a test tell a model's id from what the list
 * shows.
 */
const models = { openai: [{ id: 'small' }, { id: 'big', facts: { name: 'Big One' } }] }

/** An answer that comes when the test says so. */
function held() {
  // The function given to a Promise runs at once, so release is set before held returns.
  let release!: (answer: RequestResult) => void
  const answer = new Promise<RequestResult>((done) => {
    release = done
  })
  return { answer, release }
}

it('leads from a pasted key to a model that works, by keys alone', async () => {
  const onConnected = vi.fn()
  const shown = showConnect({ providers: [openai], models, request: { onConnected } })
  await expect.element(search()).toHaveFocus()
  await userEvent.fill(search(), key)
  await expect.element(keyField()).toHaveFocus()
  await expect.element(keyField()).toHaveAttribute('type', 'password')
  await userEvent.keyboard('{Enter}')

  // The provider is shown as 'OpenAI API', though its record says 'OpenAI'.
  await expect.element(page.getByText(translate('connect.ready_toast', { provider: 'OpenAI API' }))).toBeVisible()
  expect(shown.keys.get('openai')).toBe(key)
  await expect.element(search()).toHaveFocus()
  // The search goes by the shown name: 'one' finds 'Big One', and the arrow moves from the field
  // to that row.
  await userEvent.keyboard('one{ArrowDown}{Enter}')
  await expect.poll(shown.step).toBeUndefined()
  // What is sent is the id, 'big', not the name. The folder goes with it, so that the change is
  // meant for one workspace.
  expect(shown.asked('/openai/switch')).toMatchObject([{ body: { model: 'big' }, expectedWorkspace: '/work' }])
  expect(onConnected).toHaveBeenCalledOnce()
})

// Two providers with related names are folded into one group, so the second case reaches the same
// row by way of the variants.
it.each([
  ['the list', [openai]],
  ['its variants', [openai, provider('openai-eu', { display_name: 'OpenAI API (Europe)' })]],
])('shows a provider as connected once its key is saved, also in %s', async (_, providers) => {
  showConnect({ providers, models })
  // Looked up anew each time, because the row leaves the page while the key and the models are
  // shown.
  const row = () => document.querySelector('[data-provider=openai]')
  const isConnected = () => row()!.outerHTML.includes(translate('connect.set_up'))
  if (providers.length > 1) await button(/^OpenAI API/).click()
  await expect.poll(row).not.toBeNull()
  // Without this, the last line could pass on a row that had said so from the start.
  expect(isConnected()).toBe(false)
  await page.elementLocator(row()!).click()
  await keyField().fill(key)
  await userEvent.keyboard('{Enter}')
  await expect.element(search()).toHaveFocus()
  // Goes back from the models, where the saved key has led, to the rows that must now show it.
  await button(translate('connect.back')).click()
  await expect.poll(row).not.toBeNull()
  await expect.poll(isConnected).toBe(true)
})

it('keeps a refused key in its field, and nowhere else on the page', async () => {
  const shown = showConnect({
    providers: [openai],
    // The refusal itself repeats the key, so a page that showed the message as it came would give
    // the key away.
    answer: (line) => (line.endsWith('/key/check') ? refusal(422, 'no', `Not ${key}`) : undefined),
  })
  await userEvent.fill(search(), key)
  await button(translate('connect.connect')).click()
  await expect.element(page.getByText(translate('connect.error.rejected'))).toBeVisible()
  await expect.element(keyField()).toHaveValue(key)
  await expect.element(keyField()).toHaveFocus()
  // The HTML holds attributes and text, not what a field has as its current value. The key may
  // therefore stand in the field and still be absent here.
  expect(document.documentElement.outerHTML).not.toContain(key)
  // The details show more of the failure, so the search for the key is made again with them open.
  await button(translate('action.show_details')).click()
  expect(document.documentElement.outerHTML).not.toContain(key)
  // Neither the host nor the two storages of the browser may have got the key.
  expect([shown.keys.size, JSON.stringify({ ...localStorage, ...sessionStorage }).includes(key)]).toEqual([0, false])
})

it('stores nothing once it is closed', async () => {
  // Holds back the answer to the check, so that the dialog can be closed between the check and the
  // saving.
  const check = held()
  const shown = showConnect({
    providers: [openai],
    request: { provider: 'openai', ask: true },
    answer: (line) => (line.endsWith('/key/check') ? check.answer : undefined),
  })
  await userEvent.fill(keyField(), key)
  await userEvent.keyboard('{Enter}')
  // The check must be on its way before Escape; otherwise the test would show only that closing
  // early sends nothing.
  await expect.poll(() => shown.asked('/key/check').length).toBe(1)
  await userEvent.keyboard('{Escape}')
  await expect.poll(shown.step).toBeUndefined()
  // The key turns out to be good, but too late: the saving that would follow must not happen.
  check.release(ok())
  await shown.world.settle()
  expect(shown.keys.size).toBe(0)
})

describe('an answer that comes late', () => {
  const other = provider('otter', { display_name: 'Otter' })

  // Back stays within the same dialog, while Escape closes it and another one is opened. A late
  // answer must disturb neither.
  it.each(['Back', 'Escape'])('closes nothing when the model was chosen before %s', async (way) => {
    const change = held()
    const onConnected = vi.fn()
    const shown = showConnect({
      providers: [{ ...openai, credentialState: 'configured' }, other],
      models,
      request: { onConnected },
      answer: (line) => (line.includes('/openai/switch') ? change.answer : undefined),
    })
    await button(/^OpenAI API/).click()
    await button(/Big One/).click()
    // The choice has been sent and is waiting. Only now does the person leave.
    await expect.poll(() => shown.asked('/switch').length).toBe(1)
    if (way === 'Back') await button(translate('connect.back')).click()
    else {
      await userEvent.keyboard('{Escape}')
      await expect.poll(shown.step).toBeUndefined()
      openConnect()
    }
    await userEvent.fill(search(), 'otter')
    await userEvent.keyboard('{Enter}')
    // Half a key is something to lose: it would vanish if the late answer closed the dialog or
    // changed its step.
    await userEvent.fill(keyField(), 'half a k')
    change.release(ok())
    await shown.world.settle()
    await expect.element(keyField()).toHaveValue('half a k')
    // The switch did succeed, but whoever asked is not told once the person has moved on.
    expect(onConnected).not.toHaveBeenCalled()
  })

  it('leads to no agent when the person has gone on to a key', async () => {
    // The dialog was asked to open at an agent that it cannot show before the list of agents has
    // come.
    const agents = held()
    const shown = showConnect({
      providers: [other],
      request: { agent: 'codex' },
      answer: (line) => (line.startsWith('GET /v1/agents/external') ? agents.answer : undefined),
    })
    await button(/^Otter/).click()
    await userEvent.fill(keyField(), 'half a k')
    // The awaited agent is there and can run, so nothing but the person's own step keeps the
    // dialog from going to it.
    agents.release(
      ok({ agents: [{ id: 'codex', name: 'Codex', state: 'installed', transport: 'acp', runnable: true }] }),
    )
    await shown.world.settle()
    await expect.element(keyField()).toHaveValue('half a k')
  })
})

it('goes on by keys at the first of the providers that were folded', async () => {
  const connected = provider('otter', { credentialState: 'configured' })
  showConnect({ providers: [connected, provider('aaa'), provider('bbb')], current: 'otter' })
  // The count of 3 takes in the connected provider. The first one that unfolding brings is 'aaa'.
  const all = button(translate('connect.show_all_n', { n: 3 }))
  await expect.element(all).toBeVisible()
  ;(all.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  // Focus must move to a row, or someone who works by keys would lose their place in the list.
  await expect.element(button('aaa')).toHaveFocus()
})

it('gives the focus back to whoever has asked for it', async () => {
  const shown = showConnect({ providers: [openai] })
  // Closes the dialog that showConnect opened, so that the next one is opened while the new button
  // has the focus.
  await userEvent.keyboard('{Escape}')
  const asks = shown.element.appendChild(document.createElement('button'))
  asks.focus()
  openConnect()
  await expect.element(search()).toHaveFocus()
  // Goes one step deeper first. The focus must then return to the button outside, not to a row
  // that has left the page.
  await button('OpenAI API').click()
  await userEvent.keyboard('{Escape}')
  await expect.element(asks).toHaveFocus()
})

it('says when a key will be forgotten', async () => {
  showConnect({
    providers: [openai],
    models,
    // Refuses only to keep the key for good. A PUT with another scope goes through, which leaves a
    // key that holds for now, and the dialog has to say so.
    answer: (line, { body }) =>
      line.startsWith('PUT') && (body as { scope: string }).scope === 'durable' ? refusal(409, 'session') : undefined,
  })
  await userEvent.fill(search(), key)
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(translate('connect.key_for_now'))).toBeVisible()
})

it('sends the way in which a provider is paid with its key', async () => {
  // The plan is selected at first, so choosing the other way shows that the person's choice is
  // sent and not the preset.
  const billingRoutes = ['stepfun-payg', 'stepfun-plan'].map((id) => ({ id, selected: id === 'stepfun-plan' }))
  const shown = showConnect({ providers: [provider('stepfun', { billingRoutes })] })
  await button('stepfun').click()
  await expect.element(page.getByRole('radio', { name: 'Plan' })).toBeChecked()
  await page.getByRole('radio', { name: 'Pay as you go' }).click()
  await userEvent.fill(keyField(), 'a key')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => shown.keys.size).toBe(1)
  const sent = shown.asked('/key').map(({ body }) => (body as { billing_route: string }).billing_route)
  // Two requests carry the key, the check and the saving, and both must name the same way to pay.
  expect(sent).toEqual(['stepfun-payg', 'stepfun-payg'])
})

it('waits for a server of one’s own to run', async () => {
  // Goes through three stages: null is a server that does not answer, an empty list is one that
  // runs without models, and a filled list is one that can be used.
  let list: object[] | null = null
  const shown = showConnect({
    providers: [provider('ollama', { display_name: 'Ollama', credentialState: 'local' })],
    answer(line) {
      // The failure comes inside an answer that is itself ok, so the dialog has to look at the
      // error field.
      if (line.includes('/refresh')) return list ? ok({ model_count: 1 }) : ok({ error: 'refused' })
      return line.startsWith('GET /v1/providers/ollama/models') ? ok({ models: list ?? [] }) : undefined
    },
  })
  await button('Ollama').click()
  await expect.element(page.getByText(translate('connect.start_local', { provider: 'Ollama' }))).toBeVisible()
  // The refresh now succeeds, yet there is no model to choose, so the same request to start the
  // server stays.
  list = []
  await expect.element(button(translate('action.try_again'))).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(translate('connect.start_local', { provider: 'Ollama' }))).toBeVisible()
  list = [{ id: 'llama' }]
  await button(translate('action.try_again')).click()
  await expect.element(button('llama')).toBeVisible()
  expect(shown.step()).toBe('models')
})

// Two kinds of default that are no use to the Engine: one whose credentials are missing, and one
// that needs none but is only the guide.
it.each([
  ['fails', provider('old', { credentialState: 'missing' })],
  ['only shows people around', provider(GUIDE, { credentialState: 'no_auth' })],
])('gives a conversation its model, and the Engine another default where its own %s', async (_, useless) => {
  const chosen = { ...openai, credentialState: 'configured' }
  let current = provider('old', { credentialState: 'configured' })
  // Used up in order: the first attempt at the conversation is refused as stale, the second is
  // accepted.
  const patches = [refusal(409, 'route_selection_stale'), ok({ thread: {} })]
  const shown = showConnect({
    providers: [chosen],
    current: 'old',
    models,
    request: { threadId: 'a', provider: 'openai', selectProvider: true },
    answer(line) {
      if (line.startsWith('PATCH /v1/threads/a')) return patches.shift()
      if (line === 'GET /v1/config') return ok({ provider: current.id, model: 'm' })
      if (line !== 'GET /v1/providers') return undefined
      // Reads current at the time of the request, so changing the variable below changes what the
      // Engine reports.
      return ok({ current: current.id, providers: [chosen, current] })
    },
  })
  await button(/Big One/).click()
  await expect.element(page.getByText(translate('model.selection_changed'))).toBeVisible()
  // A refused change to the conversation must not touch the Engine's default either.
  expect(shown.asked('/switch')).toEqual([])
  current = useless
  await button(/Big One/).click()
  await expect.poll(shown.step).toBeUndefined()
  // With the old default now useless, the same click also switches the Engine, and does so once.
  expect(shown.asked('/switch')).toHaveLength(1)
  expect(shown.asked('PATCH')[1]?.body).toMatchObject({ model: 'big', model_provider: 'openai' })
})

it('is the window’s: it goes with the folder, and stays while nobody knows who has signed in', async () => {
  // Builds a state for the same person each time, in which only the incarnation and the given
  // fields differ.
  const state = (incarnation: string | null, more = {}) => {
    const made = hostState(more, 'mara')
    return { ...made, account: { ...made.account, incarnation } }
  }
  const ids = [crypto.randomUUID(), crypto.randomUUID()]
  const shown = showConnect({ providers: [openai], state: state(ids[0]!) })
  await button('OpenAI API').click()
  // Not knowing who is signed in, and then learning that it is the same one, leaves the dialog at
  // its step.
  shown.tell(state(null))
  shown.tell(state(ids[0]!))
  await shown.world.settle()
  expect(shown.step()).toBe('key')
  // The incarnation is unchanged here, so it is the folder alone that closes the dialog.
  shown.tell(state(ids[0]!, { workspace: '/other' }))
  await expect.poll(shown.step).toBeUndefined()
})

it('asks again for providers that could not be read, and leads to the one that was asked for', async () => {
  let isLost = true
  const shown = showConnect({
    providers: [openai],
    request: { provider: 'openai', replace: true },
    // Only the list of providers is lost, and only until isLost is turned off.
    answer: (line) => (line === 'GET /v1/providers' && isLost ? lost : undefined),
  })
  await expect.element(page.getByText(translate('connect.error.providers'))).toBeVisible()
  isLost = false
  await button(translate('action.try_again')).click()
  // The retry does not end at the list: the request from the start still holds, and leads to the
  // key of that provider.
  await expect.element(page.getByRole('dialog', { name: 'Replace the key for OpenAI API' })).toBeVisible()
  // Opened straight at this step, the dialog has nothing to go back to.
  expect(document.querySelector('[data-connect-back]')).toBeNull()
  // Somebody asks for nothing in particular: that is another dialog.
  openConnect()
  await expect.poll(shown.step).toBe('list')
})

it('finds an agent of another maker, and begins sessions with it', async () => {
  // The choice lives outside the dialog and would otherwise reach the tests that follow.
  onTestFinished(() => modelChoice.setAgent(null))
  const codex = { id: 'codex', name: 'Codex', state: 'installed', version: '1.2.0', transport: 'acp', runnable: true }
  const shown = showConnect({ providers: [openai], agents: [codex, { id: 'claude', name: 'Claude Code' }] })
  await userEvent.fill(search(), 'chatgpt')
  // Escape in a filled search empties the field and leaves the dialog open, as the next search
  // shows.
  await userEvent.keyboard('{Escape}')
  await expect.element(search()).toHaveValue('')
  await userEvent.fill(search(), 'codex')
  await userEvent.keyboard('{Enter}')
  await expect.element(button(translate('model.use_for_new'))).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(shown.step).toBeUndefined()
  expect(modelChoice.agent()).toMatchObject({ id: 'codex', version: '1.2.0' })
})
