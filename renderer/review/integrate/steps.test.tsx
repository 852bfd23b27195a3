import { Activity, useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { WorktreePreview } from '#core/records/worktrees.ts'
import { deleteRecords } from '#renderer/foundation/kept/records.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { done, type IntegrateOutcome, problem } from '#renderer/review/integrateActions/site.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createRepository, treePath } from '#renderer/sidebar/workspace/testing/repository.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { type IntegratePanelData, readIntegrateData } from './data.ts'
import { IntegratePanelHost } from './IntegratePanel.tsx'
import type { Home } from './useHome.ts'
import { useSteps } from './useSteps.ts'

const seen = { status: { branch: 'side' } } as IntegratePanelData
const home = { threadId: 't', refresh: async () => seen, onJobsChanged() {} } as unknown as Home

function Panel({ step }: { step: Promise<IntegrateOutcome> }) {
  const [isBusy, setBusy] = useState(false)
  const { act, outcome } = useSteps(home, { isBusy, setBusy })
  return (
    <button type="button" disabled={isBusy} onClick={() => act(seen, () => step)}>
      {outcome?.text ?? 'Push'}
    </button>
  )
}

function Conversation() {
  useOpened('t')
  return null
}

it('ends a step while another pane is in front, and says so afterwards', async () => {
  let finish = (_: IntegrateOutcome) => {}
  const step = new Promise<IntegrateOutcome>((resolve) => (finish = resolve))
  const view = (mode: 'visible' | 'hidden') => (
    <>
      <Conversation />
      <Activity mode={mode}>
        <Panel step={step} />
      </Activity>
    </>
  )
  const { show, world } = showInWindow(view('visible'))
  world.thread('t')
  await world.settle()
  await page.getByRole('button', { name: 'Push' }).click()
  show(view('hidden'))
  finish(done('Pushed side'))
  await world.settle()
  show(view('visible'))
  await expect.element(page.getByRole('button', { name: 'Pushed side' })).toBeEnabled()
})

function Places({ step }: { step: Promise<IntegrateOutcome> }) {
  const [open, readThread] = [useApp(({ open }) => open), useApp(({ readThread }) => readThread)]
  return (
    <>
      {['t', 'other'].map((id) => (
        <button key={id} type="button" onClick={() => open(id)}>{`Go to ${id}`}</button>
      ))}
      {readThread === 't' && <Panel step={step} />}
    </>
  )
}

it('tells a failure also to whoever has been elsewhere and is back', async () => {
  let finish = (_: IntegrateOutcome) => {}
  const step = new Promise<IntegrateOutcome>((resolve) => (finish = resolve))
  const { world } = showInWindow(<Places step={step} />)
  for (const id of ['t', 'other']) world.thread(id)
  await world.settle()
  await page.getByRole('button', { name: 'Go to t' }).click()
  await page.getByRole('button', { name: 'Push' }).click()
  await page.getByRole('button', { name: 'Go to other' }).click()
  await page.getByRole('button', { name: 'Go to t' }).click()
  finish(problem('Pull first'))
  await expect.element(page.getByText('Pull first').first()).toBeVisible()
})

it('leaves what somebody reads on the screen while git doesn’t answer', async () => {
  let isAway = false
  const repository = createRepository({
    answer: (line) => (isAway && line.startsWith('GET /v1/git') ? refusal(500) : undefined),
  })
  const { status, addTree, world } = repository
  addTree('side', { managed: false })
  Object.assign(status, { branch: 'side', workspace: treePath('side') })
  const { element } = showInWindow(<IntegratePanelHost threadId="t" />, repository)
  await page.getByRole('button', { name: 'Archive worktree' }).click()
  isAway = true
  dispatchEvent(new Event('focus'))
  await expect.poll(() => element.querySelector('section[aria-busy]')).toBeNull()
  await world.settle()
  await expect.element(page.getByRole('dialog')).toBeVisible()
})

it('lets a script be stopped that runs in a worktree which git no longer lists', async () => {
  const workspace = treePath('side')
  const job = { job_id: 'j', thread_id: 't', command: 'npm run dev', status: 'Running', background: true, stale: false }
  const repository = createRepository({
    answer: (line) =>
      line.startsWith('GET /v1/jobs') ? ok({ jobs: [{ ...job, cwd: workspace, owner: 'client' }] }) : undefined,
  })
  const { status, operations, sent } = repository
  Object.assign(status, { branch: 'side', workspace })
  const operation = { id: 'o', store_id: 's', thread_id: 't', workspace, cwd: workspace, purpose: 'run' }
  const isRunning = { status: 'running', job_id: 'j', job_status: null, exit_code: null }
  operations.push({ ...operation, ...isRunning, created_at_ms: 1, updated_at_ms: 1 } as (typeof operations)[number])
  showInWindow(<IntegratePanelHost threadId="t" />, repository)
  await page.getByRole('button', { name: 'Stop: npm run dev' }).click()
  await expect.poll(() => sent('POST /v1/threads/t/jobs/j/kill')).toHaveLength(1)
})

it.each([
  ['Commit', 'Commits staged changes on side.', 'POST /v1/git/commit', { rebasing: 'side' }],
  ['Archive worktree', 'and archives this session.', 'POST /v1/worktrees/remove', { files: [] }],
  ['Run', `Runs this script in ${treePath('side')}.`, 'POST /v1/threads/t/jobs', { rebasing: 'side' }],
])('does “%s” also while no branch is checked out', async (name, description, line, head) => {
  const repository = createRepository({
    answer(line) {
      if (line.includes('scripts.json')) return ok({ content: '{ "run": "serve" }', encoding: 'utf-8' })
      if (line.startsWith('GET /v1/jobs')) return ok({ jobs: [] })
      return line.startsWith('POST /v1/git/commit') ? ok({ ok: true, current: repository.status }) : undefined
    },
  })
  const { status, addTree, sent, world } = repository
  // The marks of a step that never hears how it ended.
  onTestFinished(async () => void (await deleteRecords('job-intent:', 'workspace-command:')))
  world.thread('t')
  addTree('side', { branch: null })
  const files = [{ path: 'a.txt', index: 'M', worktree: ' ', staged: true, status: 'modified' }]
  Object.assign(status, { branch: null, detached: true, workspace: treePath('side'), files, ...head })
  const view = (
    <>
      <Conversation />
      <IntegratePanelHost threadId="t" />
    </>
  )
  showInWindow(view, repository)
  await page.getByRole('button', { name, exact: true }).click()
  const dialog = page.getByRole('dialog')
  await expect.element(dialog).toHaveTextContent(description)
  if (name === 'Commit') await dialog.getByLabelText('Commit message').fill('Half of it')
  await dialog.getByRole('button', { name, exact: true }).click()
  await expect.poll(() => sent(line)).toHaveLength(1)
})

it('counts anew once the branch that the work is for has moved', async () => {
  const { world, host, status, addTree } = createRepository()
  addTree('side')
  Object.assign(status, { branch: 'side', workspace: treePath('side'), mark: 'then' })
  const [api, preview] = [{ ...world.host, ...host } as HostApi, host.worktrees!.preview]
  const first = await readIntegrateData(api, 't', null)
  host.worktrees!.preview = async (path) => ({ ...(await preview(path)), behind: 5 }) as WorktreePreview
  expect(await readIntegrateData(api, 't', first)).toBe(first)
  status.mark = 'now'
  expect((await readIntegrateData(api, 't', first))?.preview?.behind).toBe(5)
})

it('rests the longer, the longer a look takes, and then hears only that nothing has changed', async () => {
  let now = 0
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const time = vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => {
    time.mockRestore()
    vi.useRealTimers()
  })
  const repository = createRepository({
    answer(line) {
      if (!line.startsWith('GET /v1/git')) return undefined
      now += 1000
      return line.includes('unless=then') ? ok({ git_repo: true, unchanged: true }) : undefined
    },
  })
  const { status, addTree, world } = repository
  addTree('side')
  Object.assign(status, { branch: 'side', workspace: treePath('side'), mark: 'then' })
  showInWindow(<IntegratePanelHost threadId="t" />, repository)
  await expect.element(page.getByText('side', { exact: true })).toBeVisible()
  await world.settle()
  const looks = () => world.fake.asked('GET /v1/git?').length
  const before = looks()
  for (const more of [0, 0, 1]) {
    now += 4000
    vi.advanceTimersByTime(4000)
    await world.settle()
    expect(looks() - before).toBe(more)
  }
  expect(world.fake.asked('unless=then').length).toBeGreaterThan(0)
  await expect.element(page.getByText('side', { exact: true })).toBeVisible()
})
