import '#core/look/index.css'
import { describe, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { GitStatus } from '#core/engine/git.ts'
import { lost } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { permissionDefaults } from '#renderer/foundation/permissions/defaults.ts'
import { fill } from '#renderer/foundation/slots.ts'
import type { ContextWindowUsage, UsageTotals } from '#renderer/foundation/state/polled/resources.ts'
import { createStory } from '#renderer/foundation/thread/testing/story.ts'
import { threadView } from '#renderer/foundation/thread/view.ts'
import { one, showPanel, tab } from '#renderer/panes/panel/testing/panel.tsx'
import { ConversationSlot } from '#renderer/shell/slots.ts'
import { pendingReveal } from '#renderer/shell/stores/reveal.ts'
import { AgentRollups } from '#renderer/transcript/agents/AgentRollups.tsx'
import { groupApprovalActivity } from './approvals/activity.ts'
import { changesTotals } from './sections/ChangesSection.tsx'
import { gitSummaryText } from './sections/GitSection.tsx'
import { overviewUsageSummary } from './usageSummary.ts'

fill(ConversationSlot, () => (
  <main data-conversation="">
    <button type="button" data-show-panel="">
      Show panel
    </button>
    <AgentRollups />
  </main>
))

const section = (id: string) => one(`[data-overview-section="${id}"]`)
const sections = () =>
  [...document.querySelectorAll<HTMLElement>('[data-overview-section]')].map((one) => one.dataset.overviewSection)

const job = (job_id: string, status: string, more = {}) => ({
  ...{
    job_id,
    status,
    command: `curl -H "Authorization: Bearer sk-${'a'.repeat(40)}"`,
    background: true,
    stdout_tail: 'ready',
  },
  ...more,
})

describe('the overview', () => {
  it('shows only what there is, and leads to what waits', async () => {
    const { id, start, say } = await showPanel()
    await expect.poll(sections).toEqual(['environment'])
    start()
    say('approval.required', { approval_id: 'a', tool_name: 'exec_shell', input: { command: 'git push' } })
    await expect.poll(sections).toEqual(['approvals', 'environment'])
    await page.getByRole('button', { name: /git push/ }).click()
    expect(pendingReveal(id)?.approvalId).toBe('a')
  })

  it('has the agents below their mission, who stand above the conversation while it is away', async () => {
    const { start, say } = await showPanel()
    start()
    const spawn = (agent_id: string, more: object) =>
      say('agent.spawned', { agent_id, run_id: agent_id, title: agent_id, worker_status: 'running', ...more })
    spawn('kites', { run_id: 'mission_1' })
    for (const name of ['red', 'green', 'blue']) spawn(name, { parent_run_id: 'mission_1' })
    say('agent.completed', { agent_id: 'green', worker_status: 'failed' })
    await expect.poll(() => section('attention')?.textContent).toContain('greenFailed')
    await expect.poll(() => section('agents')?.textContent).toMatch(/^Agents2.*kites2Running · 2red.*blue/)
    const above = () => one('[data-vuzez-rollups]')?.textContent
    expect(above()).toBeUndefined()
    await page.getByRole('button', { name: 'Hide side panel' }).click()
    await expect.poll(above).toMatch(/^kites3 in all · 2 running.*red.*green.*blue/)
    await page.getByRole('button', { name: /red/ }).click()
    await expect.element(page.getByRole('dialog', { name: 'Agent · red' })).toBeVisible()
  })

  it('keeps to what the person has folded', async () => {
    const todo = {
      items: [
        { content: 'Read', status: 'completed' },
        { content: 'Write', status: 'in_progress' },
      ],
    }
    await showPanel({ answers: { 'GET /v1/threads/{id}/todo': todo } })
    await expect.poll(() => section('tasks')?.textContent).toContain('Write')
    await page.getByRole('button', { name: 'Tasks' }).first().click()
    await expect.poll(() => section('tasks')?.textContent).not.toContain('Write')
    tab('more').click()
    await page.getByRole('menuitemcheckbox', { name: 'Cost' }).click()
    await expect.poll(() => one('[data-pane="cost"]')).not.toBeNull()
    tab('overview').click()
    await expect.poll(() => one('[data-pane="cost"]')).toBeNull()
    expect(section('tasks')?.textContent).not.toContain('Write')
  })

  it('stops a command, and says when nobody can confirm that', async () => {
    const killed = { job: job('a', 'Running') }
    // With this a page has only looked something up.
    const lookUp = job('b', 'Running', { background: false, owner: 'client' })
    const listed = { jobs: [killed.job, lookUp] }
    await showPanel({
      answers: { 'GET /v1/threads/{id}/jobs': listed, 'POST /v1/threads/{id}/jobs/a/kill': killed },
    })
    const stop = page.getByRole('button', { name: /^Stop: / })
    await expect.element(stop).toBeVisible()
    expect(section('background')?.textContent).not.toContain('sk-')
    await stop.click()
    await expect.element(page.getByText(/Couldn’t confirm that it stopped/).first()).toBeVisible()
    killed.job = job('a', 'Killed')
    await stop.click()
    // Not before: the list is read again at any time, and its row would be gone.
    listed.jobs = [killed.job, lookUp]
    await expect.poll(() => section('background')).toBeNull()
    expect(one('[data-pane-live]')).toBeNull()
  })

  it('tells of git what a push has changed, which changes no file', async () => {
    const git = { git_repo: true, branch: 'main', ahead: 2, behind: 0, files: [] }
    const able = { capabilities: { thread_scoped_git_writes: true } }
    await showPanel({ answers: { 'GET /v1/git': git, 'GET /v1/runtime/info': able } })
    await expect.poll(() => section('git')?.textContent).toContain('↑2')
    git.ahead = 0
    dispatchEvent(new Event('focus'))
    await expect.poll(() => section('git')?.textContent).toContain('↑0')
  })

  it('keeps what it knows of commands while the Engine can’t be asked', async () => {
    const { world, start } = await showPanel({
      answers: { 'GET /v1/threads/{id}/jobs': { jobs: [job('a', 'Failed')] } },
    })
    await expect.poll(() => section('attention')).not.toBeNull()
    const { answer } = world
    world.answer = (line, request) => (line.includes('/jobs') ? lost : answer(line, request))
    const before = world.fake.asked('/jobs').length
    start()
    await expect.poll(() => world.fake.asked('/jobs').length).toBeGreaterThan(before)
    await world.settle()
    expect(section('attention')).not.toBeNull()
  })

  it('asks nothing while nobody sees it', async () => {
    const { world } = await showPanel()
    await expect.poll(() => section('environment')).not.toBeNull()
    one('[data-close-panel]')!.click()
    await expect.poll(() => one('[data-shell]')?.dataset.right).toBe('none')
    await new Promise((done) => setTimeout(done, 200))
    const asked = () =>
      ['/jobs', '/todo', '/usage', '/context', '/v1/git'].flatMap((path) => world.fake.asked(path)).length
    const before = asked()
    dispatchEvent(new Event('focus'))
    await world.settle(5000)
    expect(asked()).toBe(before)
  })
})

it('a plan is built from its detail, and its notes are sent', async () => {
  const plan = { title: 'Uploads', steps: [{ step: 'Probe', status: 'pending' }] }
  const answers: Record<string, unknown> = { 'GET /v1/threads/{id}/plan': { current: plan, revisions: [] } }
  const { world, id } = await showPanel({ answers, listing: { mode: 'plan' } })
  answers['POST /v1/threads/{id}/turns'] = { turn: { id: 'next', thread_id: id, status: 'in_progress' } }
  tab('more').click()
  await page.getByRole('menuitemcheckbox', { name: 'Tasks' }).click()
  await userEvent.type(page.getByRole('textbox', { name: 'Add a note: Probe' }), 'First')
  await page.getByRole('button', { name: 'Send notes' }).click()
  const sent = () => world.fake.asked(`/v1/threads/${id}/turns`).map(({ body }) => (body as { prompt: string }).prompt)
  await expect.poll(sent).toEqual(['Notes on the plan "Uploads":\n1. Probe\n   Note: First'])
  await expect.element(page.getByRole('button', { name: 'Accept edits' })).toBeVisible()
  // Only what the permissions have too.
  const auto = page.getByRole('button', { name: 'Auto', exact: true })
  await expect.element(auto).not.toBeInTheDocument()
  permissionDefaults.setState({ offered: ['ask', 'auto-review'] })
  await expect.element(auto).toBeVisible()
  await expect.element(page.getByRole('textbox', { name: 'Add a note: Probe' })).toHaveValue('')
})

it('the plan that one writes on stays in view when the agent has made another', async () => {
  const made = (itemId: string, step: string) => ({
    itemId,
    superseded: true,
    plan: { title: 'Uploads', steps: [{ step, status: 'pending' }] },
  })
  const told = (...[newest, ...before]: ReturnType<typeof made>[]) => ({
    'GET /v1/threads/{id}/plan': { current: newest!.plan, itemId: newest!.itemId, revisions: before },
  })
  const answers = told(made('a', 'Probe'))
  const { world, start, end } = await showPanel({ answers, listing: { mode: 'plan' } })
  tab('more').click()
  await page.getByRole('menuitemcheckbox', { name: 'Tasks' }).click()
  const note = page.getByRole('textbox', { name: 'Add a note: Probe' })
  await userEvent.type(note, 'First')
  Object.assign(answers, told(made('b', 'Cut'), made('a', 'Probe')))
  start()
  end()
  await expect.poll(() => world.settle(1000).then(() => one('[data-plan-revision]')?.dataset.planRevision)).toBe('a')
  await userEvent.keyboard(' of all')
  await expect.element(note).toHaveValue('First of all')
  await page.getByRole('button', { name: 'Latest' }).click()
  await expect.element(page.getByRole('textbox', { name: 'Add a note: Cut' })).toHaveValue('')
})

// Rules ------------------------------------------------------------------------------------------------------------------

it('leave that was given three times in a row is one line', () => {
  const story = createStory()
  function allow(approval_id: string, command: string, more = {}) {
    story.tell('approval.required', { approval_id, tool_name: 'exec_shell', input: { command } })
    story.tell('approval.decided', { approval_id, decision: 'allow', ...more })
  }
  for (const id of ['a', 'b', 'c']) allow(id, 'ls')
  allow('d', `\n echo ${'x'.repeat(100)}`, { remember: true })
  allow('e', 'pwd')
  const { activity } = threadView(story.state).overview.sections
  expect(groupApprovalActivity(story.state, activity.items).map(({ text }) => text)).toEqual([
    'You allowed 3 commands',
    `You allowed for this session · echo ${'x'.repeat(65)}…`,
    'You allowed once · pwd',
  ])
})

const usage = (fields: Partial<UsageTotals>): UsageTotals => ({
  ...{ input: null, output: null, cached: 0, reasoning: 0, costUsd: null, partial: false, costSources: [] },
  ...fields,
})
const context = (percent: number | null) => ({ percent }) as ContextWindowUsage

it.each([
  [context(42.6), null, 'context 43% null'],
  [context(42.6), usage({ costUsd: 0.42 }), 'context 43% $0.42'],
  [null, usage({ costUsd: 0.42, partial: true }), 'cost null At least $0.42'],
  [context(null), usage({ input: 1000, output: 200 }), 'cost null 1,200 tokens · Not priced'],
  [null, usage({}), 'cost null Not priced'],
  [null, null, undefined],
])('usage %#', (window, totals, expected) => {
  const summary = overviewUsageSummary(window, totals)
  expect(summary ? `${summary.pane} ${summary.percent} ${summary.cost}` : undefined).toBe(expected)
})

it.each([
  [{ branch: 'main', ahead: 2, behind: 0 }, 'main · ↑2 ↓0'],
  [{ detached: true, ahead: 1, behind: 1 }, 'Detached HEAD · ↑1 ↓1'],
  [{ branch: 'main', ahead: null }, 'main'],
  [{ branch: 'main', merging: true }, 'main · Merging'],
  [{ detached: true, rebasing: 'topic' }, 'topic · Rebasing'],
  [{}, null],
  [null, 'known'],
])('git as %j reads %j', (status, text) => expect(gitSummaryText(status as GitStatus, 'known')).toBe(text))

it('a sum without all of its parts is none', () => {
  const files = [
    { path: 'a', added: 1, removed: 2 },
    { path: 'b', added: 3, removed: null },
  ]
  expect([changesTotals(files), changesTotals(files.slice(1)), changesTotals([])]).toEqual([
    { added: 4, removed: null },
    { added: 3, removed: null },
    null,
  ])
})
