/*
 * Tests the work page at two levels. The first tests call the pure functions of the board on
 * hand-made rows, to check filtering and the counting of needs. The others open the page in a
 * made-up world, whose answers are set by the start of the request line, and then click, type or
 * move the clock. Those go through `show`, which returns only once the page has the focus and its
 * conversations are listed, so that keys pressed next reach it.
 */
import { beforeEach, expect, it, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { SubagentRun } from '#renderer/foundation/fleet/work.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { closePlace, openPlace } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/shell/register.ts'
import '#renderer/places/frame/register.ts'
// Fetched before a test has to wait for it.
import './WorkPlace.tsx'
import { buildBoard, countNeeds, everything } from './board.ts'

// The open place is shared by the tests in this module, so each begins with none open.
beforeEach(closePlace)

/**
 * A resting worker that needs nobody. `more` is spread last and overrides any default. The cast
 * lets the fields these tests don't use be left out.
 */
const row = (id: string, more: Partial<WorkerRow> = {}) =>
  ({
    ...{ id, title: id, state: 'resting', needsYou: false, updatedAt: '2026-01-01', repository: 'site', branch: null },
    ...{ agent: { kind: 'native', key: 'native' }, computerId: null, shared: false, located: true },
    ...{ environment: 'This computer', needs: null, word: 'Idle', ...more },
  }) as WorkerRow

/**
 * Sorted by name, with nothing pinned and no work but the sessions. By default that is Kite in
 * 'site' and b in 'docs'.
 */
const board = (looking: object, filters: object = {}, sessions = [row('Kite'), row('b', { repository: 'docs' })]) =>
  buildBoard({
    ...{ sessions, account: [], agentRuns: [], fleetRuns: [], approvals: [], sort: 'name', pinnedIds: new Set() },
    ...{ looking: { ...everything, ...looking }, filters },
  })

// A choice that can't apply, such as a repository that is gone or the cloud when nothing runs
// there, must not leave the page empty: both rows stay. The order b, Kite shows that sorting by
// name ignores case.
test.each<[name: string, found: ReturnType<typeof board>, titles: string[]]>([
  ['a repository', board({ repository: 'docs' }), ['b']],
  ['one that is there no more', board({ repository: 'gone' }), ['b', 'Kite']],
  ['the cloud, where nothing runs', board({}, { environment: 'cloud' }), ['b', 'Kite']],
  ['words, whatever their case', board({ search: ' kITE ' }), ['Kite']],
])('looks for %s', (_, found, titles) => {
  expect(found.items.map(({ title }) => title)).toEqual(titles)
})

test('a question of a conversation that calls the person already is the same need', () => {
  const approval = (thread_id: string | null) => ({ thread_id }) as Parameters<typeof countNeeds>[1][number]
  const rows = [row('a', { needsYou: true }), row('b')]
  // Row a calls already, so its approval adds nothing. The one of b and the one without a thread
  // count once each: 1 + 1 + 1 = 3.
  expect(countNeeds(rows, [approval('a'), approval('b'), approval(null)])).toBe(3)
  const agents = ['a', 'home', 'home'].map((ownerSessionId) => ({
    ...{ ownerSessionId, missionId: 'm', hasPendingRequest: true },
  })) as SubagentRun[]
  // The agent owned by a falls under the need of a. The two owned by 'home' share a mission and
  // count as one: 1 + 1 = 2.
  expect(countNeeds(rows, [], [], agents)).toBe(2)
})

const approval = (approval_id: string, target: string) => ({
  ...{ approval_id, target, tool_name: 'exec_shell', outcome: 'pending', asked_at: '2026-01-01T10:00:00Z' },
})

/**
 * Opens the page with three conversations. `answers` maps the start of a request line to what
 * comes back, and a request that matches none gets undefined from here.
 */
async function show(answers: Record<string, () => RequestResult | Promise<RequestResult>> = {}) {
  const world = createWorld()
  for (const id of ['ash', 'birch', 'cedar']) world.thread(id, { title: id, workspace: '/work' })
  world.answer = (line) => answers[Object.keys(answers).find((start) => line.startsWith(start)) ?? '']?.()
  const shown = showInWindow(<PlacesSlot />, { world })
  openPlace({ kind: 'work' })
  // Keys pressed before the heading has the focus could go elsewhere, so this is waited for, and
  // the last row too.
  await expect.element(page.getByRole('heading', { name: 'Activity' })).toHaveFocus()
  await expect.element(page.getByRole('button', { name: /cedar/ }).last()).toBeVisible()
  return { ...shown, asked: (text: string) => world.fake.asked(text).length }
}

/**
 * The title within the focused element, or its tag name where it has none, which makes a failure
 * readable.
 */
const focused = () =>
  document.activeElement?.querySelector('[dir="auto"]')?.textContent ?? document.activeElement?.tagName
const peeks = () => document.querySelectorAll('[data-work-peek]').length

it('sends a decision once, keeps the question when nobody takes it, and shows it no more once it is taken', async () => {
  let refuse = (_: RequestResult) => {}
  // The promise stays open until `refuse` is called. That holds the first decision under way while
  // the second click arrives.
  let answer: RequestResult | Promise<RequestResult> = new Promise((done) => (refuse = done))
  const listed = [approval('one', 'git push'), approval('two', 'curl -H "Authorization: Bearer abcdefghijklmnop"')]
  const { asked, element } = await show({
    'GET /v1/approvals': () => ok(listed),
    'POST /v1/approvals/one': () => answer,
  })
  await expect.element(page.getByRole('button', { name: /Run a command.*git push/ })).toBeVisible()
  // The command of the second question holds a bearer token, which must not show up in the page.
  expect(element.textContent).not.toContain('abcdefghijklmnop')

  const allow = page.getByRole('button', { name: 'Allow', exact: true }).first()
  // The second click meets a decision that is still busy and must not send another, which the
  // count of 1 below confirms.
  await allow.dblClick()
  refuse(refusal(503))
  await page.getByRole('button', { name: 'Take a quick look' }).first().click()
  await expect.element(page.getByText('Couldn’t send your decision. Try again.')).toBeVisible()
  expect(asked('POST /v1/approvals/one')).toBe(1)

  // The same button works again after a failure, so a failed decision isn't final.
  answer = ok({})
  await allow.click()
  await expect.poll(() => element.textContent).not.toContain('git push')
  // The answered question took the focused button with it. The focus has to land on the one that
  // is left and not fall back to the body.
  expect(focused()).toBe('Run a command?')
  // The Engine's list has it still.
  const before = asked('GET /v1/approvals')
  // Stands for the person coming back to the window, which reads the lists again. The answer still
  // contains the question, and it must stay away all the same.
  dispatchEvent(new Event('focus'))
  await expect.poll(() => asked('GET /v1/approvals')).toBeGreaterThan(before)
  expect(element.textContent).not.toContain('git push')
})

it('is gone through by single keys, but not while a menu is open or somebody writes', async () => {
  await show()
  // The rows are cedar, birch, ash. From the heading the first j goes to cedar and the second to
  // birch.
  await userEvent.keyboard('jj')
  expect(focused()).toBe('birch')
  await userEvent.keyboard('k ')
  // One k goes back up to cedar, and the space opens its quick look.
  expect([focused(), peeks()]).toEqual(['cedar', 1])
  await userEvent.keyboard('{Shift>}p{/Shift}{End}p')
  // End goes to the last row, ash, and no quick look is left open.
  expect([focused(), peeks()]).toEqual(['ash', 0])
  // What is pinned comes first, and keeps the focus.
  const first = () => document.querySelector('[data-work-open] [dir="auto"]')?.textContent
  await expect.poll(first).toBe('ash')
  // The slash moves to the search field, so the j and k after it are text and no longer steps.
  await userEvent.keyboard('/jk')
  await expect.element(page.getByRole('searchbox')).toHaveValue('jk')
  await expect.element(page.getByText('No matching sessions')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: /^Sort by/ }).click()
  await userEvent.keyboard('j')
  // With the sort menu open, j must not pull the focus out of it to a row.
  expect(document.activeElement?.closest('[data-work-item]')).toBeNull()
})

