/*
 * Mounts the home page in a browser, types, clicks and changes folders, then checks what is shown,
 * which drafts are kept and which requests went out. A test's `answer` settles a request itself,
 * or leaves it to the fake world by returning undefined. A promise from `held` keeps a request
 * open until the test releases it, which is how something else gets to happen in its middle.
 * Drafts live in stores outside the page, under keys such as 'new:folder:/work' for a folder's
 * home page and 'new-0' for the first conversation made, so tests read and write them directly.
 */
import { flushSync } from 'react-dom'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { GUIDE } from '#core/engine/providers.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { transferOf } from '#renderer/composer/box/testing/composer.tsx'
import { announceConfigChanged } from '#renderer/foundation/engine/configChanged.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope, written } from '#renderer/foundation/kept/drafts.ts'
import { queueStore } from '#renderer/foundation/kept/queues.ts'
import { closeConnect, openConnect } from '#renderer/foundation/routes/connect.ts'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { missingSessions } from '#renderer/foundation/state/conversations/remembered.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { LinkStore } from '#renderer/shell/stores/link.ts'
import { openFileInEditor, WorkPaneStore, workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'
import './register.ts'
import { held, showHome } from './testing/home.tsx'

const field = () => page.getByRole('textbox', { name: translate('composer.label') })
const button = (name: string) => page.getByRole('button', { name, exact: true })
const heading = () => page.getByRole('heading', { level: 2 })
/**
 * The top edges of heading and composer in pixels, measured at the moment of the call. Comparing
 * two results shows whether anything has jumped.
 */
const places = () => [heading(), field()].map((one) => one.element().getBoundingClientRect().top)
/**
 * The key names a place: 'new:folder:' and a path for the home page, with nothing after the colon
 * when no folder is chosen, or else a conversation's id.
 */
const draftAt = (key: string, person: string | null = null) => composerStore(draftScope(person, key))

/**
 * Waits until loading is over, so that what a test does first doesn't fall into it. Tests about
 * loading or trust call `showHome` themselves.
 */
async function ready(options?: Parameters<typeof showHome>[0]) {
  const home = showHome(options)
  await expect.poll(home.state).toBe('ready')
  return home
}

/**
 * Replaces whatever the field holds, and returns once Enter is pressed. What comes of the message
 * has to be polled for.
 */
async function send(text: string) {
  await field().fill(text)
  await userEvent.keyboard('{Enter}')
}

describe('the page', () => {
  it('keeps heading, composer and what is typed in place from loading through trust to ready', async () => {
    await page.viewport(1200, 900)
    // While this is unreleased the page can't leave its loading state, so the next checks need no
    // polling.
    const config = held<RequestResult>()
    const home = showHome({
      trusted: false,
      answer: (line) => (line === 'GET /v1/config' ? config.promise : undefined),
    })
    await field().fill('hello')
    expect(home.state()).toBe('loading')
    const before = places()

    config.release(ok({ model: 'tern' }))
    await expect.poll(home.state).toBe('trust')
    expect(places()).toEqual(before)
    // Enter before the folder is trusted must send nothing. It only brings up the question of
    // trust as a problem.
    await userEvent.keyboard('{Enter}')
    await expect.poll(home.problem).toContain(translate('trust.heading'))

    await button(translate('action.trust_folder')).click()
    await expect.poll(home.state).toBe('ready')
    await expect.poll(home.problem).toBeUndefined()
    expect(places()).toEqual(before)
    await expect.element(field()).toHaveFocus()
    // Typed without clicking into the field: 'hello!' shows that focus has come back, with the
    // caret behind the earlier text.
    await userEvent.keyboard('!')
    await expect.element(field()).toHaveValue('hello!')
    // The Enter from before isn't made up for once the folder is trusted.
    expect(home.sent('POST /v1/threads')).toEqual([])
  })

  it('keeps heading and composer in place when recent sessions arrive in a narrow window', async () => {
    await page.viewport(720, 900)
    const config = held<RequestResult>()
    const home = showHome({
      // Five conversations exist, but four rows are expected below.
      prepare: (world) => ['a', 'b', 'c', 'd', 'e'].map((id) => world.thread(id)),
      answer: (line) => (line === 'GET /v1/config' ? config.promise : undefined),
    })
    await expect.element(field()).toBeVisible()
    const before = places()
    config.release(ok({ model: 'tern' }))
    await expect.poll(() => home.element.querySelectorAll('[data-recent-row]').length).toBe(4)
    expect(places()).toEqual(before)
  })

  it('says of a recent session that it has failed', async () => {
    await page.viewport(720, 900)
    // The size of the window outlasts a test, so it is put back.
    onTestFinished(() => page.viewport(1200, 900))
    const home = await ready({ prepare: (world) => world.thread('a') })
    home.app().open('a')
    // Opening the conversation sets up the line on which its events arrive. Telling them sooner
    // would reach nobody.
    await expect.poll(() => home.world.line('a')).toBeDefined()
    const turn = { id: 'turn', thread_id: 'a', status: 'in_progress' }
    home.world.tell('a', 'turn.started', { turn })
    // The spread keeps the turn's id, so that this ends the turn that was started one line above.
    home.world.tell('a', 'turn.completed', { turn: { ...turn, status: 'failed', error: 'No' } })
    home.app().startNew()
    await expect.poll(() => home.element.querySelector('[data-recent-row]')?.textContent).toContain('Failed')
  })

  it('brings a focused row out from behind the composer in a low window', async () => {
    await page.viewport(720, 480)
    onTestFinished(() => page.viewport(1200, 900))
    const home = await ready({ prepare: (world) => ['a', 'b', 'c', 'd'].map((id) => world.thread(id)) })
    const rows = () => home.element.querySelectorAll<HTMLElement>('[data-recent-row]')
    await expect.poll(() => rows().length).toBe(4)
    // A fixed height makes the rows and the composer share a low space, where a row can end up
    // behind the composer.
    home.element.querySelector('main')!.style.cssText = 'display: flex; height: 436px'
    rows()[0]?.focus()
    // Each row is one stop, so three tabs lead from the first to the fourth.
    await userEvent.keyboard('{Tab}{Tab}{Tab}')
    const { top } = home.element.querySelector('[data-composer]')!.getBoundingClientRect()
    expect(rows()[3]?.getBoundingClientRect().bottom).toBeLessThanOrEqual(top)
  })

  it('goes on from trust to the missing model under the same heading, and hands the focus on', async () => {
    showHome({ trusted: false, answer: (line) => (line === 'GET /v1/config' ? ok({ model: null }) : undefined) })
    await expect.element(heading()).toHaveTextContent(translate('trust.heading'))
    // Keeps the element itself and not a locator. The last check then shows that the same node has
    // taken on the new text, not that another heading has replaced it.
    const spoken = heading().element()
    await button(translate('action.trust_folder')).click()
    await expect.element(page.getByRole('region', { name: translate('action.connect_model') })).toBeInTheDocument()
    // In a field: a letter that is typed on is no command.
    await expect.element(field()).toHaveFocus()
    expect(spoken).toHaveTextContent(translate('empty.no_model'))
  })

  it('shows the path as it is, says when trust fails, and asks first in a folder that was skipped', async () => {
    const home = showHome({
      state: { workspace: '/work/\u202egpj.exe' },
      trusted: false,
      answer: (line) => (line === 'POST /v1/workspace/trust' ? refusal(500) : undefined),
    })
    await button(translate('action.trust_folder')).click()
    await expect.element(page.getByText(translate('trust.failed'))).toBeVisible()
    // The folder's name holds U+202E, which turns the direction of writing round and would let
    // 'gpj.exe' read as 'exe.jpg'. The path is shown without that character.
    expect(home.element.querySelector('[data-trust-path]')?.textContent).toBe('/work/gpj.exe')

    await button(translate('action.not_now')).click()
    await expect.poll(home.state).toBe('ready')
    await send('hello')
    // Declining trust doesn't block the message, but the conversation is made so that it asks for
    // permission first.
    await expect.poll(() => home.sent('POST /v1/threads')).toMatchObject([{ permission_posture: 'ask' }])
  })

  it('loses no letter to the question of trust', async () => {
    const home = showHome({ trusted: false })
    await expect.poll(home.state).toBe('trust')
    // Focus lies on the question and not in the field. Enter there must not grant trust, and the
    // letters after it have to end up in the field.
    home.element.querySelector<HTMLElement>('[data-trust-question]')?.focus()
    await userEvent.keyboard('{Enter}Go on')
    await expect.element(field()).toHaveValue('Go on')
    expect(home.sent('POST /v1/workspace/trust')).toEqual([])
  })

  it('gives up 15 seconds after the Engine has started, without blaming it, and recovers', async () => {
    // Only these two functions are faked, so the browser's other clocks run on as usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const config = held<RequestResult>()
    const home = showHome({
      state: hostState({}, null, 'starting'),
      answer: (line) => (line === 'GET /v1/config' ? config.promise : undefined),
    })
    // Twice the limit passes while the Engine is still starting, and the page goes on loading. The
    // 15 seconds count from the start that `tell` reports below.
    await vi.advanceTimersByTimeAsync(30_000)
    expect(home.state()).toBe('loading')
    home.tell(hostState())
    // The request shows that the page has taken notice of the running Engine. Only then does
    // moving the clock measure the right span.
    await vi.waitFor(() => expect(home.sent('GET /v1/config')).not.toEqual([]))
    await vi.advanceTimersByTimeAsync(15_000)
    vi.useRealTimers()
    await expect.element(heading()).toHaveTextContent(translate('actions.not_done'))
    // An answer that comes after the page has given up is still taken, without a reload.
    config.release(ok({ model: 'tern' }))
    await expect.poll(home.state).toBe('ready')
  })

  it('offers another folder when its own is gone', async () => {
    showHome({ answer: (line) => (line === 'GET /v1/workspace/status' ? refusal(410) : undefined) })
    await expect.element(heading()).toHaveTextContent(translate('empty.folder_unreadable'))
    await expect.element(button(translate('action.choose_another_folder'))).toBeVisible()
  })

  it('carries words out of a folder that is gone, but none that were written while it was there', async () => {
    // Stands for words written while the folder was still there. They belong to it and have to
    // stay.
    draftAt('new:folder:/work').setState({ text: 'for work' })
    const home = showHome({
      // The refusal depends on the folder that is open at the time, so '/other' loads as usual.
      answer: (line) =>
        line === 'GET /v1/workspace/status' && home.world.folder === '/work' ? refusal(410) : undefined,
    })
    await expect.element(heading()).toHaveTextContent(translate('empty.folder_unreadable'))
    // The old text stays as the first line. Without 'for work' and its line break, 'first words'
    // is left, and that alone moves to '/other'.
    await field().fill('for work\nfirst words')
    await home.api.openFolder('/other')
    await expect.poll(() => draftAt('new:folder:/other').getState().text).toBe('first words')
    await expect.poll(() => draftAt('new:folder:/work').getState().text).toBe('for work')
  })

  it('is whole at once when the person comes back from a conversation', async () => {
    let isSlow = false
    const home = await ready({
      prepare: (world) => world.thread('old'),
      answer: (line) => (isSlow && line.includes('/workspace/status') ? held<RequestResult>().promise : undefined),
    })
    home.app().open('old')
    // Undefined means that the home page isn't on screen.
    await expect.poll(home.state).toBeUndefined()
    // From here on a status request is never answered, so 'ready' can only come from what was
    // known before the conversation was opened.
    isSlow = true
    home.app().startNew()
    await expect.poll(home.state).toBe('ready')
  })

  // The columns are what '/other' holds beforehand, what the field shows there afterwards, and
  // what stays in the draft of no folder. A folder with words of its own keeps them, and the new
  // ones wait where they were typed.
  it.each([
    ['', 'first words', ''],
    ['kept there', 'kept there', 'first words'],
  ])('carries words into the chosen folder unless it holds "%s"', async (there, shown, left) => {
    draftAt('new:folder:/other').setState({ text: there })
    const home = showHome({ state: { workspace: null }, recent: ['/other'] })
    await field().fill('first words')
    await button('other').click()
    await expect.poll(home.state).toBe('ready')
    await expect.element(field()).toHaveValue(shown)
    await expect.poll(() => draftAt('new:folder:').getState().text).toBe(left)
  })

  it('carries words out of the scratch folder, which stands in for none, and out of no other', async () => {
    const home = showHome({ state: { workspace: '/scratch' } })
    await field().fill('first words')
    await home.api.openFolder('/work')
    await expect.poll(() => draftAt('new:folder:/work').getState().text).toBe('first words')
    // From '/scratch' the words went along to '/work', but from '/work' they don't go on to
    // '/other'. Returning finds them where they were.
    await home.api.openFolder('/other')
    await expect.element(field()).toHaveValue('')
    await home.api.openFolder('/work')
    await expect.element(field()).toHaveValue('first words')
  })

  it('has the words ready behind the conversation with which the chosen folder opens', async () => {
    // The window remembers 'old' as the conversation last open in '/other', so opening the folder
    // leads there and not to the home page. The words still have to arrive in the draft behind it.
    localStorage.setItem('ridavuz.workspace-view.["/other",null].active', 'old')
    const home = showHome({ state: { workspace: '/scratch' }, prepare: (world) => world.thread('old') })
    await field().fill('first words')
    await home.api.openFolder('/other')
    await expect.poll(() => home.app().activeId).toBe('old')
    home.app().startNew()
    await expect.element(field()).toHaveValue('first words')
  })
})

describe('words that were written elsewhere', () => {
  // The draft of no folder, which nobody sees once a folder is open. Words left in it would be
  // lost to the person.
  const outOfSight = () => draftAt('new:folder:').getState().text

  it('follow into the chosen folder after a send that was refused', async () => {
    const home = showHome({
      state: { workspace: null },
      answer: (line) => (line === 'GET /v1/config' ? ok({ model: null }) : undefined),
    })
    // Without a model the message is refused. The refusal must not tie the words to the place
    // where they were sent.
    await send('first words')
    await expect.poll(home.problem).toContain(translate('empty.no_model'))
    await home.api.openFolder('/other')
    await expect.element(field()).toHaveValue('first words')
    await expect.poll(outOfSight).toBe('')
  })

  it.each(['', 'kept there'])('follow when another folder is chosen during the send, before "%s"', async (there) => {
    draftAt('new:folder:/other').setState({ text: there })
    const config = held<RequestResult>()
    const home = showHome({
      state: { workspace: null },
      answer: (line) => (line === 'GET /v1/config' ? config.promise : undefined),
    })
    await send('first words')
    // Sending without a folder opens the scratch folder first. Waiting for that puts the next
    // change of folder in the middle of the send, which can't finish while the config is held.
    await expect.poll(() => home.world.folder).toBe('/scratch')
    await home.api.openFolder('/other')
    // The filter drops an empty text, so there is no stray line break: 'first words' alone, or
    // 'first words' above 'kept there'.
    await expect.element(field()).toHaveValue(['first words', there].filter(Boolean).join('\n'))
    await expect.poll(home.problem).toContain(translate('outcome.not_sent'))
    config.release(ok({ model: 'tern' }))
    await expect.poll(home.state).toBe('ready')
    await expect.poll(outOfSight).toBe('')
    expect(home.sent('POST /v1/threads')).toEqual([])
  })

  it('follow when another folder is chosen before they could leave, and don’t call the window back', async () => {
    // The path of the pasted file stays unknown until released, which holds the message back after
    // Enter has been pressed.
    const found = held<string>()
    const home = showHome({ state: { workspace: null }, host: { pathForFile: () => found.promise } })
    await field().fill('look')
    const clipboardData = transferOf([new File(['x'], 'notes.txt')])
    field()
      .element()
      .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
    await userEvent.keyboard('{Enter}')
    await home.api.openFolder('/other')
    await expect.poll(home.state).toBe('ready')
    found.release('/notes.txt')
    await expect.element(field()).toHaveValue('look\n')
    await expect.poll(home.problem).toContain(translate('outcome.not_sent'))
    // A message sent without a folder would otherwise open '/scratch'. The window stays in
    // '/other', and no conversation is made.
    expect([home.world.folder, home.sent('POST /v1/threads')]).toEqual(['/other', []])
  })

  it('stay one word when the folder opens in its middle', async () => {
    const home = showHome({ state: { workspace: null } })
    await field().fill('first wo')
    // `flushSync` makes React render what changes during the call before it returns, so the folder
    // opens between two letters.
    flushSync(() => void home.api.openFolder('/other'))
    await new Promise((next) => setTimeout(next))
    const other = draftAt('new:folder:/other')
    // Writes the rest of the word straight into the new folder's draft. Only if 'first wo' arrived
    // there once, and without a line break, does this give 'first words'.
    other.setState(({ text }) => ({ text: `${text}rds` }))
    await expect.element(field()).toHaveValue('first words')
    await expect.poll(outOfSight).toBe('')
  })

  it('come from a link to a conversation that doesn’t exist, below what stands here', async () => {
    await ready()
    await field().fill('mine')
    const gone = draftAt('gone')
    gone.setState({ text: 'for nobody' })
    writeHash('#/c/gone')
    // Set by hand, as a store outside the page that says the address leads nowhere. It outlasts
    // the test and is therefore put back.
    LinkStore.setState({ isWrong: true })
    onTestFinished(() => LinkStore.setState({ isWrong: false }))
    await expect.element(field()).toHaveValue('mine\nfor nobody')
    // The words have moved and were not copied: their old draft is empty, and the conversation is
    // no longer remembered as missing.
    await expect.poll(() => [gone.getState().text, missingSessions.read()]).toEqual(['', []])
  })
})

describe('the first send', () => {
  it('makes one conversation in the scratch folder when none is chosen', async () => {
    const home = showHome({ state: { workspace: null } })
    await send('hello')
    // A second Enter straight after the first must not make a second conversation or send the
    // message twice.
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => home.sent('POST /v1/threads/new-0/turns')).toHaveLength(1)
    const [turn] = home.sent('POST /v1/threads/new-0/turns')
    expect(turn).toMatchObject({ prompt: 'hello' })
    // The conversation's key is the turn's key with '-thread' behind it, so both requests can be
    // traced to one send.
    expect(home.sent('POST /v1/threads')).toMatchObject([{ operation_key: `${turn?.operation_key}-thread` }])
    expect(home.world.folder).toBe('/scratch')
    await expect
      .poll(() => [draftAt('new:folder:'), draftAt('new-0')].map((one) => one.getState().text))
      .toEqual(['', ''])
  })

  it('takes a refused conversation away, and keeps its message beside what was written since', async () => {
    const turn = held<RequestResult>()
    const home = await ready({ answer: (line) => (line.endsWith('/turns') ? turn.promise : undefined) })
    await send('first')
    await expect.poll(() => home.sent('POST /v1/threads/new-0/turns')).toHaveLength(1)
    // Goes into the home page's draft while the first message is still on its way, as if the
    // person had written on there.
    draftAt('new:folder:/work').setState({ text: 'second' })
    turn.release(refusal(422, 'no_folder', 'The folder is gone.'))

    await expect.poll(home.state).toBe('ready')
    // The returned message comes first and the newer words below it, so neither overwrites the
    // other.
    await expect.element(field()).toHaveValue('first\nsecond')
    await expect.poll(home.problem).toContain('The folder is gone.')
    expect(home.sent('DELETE /v1/threads/new-0')).toHaveLength(1)
    expect(draftAt('new-0').getState().text).toBe('')
  })

  it('leaves the message in a conversation that can not be taken away', async () => {
    const home = await ready({
      // Both the turn and the removal are refused. As the conversation stays, the draft isn't
      // handed back, and the person remains in 'new-0' with the message in its field.
      answer: (line) => (line.endsWith('/turns') ? refusal(422) : line.startsWith('DELETE') ? refusal(409) : undefined),
    })
    await send('first')
    await expect.poll(() => home.sent('DELETE /v1/threads/new-0')).toHaveLength(1)
    await expect.element(field()).toHaveValue('first')
    expect(home.app().activeId).toBe('new-0')
  })

  // Each row gives the keys pressed before leaving, the way of leaving, the keys pressed after it,
  // and what differs from the usual outcome checked at the end.
  it.each<[string, string, (app: AppState) => void, string, object]>([
    ['left half a sentence for another one', 'second', (app) => app.open('a'), '', { open: 'a', home: 'second' }],
    [
      'finished the next message before that',
      'second{Enter}',
      (app) => app.open('a'),
      '',
      { open: 'a', waiting: ['second'] },
    ],
    ['begun to write a new one', '', (app) => app.startNew(), 'second', { open: null, home: 'second' }],
    ['finished a new one', '', (app) => app.startNew(), 'second{Enter}', { open: 'new-1', heard: ['first', 'second'] }],
  ])('calls nobody back who has %s, and takes only what belongs to it', async (_, before, goOn, after, expected) => {
    // Holds back the making of the conversation, so that everything in the row happens before it
    // exists.
    const creation = held<void>()
    // Numbers the conversations in the order in which they are made: the first message gets
    // 'new-0', and a second one of its own gets 'new-1'.
    let made = 0
    const home = await ready({
      prepare: (world) => world.thread('a'),
      answer: (line) =>
        line === 'POST /v1/threads'
          ? creation.promise.then(() => ok({ thread: home.world.thread(`new-${made++}`).listing }))
          : undefined,
    })
    // The first conversation's id is known in advance, so its queue can be watched before it is
    // made. Queues outlast a test, hence the emptying.
    const queue = queueStore(draftScope(null, 'new-0'))
    onTestFinished(() => queue.setState({ items: [] }))
    await send('first')
    await expect.poll(() => home.sent('POST /v1/threads')).toHaveLength(1)
    if (before) await userEvent.keyboard(before)
    goOn(home.app())
    if (after) await userEvent.keyboard(after)
    creation.release()
    // Collects everything in one object, so that a poll passes only when all four hold at the same
    // moment.
    const seen = () => ({
      open: home.app().activeId,
      home: written(draftAt('new:folder:/work').getState()).text,
      heard: home.world.fake.asked('/turns').map(({ body }) => (body as { prompt: string }).prompt),
      waiting: queue.getState().items.map(({ text }) => text),
    })
    // The row overrides the defaults. Half a sentence stays on the home page as 'second'; when it
    // was finished before leaving, it waits in the queue of 'new-0', the conversation it was meant
    // for.
    await expect.poll(seen).toEqual({ home: '', heard: ['first'], waiting: [], ...expected })
    expect(written(draftAt('new-0').getState()).text).toBe('')
  })

  it('takes whoever waits into the conversation, with the half sentence that they have written since and their files', async () => {
    const creation = held<RequestResult>()
    const home = await ready({ answer: (line) => (line === 'POST /v1/threads' ? creation.promise : undefined) })
    // Opens a file beside the home page, under the scope of no conversation. It has to be found
    // under the scope of 'new-0' at the end.
    openFileInEditor(() => {}, 'a.ts', workPaneScopeKey(hostState(), { activeId: null, readThread: null }), 9)
    await send('first')
    // Typed after Enter and before the conversation exists, so it has to move from the home page's
    // draft into the new conversation's.
    await userEvent.keyboard('and mo')
    await expect.poll(() => home.sent('POST /v1/threads')).toHaveLength(1)
    creation.release(ok({ thread: home.world.thread('new-0').listing }))
    await expect.poll(() => home.app().activeId).toBe('new-0')
    await expect.element(field()).toHaveValue('and mo')
    await expect.poll(() => written(draftAt('new:folder:/work').getState()).text).toBe('')
    expect(WorkPaneStore.getState()).toMatchObject({
      ...{ editorTabs: ['a.ts'], editorLine: 9 },
      editorTarget: expect.stringContaining('"new-0"'),
    })
  })

  it('goes into the folder where it was written when its writer is in another one by then', async () => {
    const creation = held<RequestResult>()
    const home = await ready({ answer: (line) => (line === 'POST /v1/threads' ? creation.promise : undefined) })
    await send('first')
    // The request already names '/work', so the change of folder that follows can't alter where
    // the conversation belongs.
    await expect.poll(() => home.sent('POST /v1/threads')).toMatchObject([{ workspace: '/work' }])
    await home.api.openFolder('/other')
    creation.release(ok({ thread: home.world.thread('new-0').listing }))
    await expect.poll(() => home.sent('POST /v1/threads/new-0/turns')).toMatchObject([{ prompt: 'first' }])
    await expect.poll(() => draftAt('new:folder:/work').getState()).toMatchObject({ text: '', sending: false })
    // The writer stays on the home page of '/other', and the message is sent all the same. The new
    // conversation is listed but not opened.
    expect([home.app().activeId, home.app().conversations.map(({ id }) => id)]).toEqual([null, ['new-0']])
  })

  it('calls nobody back who has begun a new one while the scratch folder opens', async () => {
    // Opening the scratch folder would lead back to 'old', which the window remembers for it.
    // Neither that nor the new conversation may take the person away from what they have begun.
    localStorage.setItem('ridavuz.workspace-view.["/scratch",null].active', 'old')
    const config = held<RequestResult>()
    const home = showHome({
      state: { workspace: null },
      prepare: (world) => world.thread('old'),
      answer: (line) => (line === 'GET /v1/config' ? config.promise : undefined),
    })
    await send('first')
    home.app().startNew()
    await userEvent.keyboard('and mo')
    await expect.poll(() => home.world.folder).toBe('/scratch')
    config.release(ok({ model: 'tern' }))
    await expect.poll(() => home.world.fake.asked('/turns')).toHaveLength(1)
    await expect.element(field()).toHaveValue('and mo')
    expect(home.app().activeId).toBeNull()
  })

  // The last value says whether the message leaves. Going to a conversation keeps the folder, but
  // going to another folder takes away the place for which it was written.
  it.each<[string, (home: ReturnType<typeof showHome>) => unknown, boolean]>([
    ['leaves as soon as it can although its writer has gone to a conversation', (home) => home.app().open('a'), true],
    [
      'is said to be unsent when its writer has gone to another folder',
      async (home) => {
        await home.api.openFolder('/other')
        // A pattern, because the branch may follow the folder's name. Waiting for it makes sure
        // that the page has changed folders before the config arrives.
        await expect.element(page.getByRole('button', { name: /^Folder · other/ })).toBeVisible()
      },
      false,
    ],
  ])('from a page that is still loading %s', async (_, go, leaves) => {
    const config = held<RequestResult>()
    const home = showHome({
      prepare: (world) => world.thread('a'),
      answer: (line) => (line === 'GET /v1/config' ? config.promise : undefined),
    })
    await send('early')
    expect(home.state()).toBe('loading')
    await go(home)
    config.release(ok({ model: 'tern' }))
    // A toast that quotes the message tells the person that it wasn't sent.
    const told = () => document.querySelector('[data-toast]')?.textContent?.includes('early') ?? false
    // Exactly one of the two happens: [1, false] when the message leaves, [0, true] when it
    // doesn't.
    await expect.poll(() => [home.world.fake.asked('/turns').length, told()]).toEqual([leaves ? 1 : 0, !leaves])
    expect(home.app().activeId).toBe(leaves ? 'a' : null)
  })

  it('sends nothing in the name of somebody who has left meanwhile', async () => {
    const creation = held<RequestResult>()
    const home = await ready({
      person: 'mara',
      answer: (line) => (line === 'POST /v1/threads' ? creation.promise : undefined),
    })
    await send('private')
    await expect.poll(() => home.sent('POST /v1/threads')).toHaveLength(1)
    // Another person takes over while the conversation is being made. The draft is still looked up
    // under 'mara', to whom it belongs.
    home.tell(hostState({}, 'noor'))
    creation.release(ok({ thread: { id: 'new-0' } }))
    // The end of sending shows that the matter is settled. Without this wait the next check would
    // pass merely by being early.
    await expect.poll(() => draftAt('new:folder:/work', 'mara').getState().sending).toBe(false)
    expect(home.world.fake.asked('/turns')).toEqual([])
  })

  it('forgets a model that the chosen agent no longer has, before anything is made', async () => {
    // The choice lives outside the page and outlasts a test, so it is taken back at the end.
    modelChoice.selectAgentModel({ id: 'helper', name: 'Helper' }, 'old')
    onTestFinished(() => modelChoice.setAgent(null))
    // The agent answers with no controls at all, so 'old' is no longer among its models. The
    // choice is dropped and named in the problem, and no conversation is made for it.
    const home = await ready({ answer: (line) => (line.includes('/options') ? ok({ controls: [] }) : undefined) })
    await send('hello')
    await expect.poll(home.problem).toContain(translate('agent.options.stale', { name: 'old' }))
    expect(modelChoice.agentModel()).toBeNull()
    expect(home.sent('POST /v1/threads')).toEqual([])
  })

  it('writes the task that was tried last, and behind the person’s own words', async () => {
    await ready()
    const prompt = translate('empty.starter.tests_prompt')
    await button('Suggested tasks 3').click()
    await button('Do it here').click()
    await button('Run tests and fix failures').click()
    await button('Do it here').click()
    // The value is the second task's text alone: a task that was tried before is replaced and not
    // added to.
    await expect.element(field()).toHaveValue(prompt)
    await field().fill('mine')
    await button('Do it here').click()
    // Words of the person's own are kept, and the task goes on a line below them.
    await expect.element(field()).toHaveValue(`mine\n${prompt}`)
  })

  it('starts a task without touching what the person has written', async () => {
    const home = await ready()
    await field().fill('mine')
    await button('Suggested tasks 3').click()
    await button('Start').click()
    // Starting a task sends its text at once in a conversation of its own. The draft, which still
    // holds 'mine', takes no part in that.
    await expect.poll(() => home.sent('POST /v1/threads/new-0/turns')[0]?.prompt).toContain('on branch main')
    expect(draftAt('new:folder:/work').getState().text).toBe('mine')
  })
})

