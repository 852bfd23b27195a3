import { Activity, useState } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { done, type IntegrateOutcome, problem } from '#renderer/review/integrateActions/site.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createRepository, treePath } from '#renderer/sidebar/workspace/testing/repository.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import type { IntegratePanelData } from './data.ts'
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
