import { describe, expect, it, vi, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { field, one, showView, textOf } from '#renderer/composer/view/testing/view.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createStory } from '#renderer/foundation/thread/testing/story.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { statusAnnouncement } from './announcements.ts'
import { focusText, nextWaiting, noWaiting, workingTime } from './statusRules.ts'
import { TaskStrip } from './TaskStrip.tsx'
import { LINGER_MS } from './useHasLingered.ts'

/** What the Engine answers below the conversation's path. */
const answering = (name: string, body: (id: string) => unknown) =>
  showView({
    prepare(world, id) {
      world.answer = (line) => (line === `GET /v1/threads/${id}/${name}` ? ok(body(id)) : undefined)
    },
  })

describe('the status line', () => {
  it.each([
    ['Reading a.ts', ['reading  A.TS', 'Port the page'], 'Port the page'],
    ['Reading a.ts', [], 'Reading a.ts'],
    ['Running', [undefined], null],
    [null, ['😀'.repeat(80)], `${'😀'.repeat(71)}…`],
  ])('beside %j and the tasks %j says %j', (activity, tasks, text) => expect(focusText(activity, tasks)).toBe(text))

  it('does not count waiting as work, and begins anew with each turn', () => {
    const waited = nextWaiting(nextWaiting(noWaiting, 'a', true, 10_000), 'a', false, 40_000)
    expect(workingTime(0, waited, 90_000)).toBe(60_000)
    expect(workingTime(80_000, nextWaiting(waited, 'b', false, 80_000), 90_000)).toBe(10_000)
  })

  it.each([
    [64, ''],
    [65, 'Context 65% full'],
    [80, 'Context 80% fullMake room'],
  ])('at %i percent of the context reads %j', async (usage_percent, text) => {
    const { world } = await answering('context', () => ({ usage_percent }))
    await expect.poll(() => world.fake.asked('/context').length).toBeGreaterThan(0)
    await expect.poll(() => textOf('[data-status-line]')).toBe(text)
  })

  it('reads the context anew once room is made, and hands the focus on', async () => {
    let usage_percent = 85
    const { say } = await answering('context', () => ({ usage_percent }))
    await expect.poll(() => one('[data-status-make-room]')).not.toBeNull()
    one('[data-status-make-room]')?.focus()
    usage_percent = 5
    const item = { id: 'room', turn_id: 'turn', kind: 'context_compaction', status: 'completed' }
    say('item.completed', { item }, { turn_id: 'turn', item_id: item.id })
    await expect.poll(() => textOf('[data-status-line]')).toBe('')
    expect(document.activeElement).toBe(field())
  })

  it('shows time and cost while it works, and the need in their place', async () => {
    const totals = { priced_turns: 1, unpriced_turns: 1, cost_usd: 0.1234 }
    const { start, askApproval } = await answering('usage', () => ({ totals }))
    start()
    await expect.poll(() => textOf('[data-status-line]')).toMatch(/^\d+ sAt least \$0\.1234$/)
    askApproval('a', 'ls')
    await expect.poll(() => textOf('[data-status-line]')).toBe('Needs you · approve a commandCtrl+Shift+A')
  })

  it('warns of a disk that is almost full', async () => {
    await showView({ state: hostState({ disk: { freeBytes: 1.26 * 1024 ** 3 } }) })
    expect(textOf('[data-disk-low]')).toBe('This computer is almost full. 1.3 GB left.')
  })
})

it.each([
  ['completed', `Done. Use this: ${'a'.repeat(289)}…`],
  ['interrupted', 'Stopped'],
  ['failed', 'Failed'],
])('a turn that ends as %s is spoken', (status, text) => {
  const story = createStory()
  expect(statusAnnouncement(story.state, story.start())).toBe('Running')
  const detail = `**Use** \`this\`:\n\n${'a'.repeat(400)}`
  expect(statusAnnouncement(story.state, story.item('r', { kind: 'agent_message', detail }))).toBe('')
  expect(statusAnnouncement(story.state, story.end(status))).toBe(text)
})

describe('the task strip', () => {
  const tasks = (...statuses: string[]) => statuses.map((status, at) => ({ status, content: `Task ${at + 1}` }))

  it.each([
    [['completed', 'pending', 'failed', 'in_progress'], '1/4Task 4', 4],
    [['pending', 'failed'], '0/2Task 2', 2],
    [Array(9).fill('pending'), '0/9Task 1', 0],
    [['done', 'cancelled'], '1/21 of 2 done', 2],
  ])('of %j reads %j', (statuses, text, beads) => {
    showInWindow(<TaskStrip items={tasks(...statuses)} />)
    expect(textOf('[data-task-strip-toggle]')).toBe(text)
    expect(document.querySelectorAll('[data-step-index]')).toHaveLength(beads)
  })

  it('goes a while after its end unless it is open, and comes back with new work', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const { show } = showInWindow(<TaskStrip items={tasks('completed', 'cancelled')} defaultOpen />)
    vi.advanceTimersByTime(LINGER_MS)
    vi.useRealTimers()
    await expect.poll(() => one('[data-settled] [data-task-checklist]')?.ariaLabel).toBe('1 of 2 steps')
    one('[data-task-strip-toggle]')?.click()
    await expect.poll(() => one('[data-task-strip]')).toBeNull()
    show(<TaskStrip items={tasks('completed', 'pending')} />)
    expect(one('[data-task-strip]')).not.toBeNull()
  })
})

describe('the goal line', () => {
  const goal = (thread_id: string, more: object) => ({
    ...{ thread_id, goal_id: 'g', objective: 'Ship.', status: 'active', tokens_used: 1200, time_used_seconds: 0 },
    ...more,
  })

  it.each([
    [{ pause_reason: 'budget_limit' }, 'Ship.Token target reachedActive1,200 tokensDonePauseClear'],
    [
      { pause_reason: 'budget_limit', status: 'budget_limited', token_budget: 1000, time_used_seconds: 61 },
      'Ship.Token target reached1 min 1 s1,200 / 1,000 tokensDonePauseClear',
    ],
    [{ status: 'blocked' }, 'Ship.Stuck1,200 tokensDoneClear'],
  ])('of %j', async (more, text) => {
    await answering('goal', (id) => goal(id, more))
    await expect.poll(() => textOf('[data-goal-state]')).toBe(text)
  })

  it('says when an action fails, and reads the goal anew after one that worked', async () => {
    const { world } = await answering('goal', (id) => goal(id, {}))
    const clear = page.getByRole('button', { name: 'Goal · Clear' })
    await expect.element(clear).toBeVisible()
    world.answer = (line) => (line.startsWith('DELETE') ? refusal(409) : undefined)
    await clear.click()
    await expect.poll(() => document.body.textContent).toContain(translate('actions.not_done'))
    await expect.element(clear).toHaveFocus()
    world.answer = (line) => (line.endsWith('/goal') ? (line.startsWith('GET') ? refusal(404) : ok()) : undefined)
    await clear.click()
    await expect.poll(() => one('[data-goal-state]')).toBeNull()
    expect(document.activeElement).toBe(field())
  })
})
