/*
 * Shows the bridge in a test window and plays the desktop host around it: the fake host pushes
 * window states and commands, and collects what is published and replied. It has to be on the
 * global object before the bridge mounts, because the bridge looks for it once. The later tests
 * skip the window and hand made-up state straight to `buildFloatingSnapshot`, to check which rows
 * it lists, in what order, and what may be allowed from them.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { FloatingApi, PageGlobals } from '#core/bridge/hostApi.ts'
import {
  FloatingSnapshot,
  type FloatingCommand,
  type FloatingReply,
  type FloatingWindowState,
} from '#core/records/floating.ts'
import { createSignal } from '#core/signal.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { setFloatingState } from '#renderer/foundation/state/floating.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import type { ApprovalView, VuzezStateName } from '#renderer/foundation/thread/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { FloatingBridge } from './FloatingBridge.tsx'
import { buildFloatingSnapshot } from './snapshot.ts'

/**
 * Effects and promises settle some time after an act, so the tests ask again until the expectation
 * holds.
 */
const { poll } = expect

const closed: FloatingWindowState = { open: false, pinned: false, shortcut: null }

/**
 * Mounts the bridge with the small window closed; `show` opens it. The signals stand for the
 * host's pushes, and the array and the map hold what came back.
 */
function open(state = hostState()) {
  const changed = createSignal<[FloatingWindowState]>()
  const runs = createSignal<[{ nonce: string; command: FloatingCommand }]>()
  const published: FloatingSnapshot[] = []
  const replies = new Map<string, FloatingReply>()
  const globals = globalThis as Partial<PageGlobals>
  globals.ridavuzFloating = {
    state: async () => closed,
    onChanged: changed.on,
    onRun: runs.on,
    // Parsed as it arrives, so a snapshot that doesn't fit the record's schema throws here and
    // isn't collected.
    publish: (snapshot) => void published.push(FloatingSnapshot.parse(snapshot)),
    reply: (nonce, reply) => void replies.set(nonce, reply),
  } as Partial<FloatingApi> as FloatingApi
  // The global and the window state are shared by the tests in this file. Left as they are, the
  // next test could begin with an open window.
  onTestFinished(() => {
    delete globals.ridavuzFloating
    setFloatingState(closed)
  })
  const world = createWorld()
  world.thread('one', { title: 'Uploads', latest_turn_status: 'completed', workspace: '/work' })
  const window = showInWindow(<FloatingBridge />, {
    world,
    state,
    host: { recentFolders: async () => ['/work', '/harbour'] },
  })
  return {
    published,
    tell: window.tell,
    show: () => changed.tell({ ...closed, open: true }),
    async run(command: FloatingCommand) {
      // The count of replies so far serves as the key: "0", then "1". That holds as long as one
      // command is answered before the next is run; two at once would share a key.
      const nonce = `${replies.size}`
      runs.tell({ nonce, command })
      await poll(() => replies.get(nonce)).toBeDefined()
      return replies.get(nonce)
    },
  }
}

// Closed, the bridge publishes the name with an empty list of folders. Opening it brings the
// folders, with none named twice.
test('the host hears the name at once, and all else only while somebody sees it', async () => {
  const { published, show } = open()
  await poll(() => published.map(({ name, folders }) => [name, folders])).toEqual([['Vuzez', []]])
  show()
  await poll(() => published.at(-1)?.folders).toEqual(['/work', '/harbour'])
})

test('what can’t be done is said', async () => {
  const { engine } = hostState()
  const { run, tell } = open(hostState({ engine: { ...engine, state: 'starting' } }))
  // Not awaited yet: the question has to be under way while the engine is still starting. The
  // engine then turns out to be unavailable, and its own message becomes the reply.
  const asked = run({ kind: 'ask', text: 'Why?' })
  tell(hostState({ engine: { ...engine, state: 'unavailable', message: 'It can’t start' } }))
  expect(await asked).toEqual({ ok: false, message: 'It can’t start' })
  expect(await run({ kind: 'open', id: 'gone' })).toMatchObject({ ok: false, message: expect.any(String) })
  expect(await run({ kind: 'approve', id: 'gone', approvalId: 'a', decision: 'allow' })).toMatchObject({ ok: false })
})

/**
 * 3 agents and 150 running jobs make 153, more than the 99 that the snapshot is expected to tell.
 */
const idle = {
  ...{ name: '', caption: '', label: '', mark: null, act: 'rest', state: 'resting', agents: 3, runningJobs: 150 },
  ...{ unread: 0, endings: [], signal: { kind: null, turn: null, spans: [], failed: null } },
} as unknown as AppState['vuzez']

/**
 * The word repeats the state, so that the expected rows can be read off directly.
 */
const row = (id: string, state: VuzezStateName) =>
  ({ id, title: id, row: { state, mark: null, word: state }, needs: null }) as unknown as RosterRow

const around = { color: null, folder: null, folders: [], files: [], calls: false }

// "asks" is last in the list and comes out first. "failed" is resting, yet it is listed, because
// its blocked ending hasn't been seen, and it takes its word from that ending. "idle" has neither,
// and is left out.
test('those that need the person most come first, and endings that nobody has seen', () => {
  const endings = [{ id: 'failed', kind: 'blocked' as const }]
  const conversations = [
    row('idle', 'resting'),
    row('failed', 'resting'),
    row('runs', 'running'),
    row('asks', 'needs_you'),
  ]
  const { rows, name, agents } = buildFloatingSnapshot(
    { vuzez: { ...idle, endings }, conversations },
    { view: () => null, get: () => null },
    around,
  )
  expect(rows.map(({ id, word }) => [id, word])).toEqual([
    ['asks', 'needs_you'],
    ['failed', 'Failed'],
    ['runs', 'running'],
  ])
  expect([name, agents]).toEqual(['Vuzez', 99])
})

// A subject is given when it tells the whole of what would be allowed. 401 characters are too
// many, a diff is more than its path, and an input is more than its summary.
test.each<[string, Partial<ApprovalView>, subject: string | undefined]>([
  ['a command', { command: 'npm test' }, 'npm test'],
  ['a command too long to read there', { command: 'x'.repeat(401) }, undefined],
  ['a file whose text isn’t told', { path: 'a.txt', diff: '+x' }, undefined],
  ['a call with more than its name', { summary: 'Send', input: { to: 'all' } }, undefined],
])('%s is allowed there only if all of it can be read', (_, approval, subject) => {
  // Spread last, so that each case replaces just the nulls it is about.
  const asked = { id: 'x', state: 'waiting', answerable: true, path: null, command: null, diff: null, ...approval }
  const registry = {
    view: () => ({ approvals: [asked] }),
    get: () => ({ conv: { store: { getState: () => ({ approvals: new Map() }) } } }),
  } as unknown as Parameters<typeof buildFloatingSnapshot>[1]
  const { rows } = buildFloatingSnapshot({ vuzez: idle, conversations: [row('a', 'needs_you')] }, registry, around)
  // The approval is named in all four cases. What a case loses is the subject, without which the
  // small window offers no button to allow it.
  expect(rows[0]).toMatchObject({ approvalId: 'x' })
  expect(rows[0]!.subject).toBe(subject)
})