describe('the folder menu', () => {
  it('is searched and chosen from by keys', async () => {
    const home = await ready({ recent: ['/work', '/home/a/src/app', '/other', '/scratch'] })
    const search = page.getByRole('textbox', { name: translate('folder.search') })
    const listed = () => [...document.querySelectorAll('[data-folder-choice]')].map((one) => one.textContent)
    await button('Folder · work · Branch · main').click()
    await expect.element(search).toHaveFocus()
    // The space has to reach the search as a letter, and not choose an item. No path contains 'n
    // o'.
    await userEvent.keyboard('n o')
    await expect.element(page.getByRole('menuitem', { name: translate('palette.no_match') })).toBeVisible()
    // Escape clears the search but leaves the menu open, since the letters after it still arrive.
    // 'SRC' finds '/home/a/src/app' because case doesn't count.
    await userEvent.keyboard('{Escape}SRC')
    // Name and parent are read as one text, with the home folder shortened to '~'. The scratch
    // folder is listed whatever the search says, but not a second time among the recent ones.
    expect(listed()).toEqual(['app~/src', translate('workspace.no_folder')])
    await expect.element(page.getByTitle('/scratch')).toHaveTextContent(translate('workspace.no_folder'))
    await userEvent.keyboard('{ArrowDown}{Enter}')
    await expect.poll(() => home.world.folder).toBe('/home/a/src/app')
  })
})

