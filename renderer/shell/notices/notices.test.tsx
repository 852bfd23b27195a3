/*
 * Checks notices at three levels. `compareRows` is fed one look at a row after another, without a
 * window. Then `ShellServices` is mounted in a made-up world, where a fake bridge writes down what
 * was told, settled and counted, and a witness component brings the app's state out to the test.
 * Last, places are opened directly and compared by the address and the conversation they lead to.
 * What the tests share is module state, and the bridge and its records are made new before each
 * test.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { NotifyApi, PageGlobals } from '#core/bridge/hostApi.ts'
import type { DesktopNotice } from '#core/records/application.ts'
import { useUnseenFinished } from '#renderer/foundation/notices/desktop.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { page } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { bumpRoutinesVersion } from '#renderer/foundation/schedule/version.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import type { VuzezStateName } from '#renderer/foundation/thread/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { openNoticePlace } from './openNoticePlace.ts'
import { compareRows, type KnownRows } from './rowChanges.ts'
import { ShellServices } from './ShellServices.tsx'

// What is news -----------------------------------------------------------------------------------------------------------

type Look = [state: VuzezStateName, more?: Partial<RosterRow>]

/**
 * `more` is spread last, so a look can replace any default, such as the missing `needId`.
 */
const row = ([state, more]: Look) =>
  ({ id: 'a', title: 'A', row: { state, mark: null, word: '' }, needId: null, ended: null, ...more }) as RosterRow
/**
 * The end is at time 1, which is what makes it old in the test with `began` at 100.
 */
const ended = (token: string, failed = false) => ({ ended: { token, failed, at: 1 } })

// Each case gives the looks in order, then the keys expected as news and as settled over all of
// them. A null look is a list without the row. An ending gives 'ready:' or, if it failed,
// 'blocked:' with its token; a need gives 'needs_you:' with its id, or with nothing after the
// colon if it has none.
test.each<[string, (Look | null)[], news: string[], settled: string[]]>([
  [
    'a need, and after it another',
    [['running'], ['needs_you', { needId: '1' }], ['needs_you', { needId: '2' }], ['running']],
    ['needs_you:1', 'needs_you:2'],
    ['needs_you:1', 'needs_you:2'],
  ],
  [
    'the same need, said again',
    [['running'], ['needs_you', { needId: '1' }], ['needs_you', { needId: '1' }]],
    ['needs_you:1'],
    [],
  ],
  ['a need that was there before', [['needs_you', { needId: '1' }], ['running']], [], ['needs_you:1']],
  ['an ending', [['running'], ['resting', ended('t')]], ['ready:t'], []],
  ['a failure', [['running'], ['resting', ended('t', true)]], ['blocked:t'], []],
  ['the next turn', [['resting', ended('s')], ['running'], ['resting', ended('t')]], ['ready:t'], ['ready:s']],
  [
    'an ending that came while its line was broken',
    [['running'], ['reconnecting'], ['resting', ended('t')]],
    ['ready:t'],
    [],
  ],
  [
    'an answer elsewhere, and its end soon after',
    [['needs_you'], ['resting', ended('t')]],
    ['ready:t'],
    ['needs_you:'],
  ],
  [
    'a need whose conversation is put away',
    [['running'], ['needs_you', { needId: '1' }], null],
    ['needs_you:1'],
    ['needs_you:1'],
  ],
  ['an old ending, read only now', [['resting'], ['resting', ended('t')]], [], []],
])('%s', (_, looks, news, settled) => {
  const heard = { news: [] as string[], settled: [] as string[] }
  let known: KnownRows = new Map()
  const short = (key: string) => key.replace('conversation:a:', '')
  for (const look of looks) {
    const changes = compareRows(look ? [row(look)] : [], known, () => false)
    // Each comparison starts from what the last one knew. With the first, empty map, a need that
    // is already there is no news.
    known = changes.known
    heard.news.push(...changes.news.map(({ key }) => short(key)))
    heard.settled.push(...changes.settled.map(short))
  }
  expect(heard).toEqual({ news, settled })
})

test('of a conversation that a run has begun unseen its end is news, and no old one', () => {
  // Neither row is known beforehand, so the time decides: an end at 101 comes after 100 and is
  // news, the one at 1 isn't.
  const began = 100
  const rows = [row(['resting', { ended: { token: 't', failed: false, at: 101 } }]), row(['resting', ended('old')])]
  const news = rows.map((one) => compareRows([one], new Map(), () => true, began).news.map(({ key }) => key))
  expect(news).toEqual([['conversation:a:ready:t'], []])
})

// In a window --------------------------------------------------------------------------------------------------------------

let told: DesktopNotice[] = []
/**
 * A key lands here when the bridge hears that its notice is over.
 */
let settled: string[] = []
let badge = 0

beforeEach(() => {
  const globals = globalThis as Partial<PageGlobals>
  ;[told, settled, badge] = [[], [], 0]
  globals.ridavuzNotify = {
    notify: async (notice: DesktopNotice) => told.push(notice) > 0,
    over: async (key: string) => void settled.push(key),
    setBadge: async (count: number) => void (badge = count),
    setActiveThread: async () => {},
    onOpen: () => () => {},
  } satisfies NotifyApi
  // The bridge is a global, so it would otherwise outlive the test.
  onTestFinished(() => {
    delete globals.ridavuzNotify
  })
})

let unseen: ReadonlySet<string> = new Set()
let app: AppState

function Witness() {
  unseen = useUnseenFinished()
  app = useApp((app) => app)
  return null
}

