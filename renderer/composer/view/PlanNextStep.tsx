/** After a plan: build it, go on planning, or look at its tasks. */
import { type ReactNode, useState } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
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

/** Turns after which the person has chosen already. Whoever comes back isn't asked again. */
const settledTurns = createStore<ReadonlySet<string>>(() => new Set())
/**
 * Makes a new set, because the store tells its listeners only of another object. The `true`
 * replaces the state: without it zustand would merge the set into a plain object, and `has` would
 * be gone. The store lives as long as the page, not the component.
 */
const settle = (turn: string) => settledTurns.setState((all) => new Set([...all, turn]), true)

export function PlanNextStep({ facts: { id, threadId }, outbox, composer }: ViewProps): ReactNode {
  const api = useHost(({ api }) => api)
  const openPane = useOpenPane()
  const step = useConversationFacts(({ state }) => ({ next: planNextStep(state) }), id)?.next
  const settled = useStore(settledTurns)
  const [busy, setBusy] = useState(false)
  if (!step || settled.has(step.turnId)) return null

  const build = async (posture: BuildPosture) => {
    // Holds off a second build while the first is under way, which would send the message twice.
    if (busy) return
    setBusy(true)
    const send = () => outbox.deliver({ text: proceed, images: [], key: newOperationKey() })
    // `buildFromPlan` gets the sending as a function and calls it itself. A throw becomes null and
    // ends in the general toast below.
    const result = await buildFromPlan(api, threadId, posture, send).catch(() => null)
    setBusy(false)
    // Settled only after success. After a failure the choices stay, and the person can try again.
    if (result?.ok) settle(step.turnId)
    else toast(result?.message ?? translate('actions.not_done'))
  }
  const keepPlanning = () => {
    // Nothing is sent: the box goes away for this turn, and the person writes on.
    settle(step.turnId)
    composer.focus()
  }
  return (
    <div data-plan-next-step={step.turnId}>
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
