/** What both dialogs do alike: one thing at a time, and the repository's own commands at the end. */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useWorkspaceNeeds } from './needs.ts'
import { runSetup, trustWorkspaces } from './setup.ts'
import { isUnderWay, type SetupOffer, type WorkspaceStep } from './steps.ts'

export type WorkspaceFlow = ReturnType<typeof useWorkspaceFlow>

export function useWorkspaceFlow(onClose: () => void) {
  const needs = useWorkspaceNeeds()
  const { toaster } = useToastManager()
  const [step, setStep] = useState<WorkspaceStep>({ kind: 'form' })
  const [isTrusting, setTrusting] = useState(false)
  // A ref and not state: a second click before the next render has to see it as well.
  const isBusy = useRef(false)
  const folder = useHost(({ state }) => state.workspace)
  // The folder in which the dialog was opened. Without a setter it keeps its first value.
  const [begun] = useState(folder)

  // Whoever is called to another folder would choose from one repository and change the other.
  const isElsewhere = folder !== begun && (step.kind === 'form' || step.kind === 'failed')
  // Reads the latest step and `onClose` without making the effect depend on them, so it runs only
  // when `isElsewhere` changes.
  const leave = useEffectEvent(() => {
    // The message would vanish together with the dialog, so it is said once more in a toast.
    if (step.kind === 'failed') toaster.error(step.message)
    onClose()
  })
  useEffect(() => {
    if (isElsewhere) leave()
  }, [isElsewhere])

  /** Null ends the dialog. */
  async function go(work: () => Promise<WorkspaceStep | null>) {
    // A call while another is under way is dropped, not queued.
    if (isBusy.current) return
    isBusy.current = true
    const next = await work()
    isBusy.current = false
    if (!needs.isAlive()) return
    if (next) setStep(next)
    else onClose()
  }

  return {
    ...{ needs, step, isTrusting, go, setStep },
    /** Escape and a click beside the dialog don't end what is under way. */
    change: (open: boolean) => open || isUnderWay(step) || isTrusting || onClose(),
    close: onClose,
    trust: (offer: SetupOffer) =>
      go(async () => {
        // Trusting has no step of its own: `setup_untrusted` stays in view with its button
        // loading, and this flag is what keeps Escape from closing the dialog.
        setTrusting(true)
        const next = await trustWorkspaces(needs, offer)
        setTrusting(false)
        return next
      }),
    run: (offer: SetupOffer) =>
      go(async () => {
        // Set before the run begins, so that `isUnderWay` holds from the start.
        setStep({ kind: 'setup' })
        // A rejection would leave `isBusy` set and the step at `setup`, which Escape can't end. It
        // becomes a step that can be closed; which job it was about isn't known here.
        return runSetup(needs, offer).catch((error) => {
          console.warn('[ridavuz] setup ended without an answer', error)
          return { kind: 'setup_unconfirmed', jobId: null }
        })
      }),
  }
}

/** The buttons of the steps after a worktree was made. Null while there is none. */
export function setupActions({ step, isTrusting, close, trust, run }: WorkspaceFlow): ReactNode {
  // The key differs from step to step, so React mounts a new button and `autoFocus` works again.
  // With the same button kept, the focus would not be set anew.
  if (step.kind === 'setup_untrusted') {
    return (
      <>
        <Button
          key={step.kind}
          autoFocus
          variant="ghost"
          disabled={isTrusting}
          data-workspace-untrusted-close=""
          onClick={close}
        >
          {translate('workspace.open_anyway')}
        </Button>
        <Button variant="primary" loading={isTrusting} data-workspace-trust="" onClick={() => void trust(step.offer)}>
          {translate('workspace.trust_cta')}
        </Button>
      </>
    )
  }
  // The focus goes to the button that runs nothing, so a hasty Enter starts no commands.
  if (step.kind === 'setup_confirm') {
    return (
      <>
        <Button key={step.kind} autoFocus variant="ghost" onClick={close}>
          {translate('workspace.open_without_setup')}
        </Button>
        <Button variant="primary" data-workspace-run-setup="" onClick={() => void run(step.offer)}>
          {translate('workspace.run_setup')}
        </Button>
      </>
    )
  }
  if (step.kind === 'setup') {
    return (
      <Button variant="primary" loading>
        {translate('workspace.run_setup')}
      </Button>
    )
  }
  // In these steps the worktree exists and nothing more can be run from here, so closing is all
  // that is offered. `form`, `creating` and `failed` get no buttons from this function.
  const isOver = ['setup_refused', 'setup_failed', 'setup_unconfirmed', 'setup_parse_error'].includes(step.kind)
  return isOver ? (
    <Button key={step.kind} autoFocus variant="primary" onClick={close}>
      {translate('workspace.open_anyway')}
    </Button>
  ) : null
}
