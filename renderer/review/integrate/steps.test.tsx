import { Activity, useState } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { done, type IntegrateOutcome } from '#renderer/review/integrateActions/site.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import type { IntegratePanelData } from './data.ts'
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
