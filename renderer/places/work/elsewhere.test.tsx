import { beforeEach, expect, it, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ListedApproval } from '#core/engine/asks.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { FleetRunSummary } from '#renderer/foundation/fleet/runs.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { closePlace, openPlace } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/shell/register.ts'
import '#renderer/places/frame/register.ts'
// Fetched before a test has to wait for it.
import './WorkPlace.tsx'
import { type AccountWorkPage, accountRowsNotHere, readAccountWorkAnswer } from './account.ts'
import { buildCatchUp, catchUpLine, catchUpMarkdown } from './catchUp.ts'

beforeEach(closePlace)

const item = (threadId: string, more: object = {}) => ({ threadId, title: `Work on ${threadId}`, ...more })
const fact = (state: string, more: object = {}) => ({ state, ...more })

test.each<[name: string, answer: RequestResult | null, read: unknown]>([
  ['nobody answers', null, 'failed'],
  ['the sign-in is over', refusal(401), 'auth'],
  ['the platform has no such list', refusal(404), 'not_offered'],
  ['one item is wrong', ok({ items: [item('a'), { title: 'Without an id' }] }), 'failed'],
  ['there is more, and nobody says where', ok({ items: [item('a')], hasMore: true, nextCursor: 'no' }), 'failed'],
])('reads no account when %s', (_, answer, read) => {
  expect(readAccountWorkAnswer(answer)).toBe(read)
})

test('what the account says of each conversation, without those that are here or put away', () => {
  const running = { session: { binding: 'bound', engine: { status: 'running' } } }
  const { rows } = readAccountWorkAnswer(
    ok({
      items: [
        item('old', { archived: true }),
        item('here', { engineThreadId: 'own' }),
        item('asks', { ...running, needsYou: fact('known', { total: 2 }) }),
        item('runs', { ...running, needsYou: fact('known', { total: 0 }) }),
        item('rests', { session: { binding: 'unknown', engine: { status: 'idle' } }, needsYou: fact('unknown') }),
      ],
    }),
  ) as AccountWorkPage
  const told = accountRowsNotHere(rows, new Set(['own'])).map(({ id, state, isPartial }) => [id, state, isPartial])
  expect(told).toEqual([
    ['asks', 'needs_you', false],
    ['runs', 'running', false],
    ['rests', 'ready', true],
  ])
})

const now = Date.parse('2026-03-10T12:00:00Z')
const worker = (id: string, state: string, more: object = {}) =>
  ({
    ...{ id, title: id, state, needsYou: state === 'needs_you', updatedAt: '2026-03-10T11:00:00Z', word: state },
    ...{ needs: null, repository: null, branch: null, dirty: false, pull: { kind: 'none' }, computerId: null, ...more },
  }) as WorkerRow
const old = { updatedAt: '2026-03-08T11:00:00Z' }
const run = (name: string, status: string) =>
  ({ id: name, name, status, tasks: 3, tasksDone: 1, workers: 3, coordinatorThreadId: 'asks' }) as FleetRunSummary
const none = { rows: [], account: [], approvals: [], agentRuns: [], fleetRuns: [], computers: new Map() }

test('what has happened is one of four things, or not worth a word', () => {
  const digest = buildCatchUp(
    {
      ...none,
      rows: [
        ...[
          worker('asks', 'needs_you'),
          worker('runs', 'running'),
          worker('rests', 'resting'),
          worker('done', 'ready'),
        ],
        ...[worker('quiet', 'ready', old), worker('dirty', 'resting', { ...old, dirty: true })],
      ],
      approvals: ['asks', 'rests'].map(
        (id) => ({ approval_id: id, tool_name: 'exec_shell', thread_id: id }) as ListedApproval,
      ),
      fleetRuns: ['failed', 'paused', 'cancelled', 'running'].map((status) => run(status, status)),
    },
    now,
  )
  expect(Object.values(digest).map((list) => list.map(({ id }) => id))).toEqual([
    ['asks', 'fleet:failed', 'approval:rests'],
    ['done', 'dirty'],
    ['runs', 'fleet:running'],
    ['quiet', 'fleet:paused'],
  ])
})

test('as text it holds no secret, and no sign that means something there', () => {
  const labels = { title: 'Catch up', empty: 'Nothing', needsYou: 'Now', readyToReview: '', inFlight: '', stale: '' }
  expect(catchUpMarkdown(buildCatchUp(none, now), labels)).toBe('# Catch up\n\nNothing')
  const pull = { kind: 'open', pull: { number: 7, checks: { state: 'failing' } } }
  const row = worker('Use *this* `now`', 'needs_you', { repository: 'site', branch: 'fix', pull, needs: 'Which\nkey?' })
  const digest = buildCatchUp({ ...none, rows: [row] }, now)
  expect(catchUpLine(digest.needsYou[0]!)).toBe(
    '- **Use \\*this\\* \\`now\\`** (`site · fix · #7 · failing`) — Which key?',
  )
  const body = 'a1B2'.repeat(8)
  const secrets = ['sk-ant-', 'ghp_', 'sk_live_', 'MY_API_KEY=', 'Authorization: Bearer x_'].map(
    (start) => start + body,
  )
  for (const title of secrets) {
    const leaky = buildCatchUp({ ...none, rows: [{ ...row, title, branch: title, needs: `Use ${title}?` }] }, now)
    expect(catchUpMarkdown(leaky, labels)).not.toContain(body)
  }
})

it('lists what the account has page by page, and nothing of somebody who has left', async () => {
  const world = createWorld()
  let more: RequestResult = refusal(503)
  let late = (_: RequestResult) => {}
  world.answer = (line, { accountId }) => {
    if (!line.startsWith('GET /v1/work/account')) return undefined
    if (accountId === 'bo') return new Promise((done) => (late = done))
    if (line.includes('cursor=')) return more
    return ok({ items: [item('one')], hasMore: true, nextCursor: 'cursor-2' })
  }
  const { tell, element } = showInWindow(<PlacesSlot />, { world, state: hostState({}, 'ada') })
  openPlace({ kind: 'work' })
  await expect.element(page.getByRole('button', { name: /Work on one/ })).toBeVisible()
  await page.getByRole('button', { name: 'Show more' }).click()
  await expect.element(page.getByText('Couldn’t load the sessions from your account. Try again.')).toBeVisible()
  more = ok({ items: [item('one'), item('two')] })
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('button', { name: /Work on two/ })).toBeVisible()
  expect(element.querySelectorAll('[data-work-account-row]')).toHaveLength(2)
  await page.getByRole('button', { name: /Work on two/ }).click()
  await expect.element(page.getByText('Couldn’t open the session. Try again.')).toBeVisible()
  tell(hostState({}, 'bo'))
  await expect.element(page.getByText('Loading your account…')).toBeVisible()
  tell(hostState({}, null))
  await expect.poll(() => element.textContent).not.toContain('your account')
  late(ok({ items: [item('three')] }))
  tell(hostState({}, 'ada'))
  await expect.element(page.getByRole('button', { name: /Work on one/ })).toBeVisible()
  expect(element.textContent).not.toContain('three')
  // It began elsewhere a moment ago.
  world.groups = [{ id: 'one', title: 'Work on one', role: 'owner' }]
  await page.getByRole('button', { name: /Work on one/ }).click()
  await expect.poll(() => element.textContent).not.toContain('In your account')
})
