/*
 * Runs the whole window model against a made-up world of threads, shared conversations and host
 * states. A test fills the world, starts one or more windows on it, changes the world or its
 * answers, lets the clock settle and compares what the window state then says. Windows that are
 * opened on the same world also share the browser storage, which is how reloads and second windows
 * are played. The last tests draw React components instead, to see when they are drawn and with
 * what.
 */
import { act, StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { AppStateProvider } from '#renderer/foundation/state/AppStateProvider.tsx'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { missingSessions, returnedSessions } from '#renderer/foundation/state/conversations/remembered.ts'
import { setSessionsPinned } from '#renderer/foundation/state/shared/pinned.ts'
import { createWorld, hostState, message, type World } from '#renderer/foundation/state/testing/world.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { AppState } from './types.ts'
import { createWindow } from './window.ts'

beforeEach(() => {
  // The open conversation and the home are restored from storage, so leftovers of one test would
  // be open in the next.
  localStorage.clear()
  sessionStorage.clear()
})

const toasts = { add: () => '1', close: () => {} }
/**
 * The open conversation is remembered by folder and person together: key('/work') gives
 * ridavuz.workspace-view.["/work",null].active, and with 'ann' in place of null it is another
 * entry.
 */
const key = (folder: string, person: string | null = null) =>
  `ridavuz.workspace-view.${JSON.stringify([folder, person])}.active`

async function open(world: World, first: HostState = hostState()) {
  const model = createWindow({ api: world.host as unknown as HostApi, toasts, first, clock: world.clock, board: null })
  // start() answers the function that stops the window, and the test runs it at its end. A window
  // that went on would still hear the events that later tests dispatch.
  onTestFinished(model.start())
  await world.settle(100)
  const app = () => model.app.getState()
  return {
    ...{ model, app, world },
    // The ids in the order of the list, as one string. An empty list gives '', which split(' ')
    // would still count as one.
    ids: () =>
      app()
        .conversations.map(({ id }) => id)
        .join(' '),
    unread: () =>
      app()
        .conversations.filter(({ unread }) => unread)
        .map(({ id }) => id),
    async say(state: HostState) {
      // The world's folder changes before the window hears of it, so that whatever the window asks
      // for at once is already answered from the new folder.
      world.folder = state.workspace
      model.setHost(state)
      await world.settle(100)
    },
  }
}

/**
 * Later ids are newer: threads('a', 'b') is listed as 'b a'. Each thread gets one message, so 'a'
 * holds a1 with the text 'a'.
 */
const threads = (...ids: string[]) => {
  const world = createWorld()
  for (const id of ids) world.thread(id, {}, [message(`${id}1`, id)])
  return world
}

test('the open conversation is listed and open after the start, however old it is', async () => {
  localStorage.setItem(key('/work'), 'old')
  const world = threads('old', ...Array.from({ length: 60 }, (_, at) => `t${at}`))
  const { app, ids } = await open(world)
  // Of the 61 threads the list takes the 12 newest, t59 to t48. The 13th is 'old', which is there
  // because it is open.
  expect([app().activeId, app().readThread, ids().split(' ').length]).toEqual(['old', 'old', 13])
  expect(world.live()[0]).toBe('old')
})

test('a pinned conversation stays listed, however many newer ones there are, and isn’t gone with its pin', async () => {
  const world = threads('ancient', ...Array.from({ length: 60 }, (_, at) => `t${at}`))
  // 'deleted' is pinned but was not made in this world. Its pin must not put a row into the list.
  setSessionsPinned(['ancient', 't20', 'deleted'], true)
  const { app, ids } = await open(world)
  // Leaves out the 12 newest, so that what remains is listed for another reason. Here that is t20
  // before ancient, the newer one first.
  const beyondNewest = () => ids().split(' ').slice(12)
  expect(beyondNewest()).toEqual(['t20', 'ancient'])

  // From here on, asking for threads by their ids fails. Neither that nor the lost pin says that
  // t20 is gone, so it has to stay where it is.
  world.answer = (line) => (line.includes('thread_ids') ? refusal(503) : undefined)
  await app().refresh()
  setSessionsPinned(['t20', 'deleted'], false)
  await world.settle(100)
  expect(beyondNewest()).toEqual(['t20', 'ancient'])
})

test('what was brought back stays listed, also after a reload, until it is put away again', async () => {
  const world = threads('ancient', 'old', ...Array.from({ length: 60 }, (_, at) => `t${at}`))
  const before = await open(world)
  // This happens while the first window runs, which has to pick it up without a refresh. The
  // second window starts afterwards and finds it as after a reload.
  returnedSessions.add('ancient', 'old')
  await world.settle(100)
  const { app, ids } = await open(world)
  for (const shown of [before.ids(), ids()]) expect(shown.split(' ').slice(12)).toEqual(['old', 'ancient'])

  // Two ways to go: one thread is deleted, the other archived. Both must also be forgotten by
  // returnedSessions, or they would be asked for again after each reload.
  world.remove('old')
  world.thread('ancient', { archived: true })
  await app().refresh()
  await world.settle(100)
  expect([ids().split(' ').length, returnedSessions.read()]).toEqual([12, []])
})

test('who waits for the lists has them, also when another reading overtakes theirs', async () => {
  const world = threads('a')
  const { app } = await open(world)
  world.thread('b')
  // Reads the count the moment that its own refresh is done. The answer 2 means that b, which was
  // made before the call, was counted by then, although a second refresh began meanwhile.
  const listed = app()
    .refresh()
    .then(() => app().threads)
  let late = () => {}
  const slow = new Promise<void>((done) => (late = done))
  world.answer = (line) => (line.includes('summary') ? slow.then(() => ok([{ id: 'b' }, { id: 'a' }])) : undefined)
  void app().refresh()
  await world.settle()
  late()
  await world.settle()
  expect(await listed).toBe(2)
})

test('one that no longer exists stays until the list is there', async () => {
  localStorage.setItem(key('/work'), 'gone')
  const world = threads('a')
  const model = createWindow({ api: world.host as unknown as HostApi, toasts, first: hostState(), clock: world.clock })
  onTestFinished(model.start())
  // Checked before anything could be answered: the remembered id is shown on trust, and only the
  // list that arrives later takes it away.
  expect(model.app.getState().activeId).toBe('gone')
  await world.settle(100)
  expect(model.app.getState().activeId).toBeNull()
})

test('another folder has nothing of the last one, whatever still arrives from there', async () => {
  const world = threads('a', 'b')
  const { app, model, ids, say } = await open(world)
  expect(ids()).toBe('b a')
  let late = () => {}
  world.answer = (line) =>
    line.includes('summary') && !late.name
      ? new Promise(
          (done) =>
            (late = function end() {
              done(ok([{ id: 'a' }]))
            }),
        )
      : undefined
  void app().refresh()
  await world.settle()
  const seen: string[] = []
  // Collects the list of each state from here on, so that a moment with conversations of the old
  // folder would be caught even if the next state corrected it.
  model.app.subscribe(({ conversations }) => seen.push(conversations.map(({ id }) => id).join('')))
  for (const id of ['a', 'b']) world.remove(id)
  world.thread('c')
  world.folder = '/other'
  // Calls setHost itself instead of say, which would wait. The next line can so demand that list,
  // open conversation and count are empty at once; the count is null, not 0, as nobody knows it
  // yet.
  model.setHost(hostState({ workspace: '/other' }))
  expect([ids(), app().activeId, app().threads]).toEqual(['', null, null])
  late()
  await world.settle(100)
  await say(hostState({ workspace: '/other' }))
  expect([ids(), seen.filter((one) => /[ab]/.test(one))]).toEqual(['c', []])
})

test('the conversation whose folder the window goes to stays open, and alive', async () => {
  const world = threads('a', 'b')
  const { app, model, say } = await open(world)
  app().open('a')
  await world.settle(100)
  // Kept to compare by identity later: the same conv object must survive the change of folder, not
  // one that was built anew with the same id.
  const { conv } = model.roster.get('a')!
  const line = world.line('a')
  app().followFolder('a', '/other')
  // The new folder's Engine starts first and is ready later. The conversation has to outlast both
  // states, also the one in which no Engine can confirm it.
  for (const engine of ['starting', 'ready']) await say(hostState({ workspace: '/other' }, null, engine))
  expect([app().activeId, model.roster.get('a')?.conv === conv, localStorage.getItem(key('/other'))]).toEqual([
    'a',
    true,
    'a',
  ])
  expect(world.line('a'), 'the old one leads to another Engine').not.toBe(line)
  // The person goes somewhere else with it open: that is their choice.
  app().followFolder('a', '/other')
  await say(hostState({ workspace: '/third' }))
  expect(app().activeId).toBeNull()
})

test('the window stays where it is for a conversation in a worktree of its repository', async () => {
  const world = threads('a')
  const openFolder = vi.spyOn(world.host, 'openFolder')
  const { app } = await open(world)
  app().open('a')
  app().followFolder('a', '/work/.ridavuz/worktrees/fix')
  expect(openFolder).not.toHaveBeenCalled()
  app().followFolder('a', '/other/.ridavuz/worktrees/fix')
  // The window goes to the repository, not to the worktree: the part from /.ridavuz/worktrees on
  // is cut off. By the same rule the first path stands for /work, where the window already is.
  expect(openFolder.mock.calls).toEqual([['/other']])
})

test.each([null, 'b'])('a folder that was left for a conversation’s own has %s open again', async (before) => {
  const world = threads('a', 'b', 'c')
  const { app, say } = await open(world)
  if (before) app().open(before)
  // Says that b works where the window already is. This makes b a conversation of /work, in
  // contrast to c below, which is opened but names no folder.
  if (before) app().followFolder(before, '/work')
  // The first is too slow to say where it works.
  for (const id of ['c', 'a']) app().open(id)
  app().followFolder('a', '/other')
  await say(hostState({ workspace: '/other' }))
  expect(app().activeId).toBe('a')
  app().startNew()
  await say(hostState())
  // Back in /work, what was open before is open again: b, or nothing. It must not be a, which
  // belongs to /other, nor c, which was only passed through.
  expect(app().activeId).toBe(before)
})

test('a conversation from the archive is open at once, and one that doesn’t exist only until that is known', async () => {
  const world = threads('a')
  const { app, model } = await open(world)
  world.thread('archived', { archived: true })
  await app().refresh()
  const shown: (string | null)[] = []
  onTestFinished(model.app.subscribe(({ activeId }) => shown.push(activeId)))
  app().open('archived')
  await world.settle(100)
  // A set, because the same id may be told several times. A null in it would mean that the window
  // closed the conversation for a moment while it looked for it.
  expect(new Set(shown)).toEqual(new Set(['archived']))

  // With all requests refused nobody can tell whether 'gone' exists, so it stays open. Once
  // answers come again, the window finds out by itself, without a refresh, and closes it.
  world.answer = () => refusal(503)
  app().open('gone')
  await world.settle(100)
  expect(app().activeId).toBe('gone')
  world.answer = () => undefined
  await world.settle(2000)
  expect(app().activeId).toBeNull()
  // It has come back from somewhere.
  world.thread('gone', { archived: true })
  // That it didn't exist a moment ago must not be remembered as final, or the person couldn't open
  // it after it came back.
  app().open('gone')
  await world.settle(100)
  expect(app().activeId).toBe('gone')
})

test('a reload shows what the window showed, also from the archive', async () => {
  const world = threads('a', 'b')
  world.thread('old', { archived: true })
  const first = await open(world)
  first.app().open('old')
  await world.settle(100)
  const second = await open(world)
  expect(second.app().activeId).toBe('old')

  // This one is put away in another window, and brought back.
  second.app().open('a')
  await world.settle(100)
  const shown: (string | null)[] = []
  // Each round notes two ids, that of the running window and that of one started afresh. While a
  // is archived both are null; once it is back both are 'a', so the window still remembers what it
  // had to close.
  for (const archived of [true, false]) {
    world.thread('a', { archived })
    await second.app().refresh()
    shown.push(second.app().activeId, (await open(world)).app().activeId)
  }
  expect(shown).toEqual([null, null, 'a', 'a'])
})

test('a conversation that is put away elsewhere stays open while words stand in it that aren’t sent', async () => {
  const world = threads('a', 'b')
  const { app } = await open(world)
  app().open('a')
  const draft = composerStore(draftScope(null, 'a'))
  // The draft lives outside the window that the test makes. Left as it is, the text could keep an
  // 'a' open in a later test.
  onTestFinished(() => draft.setState({ text: '' }))
  draft.setState({ text: 'But' })
  world.thread('a', { archived: true })
  await app().refresh()
  expect([app().activeId, app().conversations.some(({ id }) => id === 'a')]).toEqual(['a', true])
})

test('what another window puts away leaves the list', async () => {
  const world = threads('a', 'b')
  const { app } = await open(world)
  world.thread('b', { archived: true })
  // Browsers tell the storage event to the other windows, not to the one that wrote. Dispatching
  // it by hand plays the part of a window that has just put b away.
  dispatchEvent(new StorageEvent('storage', { key: 'ridavuz.sessions.changed' }))
  await world.settle(1000)
  expect(app().conversations.map(({ id }) => id)).toEqual(['a'])
})

test('a conversation that has moved to the cloud, from another window perhaps, is open from there', async () => {
  const world = threads('a')
  const { app } = await open(world, hostState({}, 'ann'))
  world.remove('a')
  world.groups = [{ id: 'a', role: 'owner' }]
  // The thread is already gone from the Engine and listed on the platform when its stream ends for
  // good. That end is the sign to look for it elsewhere; the row keeps its id and becomes a group.
  world.line('a')!.event({ event: 'stream.end', reason: null, last_seq: 1, retryable: false }, 'stream.end')
  await world.settle(1000)
  expect(app().conversations.map(({ id, group }) => [id, group])).toEqual([['a', true]])
})

test('what another program begins joins the list', async () => {
  const world = threads('a')
  const state = hostState()
  // The rest of the host state stays the same. With no refresh in this test, the changed
  // newestThread is what tells the window about b.
  const knowing = (newestThread: string) => ({ ...state, engine: { ...state.engine, newestThread } })
  const { app, say } = await open(world, knowing('a'))
  world.thread('b')
  await say(knowing('b'))
  await world.settle(1000)
  expect(app().conversations.map(({ id }) => id)).toEqual(['b', 'a'])
})

test('a conversation that was shown and doesn’t exist is told to whoever keeps its words', async () => {
  localStorage.setItem(key('/work', 'ann'), 'gone')
  const world = threads('a')
  // Only the platform is away. The Engine's word that it has no such thread isn't enough, since
  // the conversation may be a shared one; it counts as missing when both have answered.
  world.answer = (_, { target }) => (target === 'platform' ? refusal(503) : undefined)
  const { app } = await open(world, hostState({}, 'ann'))
  expect([app().activeId, missingSessions.read()], 'it may be a shared one').toEqual(['gone', []])
  world.answer = () => undefined
  await app().refresh()
  expect([app().activeId, missingSessions.read()]).toEqual([null, ['gone']])
})

test.each(['ready', 'unavailable'])('leaves a worktree that was put away elsewhere, its Engine %s', async (engine) => {
  const tree = '/work/.ridavuz/worktrees/fix'
  const first = hostState({ workspace: tree })
  const world = threads('a')
  world.folder = tree
  const openFolder = vi.spyOn(world.host, 'openFolder')
  const preview = async (path: string) => ({ kind: 'missing', path })
  Object.assign(world.host, { state: async () => first, worktrees: { preview } })
  const { say } = await open(world, first)
  // The preview already calls the folder missing, yet as long as the Engine works there the window
  // stays. It takes one of the two signs below to make it leave.
  expect(openFolder).not.toHaveBeenCalled()
  world.answer = (line) => (line.startsWith('GET /v1/workspace/status') ? refusal(410, 'folder_gone') : undefined)
  // A ready Engine tells by its answer 410, which is asked for when the window gets the focus. An
  // unavailable one can't answer, so there the host state itself has to say that the folder is the
  // trouble.
  if (engine === 'ready') dispatchEvent(new Event('focus'))
  else await say({ ...first, engine: { ...first.engine, state: 'unavailable', folder: true } })
  await world.settle(100)
  expect(openFolder.mock.calls).toEqual([['/work']])
})

test('a service that is away takes nothing off the screen', async () => {
  const world = threads('a')
  world.groups = [{ id: 'g', role: 'owner' }]
  const { app, ids, say } = await open(world, hostState({}, 'ann'))
  app().open('a')
  await world.settle(100)
  const before = [ids(), app().activeId, app().config, app().workspace]
  world.answer = () => refusal(503)
  for (const engine of ['reconnecting', 'unavailable', 'ready']) await say(hostState({}, 'ann', engine))
  // An expired sign-in is not a sign-out: the account is still ann's, and what she had on the
  // screen stays as it was.
  const lapsed = hostState({}, 'ann')
  await say({ ...lapsed, account: { ...lapsed.account, signedIn: false, expired: true } })
  expect([ids(), app().activeId, app().config, app().workspace]).toEqual(before)
})

test('an unread conversation is read when it is opened, and again unread if that is refused', async () => {
  const world = threads('a', 'b')
  for (const id of ['a', 'b']) world.thread(id, { unread: true }, [message(`${id}1`, id)])
  const { app, unread } = await open(world)
  expect(unread()).toEqual(['b', 'a'])
  app().open('a')
  await world.settle(100)
  expect(unread()).toEqual(['b'])
  // The filter leaves requests below the thread, such as the one that marks it as read, out of the
  // count.
  expect(
    world.fake.asked('GET /v1/threads/a').filter(({ path }) => path.endsWith('/a')),
    'read whole once',
  ).toHaveLength(1)
  let refuse = () => {}
  // Holds the refusal back, so that both moments can be seen: b counts as read while the request
  // is under way, and is unread again once the 500 arrives.
  world.answer = (line) =>
    line.includes('/read') ? new Promise((done) => (refuse = () => done(refusal(500)))) : undefined
  app().open('b')
  await world.settle(100)
  expect(unread()).toEqual([])
  refuse()
  await world.settle(100)
  expect(unread()).toEqual(['b'])
})

test('what ends before the person’s eyes is read, even if they leave at once', async () => {
  // Being read depends on the person looking at the window, and a test document doesn't reliably
  // have the focus.
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  onTestFinished(() => focus.mockRestore())
  const world = threads('a')
  const { app, unread } = await open(world)
  app().open('a')
  await world.settle(100)
  const turn = { id: 'turn', thread_id: 'a', status: 'completed' }
  Object.assign(world.thread('a', { unread: true }, [message('a2', 'done')]), { seq: 1 })
  world.tell('a', 'turn.completed', { turn })
  await world.settle(17)
  // Leaves shortly after the turn has ended. The conversation must still be marked as read,
  // although it is no longer open when the world settles.
  app().startNew()
  await world.settle(100)
  expect(unread()).toEqual([])
})

test('what nobody sees in the transcript doesn’t keep a conversation unread', async () => {
  const world = threads()
  // The newest item is a canceled message, which the transcript doesn't show. If reading waited
  // until the last item was seen, this conversation would stay unread for good.
  const late = message('late', 'too late', { status: 'canceled' })
  world.thread('a', { unread: true }, [message('a1', 'a'), late])
  const { app, unread } = await open(world)
  app().open('a')
  await world.settle(100)
  expect(unread()).toEqual([])
})

test('conversations begin where and how they were asked for', async () => {
  const world = threads('a')
  const { app, ids } = await open(world, hostState({ scratchFolder: '/scratch' }))
  const id = await app().create('vl-key-1')
  await world.settle(100)
  expect([app().activeId, ids()]).toEqual([id, `${id} a`])
  // With open set to false the new conversation only joins the list; the one from before stays
  // open.
  const other = await app().createIn('/elsewhere', { open: false, executor: null })
  await world.settle(100)
  expect([app().activeId, ids()]).toEqual([id, `${other} ${id} a`])
  const home = await app().ensureHome()
  await world.settle(100)
  expect([app().homeId, app().activeId, await app().ensureHome()]).toEqual([home, id, home])
  // Three requests for five wishes would be too few, but here there are four: the second
  // ensureHome finds the home and sends nothing. The exact path keeps requests below a thread out.
  const made = world.fake.asked('POST /v1/threads').filter(({ path }) => path === '/v1/threads')
  expect(made.map(({ body }) => (body as { workspace?: string }).workspace)).toEqual([
    '/work',
    '/elsewhere',
    '/scratch',
  ])
  expect(made[0]).toMatchObject({ operationKey: 'vl-key-1' })
})

// What the person does while the new conversation is still being made, and what must be open after
// it has arrived. Only whoever waited is taken to 'new'.
test.each<[string, (app: AppState, say: (state: HostState) => unknown) => unknown, string | null]>([
  ['waits', () => {}, 'new'],
  ['has opened another one', (app) => app.open('a'), 'a'],
  ['has begun a new one', (app) => app.startNew(), null],
  ['has gone to another folder', (_, say) => say(hostState({ workspace: '/other' })), null],
])('one that comes late calls nobody away: whoever %s', async (_, goOn, expected) => {
  for (const begin of ['create', 'openHome'] as const) {
    // Both rounds run within one test, so beforeEach doesn't come between them. What the first
    // round stored would otherwise be there in the second.
    localStorage.clear()
    sessionStorage.clear()
    const world = threads('a')
    const { app, say } = await open(world)
    let create = () => {}
    const creation = new Promise<void>((done) => (create = done))
    world.answer = (line) =>
      line === 'POST /v1/threads' ? creation.then(() => ok({ thread: world.thread('new').listing })) : undefined
    void app()[begin]()
    // The person may go on only after the request is out. Earlier, the test would show what
    // happens before a creation, not during one.
    await expect.poll(() => world.fake.asked('POST /v1/threads').length).toBe(1)
    await goOn(app(), say)
    create()
    await world.settle(100)
    expect([begin, app().activeId]).toEqual([begin, expected])
  }
})

test('the Vuzez is at home also where no folder is open yet', async () => {
  const world = threads()
  const nowhere = hostState({ workspace: null, scratchFolder: '/scratch' }, null, 'stopped')
  world.folder = null
  const { app, say } = await open(world, nowhere)
  const asked = vi.spyOn(world.host, 'openFolder')
  app().openHome()
  await expect.poll(() => asked.mock.calls).toEqual([['/scratch']])
  for (const engine of ['starting', 'ready']) {
    // Looked at before each new state: first without a folder, then with an Engine that is still
    // starting. A thread may be asked for only after 'ready'.
    expect(world.fake.asked('POST /v1/threads')).toEqual([])
    await say(hostState({ workspace: '/scratch', scratchFolder: '/scratch' }, null, engine))
  }
  await expect.poll(() => app().activeId).not.toBeNull()
  expect(app().homeId).toBe(app().activeId)
})

test('one that can’t begin says why', async () => {
  const world = threads()
  const { app } = await open(world)
  const said: string[] = []
  const answers = [
    refusal(423, 'update_waiting'),
    refusal(422, 'needs_sign_in', 'Sign in to Codex first'),
    refusal(503),
  ]
  for (const answer of answers) {
    world.answer = (line) => (line === 'POST /v1/threads' ? answer : undefined)
    expect(await app().create(undefined, (message) => said.push(message))).toBeNull()
  }
  expect(said[1]).toBe('Sign in to Codex first')
  // Three refusals, three different sentences. The second has words of its own, which are passed
  // on as they are; the other two must not end in the same general message.
  expect(new Set(said).size).toBe(3)
})

test('two windows make one home', async () => {
  const world = threads()
  const [one, two] = [await open(world), await open(world)]
  // Neither window waits for the other, so both find no home at first. They still have to agree on
  // one id, which a look into storage before creating wouldn't ensure.
  const homes = await Promise.all([one.app().ensureHome(), two.app().ensureHome()])
  expect(homes[0]).toBe(homes[1])
})

test('a home that is begun afresh in one window is the home of all', async () => {
  localStorage.setItem('ridavuz.vuzez-home-2', 'old')
  const world = threads('old', 'fresh')
  const [one, two] = [await open(world), await open(world)]
  one.app().setHome('fresh')
  await world.settle(100)
  // The second window must have dropped 'old' by itself, and its ensureHome answers the new home
  // instead of making another.
  expect([two.app().homeId, await two.app().ensureHome()]).toEqual(['fresh', 'fresh'])
})

test('asking twice for a home makes one', async () => {
  const { app } = await open(threads())
  // The second call comes before the first is answered, so it has to join the creation under way.
  expect(await Promise.all([app().ensureHome(), app().ensureHome()])).toEqual(['new-0', 'new-0'])
})

test('a shared conversation that the person was removed from stays until they leave it', async () => {
  const world = threads('a')
  world.groups = [{ id: 'g' }, { id: 'h' }]
  const { app, ids } = await open(world, hostState({}, 'ann'))
  app().open('g')
  world.groups = []
  await app().refresh()
  // Even a second list without g doesn't remove it while it is open. The group h, which nobody has
  // open, is gone.
  await app().refresh()
  await world.settle(100)
  expect([app().activeId, ids()]).toEqual(['g', 'a g'])
  app().open('a')
  // No settling in between: g leaves the list in the same step in which the person opens another
  // conversation.
  expect(ids()).toBe('a')
})

test('whoever signs in sees nothing of the person before them, in no window, whatever still arrives', async () => {
  const world = threads('own')
  const adas = [{ id: 'adas', title: 'A secret', role: 'owner' }]
  world.groups = adas
  const windows = [await open(world, hostState({}, 'ada')), await open(world, hostState({}, 'ada'))]
  const listed = () => windows.map(({ ids }) => ids())
  expect(listed()).toEqual(['own adas', 'own adas'])

  const late: ((answer: RequestResult) => void)[] = []
  world.answer = (_, { target, path }) =>
    target === 'platform' && path === '/v1/threads/summary' ? new Promise((done) => late.push(done)) : undefined
  for (const { app } of windows) void app().refresh(true)
  await world.settle()
  world.answer = () => undefined
  world.groups = []
  for (const { say } of windows) await say(hostState({}, 'ben'))
  // The 2 shows that both windows still had a request of ada's under way when ben signed in.
  // Without that, the late answers below would prove nothing.
  expect([late.length, listed()]).toEqual([2, ['own', 'own']])
  for (const arrive of late) arrive(ok(adas))
  await world.settle(100)
  expect(listed()).toEqual(['own', 'own'])
})

test('while the platform can’t be reached the window says so, and lists what it has once it can', async () => {
  const world = threads('a')
  world.groups = [{ id: 'g' }]
  world.answer = (_, { target }) => (target === 'platform' ? refusal(503, 'not_connected') : undefined)
  const { app, ids } = await open(world, hostState({}, 'ann'))
  expect([app().cloudAway, ids()]).toEqual([true, 'a'])
  const asked = () => world.fake.sent.filter(({ target }) => target === 'platform').length
  const before = asked()
  await world.settle(600_000)
  // The window goes on trying by itself, but at most 14 times in these 600,000 ticks. That it
  // hasn't given up shows below, where the group appears without a refresh.
  expect(asked() - before).toBeLessThan(15)
  world.answer = () => undefined
  await world.settle(60_000)
  expect([app().cloudAway, ids()]).toEqual([false, 'a g'])
})

test('a shared conversation that was refused is tried again after the next sign-in', async () => {
  const world = threads()
  world.groups = [{ id: 'g' }]
  // The list of groups still names g; only the conversation itself is refused. So the row is
  // there, but blocked.
  world.answer = (line) => (line.endsWith('/threads/g') ? refusal(401) : undefined)
  const { app, say } = await open(world, hostState({}, 'ann'))
  expect(app().conversations[0]?.row.state).toBe('blocked')
  world.answer = () => undefined
  const state = hostState({}, 'ann')
  // Signed out first, then in again as the same person. The 401 belonged to the old sign-in and
  // must not keep g blocked under the new one.
  await say({ ...state, account: { ...state.account, signedIn: false } })
  await say(hostState({ stateRevision: 2 }, 'ann'))
  await world.settle(5000)
  expect(app().conversations[0]?.row.state).toBe('resting')
})

// On the screen -----------------------------------------------------------------------------------------------------------

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

/**
 * Each drawing leaves an entry here. StrictMode makes React draw twice in development, so the test
 * compares lengths or sets limits instead of counting exactly.
 */
const drawn = { lists: [] as string[], replies: [] as string[] }

function List() {
  const folder = useHost(({ state }) => state.workspace)
  // Folder and list are noted in the same drawing, as in '/work ba', so a picture that mixes two
  // folders would show.
  drawn.lists.push(`${folder} ${useApp(({ conversations }) => conversations.map(({ id }) => id).join(''))}`)
  return null
}

function Reply() {
  const last = useConversationPart(({ view }) => view.transcript.at(-1))
  drawn.replies.push(last?.kind === 'reply' ? last.text : '')
  return null
}

test('what is written while nobody is signed in is there for whoever signs in, one after the other', async () => {
  const { say } = await open(threads())
  const words = (person: string | null) => composerStore(draftScope(person, 'shared')).getState().text
  composerStore(draftScope(null, 'shared')).setState({ text: 'unsent' })
  // The words move along with each change: from nobody to ada, on to ben, and back to nobody. The
  // last line makes sure that they were moved and not copied.
  for (const person of ['ada', 'ben', null]) {
    await say(hostState({}, person))
    await expect.poll(() => words(person)).toBe('unsent')
  }
  expect([words('ada'), words('ben')]).toEqual(['', ''])
})

test('components are drawn with what concerns them, and never with two folders at once', async () => {
  localStorage.setItem(key('/work'), 'a')
  const world = threads('a', 'b')
  let push: (state: HostState) => void = () => {}
  const api = {
    ...world.host,
    state: async () => hostState(),
    // Keeps the listener, so that the test can send a new host state later, as the host would.
    onState: (heard: typeof push) => {
      push = heard
      return () => {}
    },
  } as unknown as HostApi
  const root = createRoot(document.createElement('div'))
  onTestFinished(() => act(async () => root.unmount()))
  await act(async () =>
    root.render(
      <StrictMode>
        <AppStateProvider api={api} toasts={toasts}>
          <List />
          <Reply />
        </AppStateProvider>
      </StrictMode>,
    ),
  )
  // Lets the world's clock run and then waits 20 real milliseconds, for whatever is timed by the
  // browser and not by that clock. Within act, React has applied the updates before the test
  // looks.
  const moment = async () =>
    act(async () => {
      await world.settle()
      await new Promise((done) => setTimeout(done, 20))
    })
  const until = (look: () => unknown) => expect.poll(() => moment().then(look))
  await until(() => drawn.lists.at(-1)).toBe('/work ba')

  const reply = message('r', '', { kind: 'agent_message', status: 'in_progress' })
  // The 100 pieces that follow concern the reply alone. The list must not be drawn again for them.
  const before = drawn.lists.length
  await act(async () => {
    world.tell('a', 'item.started', { item: reply }, { item_id: 'r' })
    for (let piece = 0; piece < 100; piece++) {
      world.tell('a', 'item.delta', { delta: '.', kind: 'agent_message' }, { item_id: 'r' })
    }
  })
  await until(() => drawn.replies.at(-1)).toBe('.'.repeat(100))
  expect(drawn.lists).toHaveLength(before)
  expect(
    drawn.replies.filter((text) => text.startsWith('.')).length,
    'once for a picture, not for a piece',
  ).toBeLessThan(5)

  for (const id of ['a', 'b']) world.remove(id)
  world.thread('c')
  world.folder = '/other'
  await act(async () => push(hostState({ workspace: '/other', stateRevision: 1 })))
  await until(() => drawn.lists.at(-1)).toBe('/other c')
  // Finds '/other ba' and '/work c', the two possible mixtures, but neither '/work ba' nor '/other
  // c'. An empty list beside either folder is fine.
  expect(drawn.lists.filter((one) => /other .*[ab]|work .*c/.test(one))).toEqual([])
})