describe('for a newcomer', () => {
  it('tries the model that is ready once by itself, and again only when asked', async () => {
    const providers = [{ id: 'brellum', display_name: 'Brellum', default_model: 'tern', credentialState: 'configured' }]
    let model: string | null = null
    const home = showHome({
      answer(line) {
        if (line === 'GET /v1/config') return ok({ model })
        if (line === 'GET /v1/providers') return ok({ providers })
        if (!line.endsWith('/switch')) return undefined
        // The request being answered is already counted, so 1 means the first try. That one is
        // refused, and the second sets the model.
        if (home.world.fake.asked('/switch').length === 1) return refusal(422, 'no', 'Not today.')
        model = 'tern'
        return ok()
      },
    })
    await expect.element(page.getByText('Not today.').first()).toBeVisible()
    expect(home.state()).toBe('no_model')
    await button('Use tern').click()
    await expect.poll(home.state).toBe('ready')
    // One try made by the page and one by the click. A further one would mean that it had repeated
    // the refused try by itself.
    expect(home.world.fake.asked('/switch')).toHaveLength(2)
  })

  it.each([
    ['takes the model of a new key by itself once the dialog is closed', null],
    ['leaves alone what was chosen in the dialog a moment ago', 'big'],
  ])('%s', async (_, chosen) => {
    const stored = { id: 'brellum', display_name: 'Brellum', default_model: 'tern', credentialState: 'configured' }
    // Filled later with `push`, so the same array gives another answer as soon as the page asks
    // again.
    const providers: object[] = []
    let model: string | null = null
    const home = showHome({
      answer(line) {
        if (line === 'GET /v1/config') return ok({ model })
        if (line === 'GET /v1/providers') return ok({ providers })
        if (!line.endsWith('/switch')) return undefined
        model = 'tern'
        return ok()
      },
    })
    await expect.poll(home.state).toBe('no_model')
    openConnect()
    onTestFinished(closeConnect)
    providers.push(stored)
    announceConfigChanged()
    await expect.element(button('Use tern')).toBeVisible()
    // The button is there, but as long as the dialog is open the page doesn't choose for the
    // person.
    expect(home.world.fake.asked('/switch')).toEqual([])
    // With null the config still names no model, so the page may take 'tern'. With 'big' it names
    // the person's choice, of which the page hasn't heard yet.
    model = chosen
    // Counted before the dialog closes, so that the poll below proves a new reading of the config
    // after it.
    const reads = home.sent('GET /v1/config').length
    // The page hears of a choice only later.
    closeConnect()
    await expect.poll(() => home.sent('GET /v1/config').length).toBeGreaterThan(reads)
    announceConfigChanged()
    await expect.poll(home.state).toBe('ready')
    // A switch after choosing 'big' would have overwritten that choice, so none may be asked for.
    // Without a choice there is exactly one.
    expect(home.world.fake.asked('/switch')).toHaveLength(chosen ? 0 : 1)
  })

  it('shows a person around who has no model, once they ask for that', async () => {
    const guide = { id: GUIDE, display_name: 'Ridavuz', default_model: 'guide', credentialState: 'no_auth' }
    let model: string | null = null
    const home = showHome({
      answer(line) {
        if (line === 'GET /v1/config') return ok({ model })
        if (line === 'GET /v1/providers') return ok({ providers: [guide] })
        if (!line.endsWith('/switch')) return undefined
        model = 'guide'
        return ok()
      },
    })
    await button(translate('empty.look_around')).click()
    await expect.poll(home.state).toBe('ready')
    // The list holds a single request, the one that follows the click. The page didn't take the
    // guide by itself, although it needs no key.
    expect(home.sent(`POST /v1/providers/${GUIDE}/switch`)).toEqual([{ model: 'guide' }])
  })

  it('lets usage reporting be turned off, and the card be closed for good', async () => {
    const state = (on: boolean) => ({ on, applied: 'none' as const, forcedOffByEnv: null })
    // Gives back the state it was asked for, as a host would on which nothing stands in the way of
    // the change.
    const set = vi.fn(async (on: boolean) => state(on))
    const home = await ready({ host: { usageReporting: { get: async () => state(true), set } } })
    await page.getByRole('switch').click()
    await expect.element(page.getByRole('switch')).not.toBeChecked()
    // One call with false: closing the card afterwards must not touch the setting again.
    expect(set.mock.calls).toEqual([[false]])
    await button(translate('action.close')).click()
    expect(home.element.querySelector('[data-usage-card]')).toBeNull()
    // Kept in the browser's storage, so that the card stays away when the page is opened again.
    expect(localStorage.getItem('ridavuz.usage-card')).toBe('closed')
  })
})
