/** After a plan: build it, go on planning, or look at its tasks. */
import { type ReactNode, useRef, useState } from 'react'
import { toast } from '#renderer/composer/sending/toast.ts'
import { useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import { useConversationFacts, type ViewProps } from './facts.ts'
import { planNextStep } from './planRecap.ts'
import { type BuildPosture, buildFromPlan, NextStepBox, PlanBuildChoices } from './slots.ts'

/** For the model, and so in no catalog. */
const proceed = 'Proceed with the plan.'

export function PlanNextStep({ facts: { id, threadId }, outbox, composer }: ViewProps): ReactNode {
  const api = useHost(({ api }) => api)
  const openPane = useOpenPane()
  const step = useConversationFacts(({ state }) => ({ next: planNextStep(state) }), id)?.next
  const [settledTurn, setSettledTurn] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)
  const box = useRef<HTMLDivElement>(null)
  if (!step || step.turnId === settledTurn) return null

  const build = async (posture: BuildPosture) => {
    if (busy) return
    setBusy(true)
    const view = box.current?.parentElement
    const send = () => outbox.deliver({ text: proceed, images: [], key: newOperationKey() })
    const result = await buildFromPlan(api, threadId, posture, send).catch(() => null)
    if (!view?.isConnected) return
    setBusy(false)
    if (result?.ok) setSettledTurn(step.turnId)
    else toast(result?.message ?? translate('actions.not_done'))
  }
  const keepPlanning = () => {
    setSettledTurn(step.turnId)
    composer.focus()
  }
  return (
    <div ref={box} data-plan-next-step={step.turnId}>
      <NextStepBox recap={step.recap}>
        <PlanBuildChoices
          busy={busy}
          onBuild={build}
          onKeepPlanning={keepPlanning}
          onInspect={() => openWorkPane(openPane, 'tasks')}
        />
      </NextStepBox>
    </div>
  )
}