const listed = () => app.conversations.map(({ id }) => id)

/** In a conversation that nobody looks at. */
async function failATurn() {
  // The document claims to have focus, so the notice below comes although the window is in front:
  // what counts is that the conversation isn't open.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  const world = createWorld()
  world.thread('a', { title: 'Tides' })
  showInWindow(
    <>
      <ShellServices />
      <Witness />
    </>,
    { world },
  )
  const turn = { id: 'turn', thread_id: 'a' }
  await expect.poll(() => world.settle().then(() => world.line('a'))).toBeDefined()
  world.tell('a', 'turn.started', { turn: { ...turn, status: 'in_progress' } })
  // The running state has to be seen before the turn ends. An end on a row that was only ever seen
  // resting is no news, as the cases above show.
  await expect.poll(() => app.conversations[0]?.row.state).toBe('running')
  world.tell('a', 'turn.completed', { turn: { ...turn, status: 'failed', error: 'No' } })
  await expect.poll(() => told).toMatchObject([{ kind: 'blocked', title: 'Tides', body: 'Failed', threadId: 'a' }])
  // The badge and the unseen ids in one list: [1, 'a'] is one notice and one conversation, and a
  // bare [0] later means that nothing is unseen.
  expect([badge, ...unseen]).toEqual([1, 'a'])
  return world
}

test('a turn that fails behind one’s back is told, counted, and settled by looking at it', async () => {
  await failATurn()
  app.open('a')
  await expect.poll(() => settled).toContain(told[0]!.key)
  expect([badge, ...unseen]).toEqual([0])
})

test('a notice outlasts the row of its conversation, but not the conversation', async () => {
  const world = await failATurn()
  // Twelve newer conversations push 'a' off the list. It still exists, so its notice stays and the
  // badge remains 1 until the removal below.
  for (let newer = 0; newer < 12; newer++) world.thread(`newer-${newer}`)
  await Promise.all([app.refresh(), world.settle()])
  await expect.poll(listed).not.toContain('a')
  expect([settled, badge]).toEqual([[], 1])
  world.remove('a')
  await Promise.all([app.refresh(), world.settle()])
  await expect.poll(() => [settled, badge]).toEqual([[told[0]!.key], 0])
})

test('a check-in that was set long ago is heard of once it goes out', async () => {
  const world = createWorld()
  let checkIn: object = { trigger_id: 'c', status: 'pending', fire_at: new Date().toISOString() }
  // The answer reads `checkIn` anew at each request, so replacing the variable later changes what
  // the next request gets.
  world.answer = (line) => (line.startsWith('GET /v1/triggers') ? ok([checkIn]) : undefined)
  let count = 0
  const host = { setActiveAutomations: async (known: number) => void (count = known) }
  showInWindow(
    <>
      <ShellServices />
      <Witness />
    </>,
    { world, host },
  )
  // Shows that the check-in was read while still pending, before it is changed to fired.
  await expect.poll(() => count).toBe(1)
  world.thread('late')
  checkIn = { ...checkIn, status: 'fired', task_status: 'running', thread_id: 'late' }
  // Has the triggers read again; the new conversation must then turn up in the list.
  bumpRoutinesVersion()
  await expect.poll(() => world.settle().then(listed)).toContain('late')
})

test('runs that were missed are told once, in one toast that goes with the last of them', async () => {
  fill(RoutinesSlot, () => null)
  const world = createWorld()
  let missed = ['Brief', 'Check'].map((name) => ({ automation_id: name, name, owed: { due_at: '2026-01-01' } }))
  world.answer = (line) => (line.startsWith('GET /v1/automations/missed') ? ok(missed) : undefined)
  const counts: number[] = []
  showInWindow(<ShellServices />, { world, host: { setActiveAutomations: async (count) => void counts.push(count) } })
  await expect.element(page.getByText('2 automations didn’t run')).toBeVisible()
  // The desktop gets a notice for each run, while the window shows both in a single toast.
  expect(told.map(({ title, place }) => `${title} ${place}`)).toEqual([
    'Brief place:automations',
    'Check place:automations',
  ])
  // One run fewer at each step: the toast first names the one that is left, then goes.
  missed = missed.slice(1)
  bumpRoutinesVersion()
  await expect.element(page.getByText('Check didn’t run')).toBeVisible()
  missed = []
  bumpRoutinesVersion()
  await expect.element(page.getByRole('button', { name: 'Review' })).not.toBeInTheDocument()
  // Reading again told nothing twice, both notices were settled, and the count of active
  // automations was reported just once, as 0.
  expect([told.length, settled.length, counts]).toEqual([2, 2, [0]])
})

// Only the first colon divides, so 'x:y' stays whole as an id. An unknown page, an empty rest or a
// missing colon leads nowhere.
test.each([
  ['settings:application?row=this_computer', '#/settings/application?row=this_computer', []],
  ['settings:nowhere', '', []],
  ['customize:agents', '', []],
  ['conversation:x:y', '', ['x:y']],
  ['conversation:', '', []],
  ['conversation', '', []],
])('a notice about %s leads to %j and %j', (place, hash, revealed) => {
  const shown: string[] = []
  onTestFinished(() => history.replaceState(null, '', location.pathname))
  // Clears the address first, so that a hash found afterwards can only come from this place.
  history.replaceState(null, '', location.pathname)
  openNoticePlace(place, (id) => shown.push(id))
  expect([location.hash, shown]).toEqual([hash, revealed])
})