it('asks nothing while nobody is at work, and again and again while somebody is', async () => {
  writePref('work-coordinator', 'true')
  let runs: object[] = []
  // Only these timers are faked, and the clock also moves on by itself, so that waiting for
  // elements still works.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'],
    shouldAdvanceTime: true,
  })
  onTestFinished(() => void vi.useRealTimers())
  const { world, tell, asked } = await show({
    'GET /v1/approvals': () => ok([]),
    'GET /v1/fleet/runs': () => ok({ runs: [] }),
    'GET /v1/agent-runs': () => ok({ runs }),
  })
  await expect.element(page.getByRole('heading', { name: 'Shared context' })).toBeVisible()
  await world.settle()
  // Lets what follows the opening run out, so that the count taken next is the page at rest.
  await vi.advanceTimersByTimeAsync(10_000)
  const atRest = world.fake.sent.length
  const runsRead = asked('GET /v1/agent-runs')
  await vi.advanceTimersByTimeAsync(600_000)
  // Ten minutes without a single request. Comparing paths rather than a number makes a failure
  // name what was asked.
  expect(world.fake.sent.slice(atRest).map(({ path }) => path)).toEqual([])

  runs = [{ spec: { worker_id: 'w', session_name: 'Lost chunks' }, status: 'running' }]
  // A turn that starts changes the state of a conversation, and that makes the page read the
  // agents again. It then finds one running and goes on asking.
  world.tell('ash', 'turn.started', { turn: { id: 'turn', thread_id: 'ash', status: 'in_progress' } })
  await vi.advanceTimersByTimeAsync(60_000)
  // A read every 5 seconds makes about 12 in a minute, so more than 5 leaves room for delays.
  expect(asked('GET /v1/agent-runs')).toBeGreaterThan(runsRead + 5)
  await expect.element(page.getByRole('button', { name: /Lost chunks/ })).toBeVisible()

  // An Engine that is away takes nothing off the page.
  world.answer = () => refusal(503)
  // From here on every request is refused and the Engine is reconnecting, yet the agent that was
  // read before has to stay listed.
  tell(hostState({}, null, 'reconnecting'))
  await vi.advanceTimersByTimeAsync(10_000)
  await expect.element(page.getByRole('button', { name: /Lost chunks/ })).toBeVisible()
})
