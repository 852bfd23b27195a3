/*
 * Asks for a branch, a base and the agents, then has a workspace made for each agent and shows how
 * the setup goes. useWorkspaceFlow holds the current step, and the step decides what is seen: the
 * form, its locked state or the setup view with its own buttons. A submit goes through create,
 * which sets the step and hands the inputs to createWorkspaces inside flow.go. The fields are
 * local state, so they survive a failed attempt and can be corrected.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { folderLabel } from '#renderer/foundation/state/list/folders.ts'
import { useRunnableAgents } from '#renderer/foundation/state/summaries/runnableAgents.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { randomWorkspaceBranch } from '#renderer/foundation/workspace/branches.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { AgentChoices } from './AgentChoices.tsx'
import { useBaseBranches } from './baseBranches.ts'
import { createWorkspaces, type WantedAgent } from './create.ts'
import { SetupStepView } from './SetupStepView.tsx'
import { isUnderWay } from './steps.ts'
import { setupActions, useWorkspaceFlow } from './useWorkspaceFlow.tsx'
import styles from './workspace.module.css'

/** Whom the composer would give the next conversation. */
const usualAgent = (): WantedAgent => {
  // Without a chosen agent all three are null, which stands for the app's own agent with nothing
  // preset.
  const agent = modelChoice.agent()
  return { id: agent?.id ?? null, model: agent?.model ?? null, level: agent?.thoughtLevel ?? null }
}

/** Makes copies of the window's repository to work in, one for each agent. */
export function NewWorkspaceDialog({ onClose }: { onClose(): void }): ReactNode {
  useLocale()
  const flow = useWorkspaceFlow(onClose)
  const { step, needs } = flow
  const { api, state } = useHost()
  const agents = useRunnableAgents(api, state.engine.state === 'ready', state.engine.version)
  const bases = useBaseBranches(needs)
  // Read once when the dialog opens. A later change in the composer alters neither the first
  // choice below nor what create passes on as `usual`.
  const [usual] = useState(usualAgent)
  // The function itself is passed, so one name is drawn per opening and not one per render.
  const [branch, setBranch] = useState(randomWorkspaceBranch)
  // Null means that nobody has chosen yet. Until then the base follows bases.usual, also when that
  // arrives or changes later; a choice by hand then stays.
  const [chosenBase, setBase] = useState<string | null>(null)
  const [wanted, setWanted] = useState<readonly WantedAgent[]>([usual])
  const field = useRef<HTMLInputElement>(null)
  // Ties the submit button to the form, since the dialog draws its actions outside the form
  // element.
  const formId = useId()

  const base = chosenBase ?? bases.usual
  const isFixed = isUnderWay(step)
  // A branch of spaces alone doesn't count. 'failed' is allowed so that the person can try again.
  const canCreate = branch.trim() !== '' && (step.kind === 'form' || step.kind === 'failed')

  function create(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // Enter in the branch field submits as well, so the button's own state isn't enough to hold
    // off a second creation.
    if (!canCreate) return
    // The usual agent is preselected before it is known whether it can run here, and one may have
    // left the list since. With wanted ['x'] and no runnable agents nothing remains, and the app's
    // own agent begins alone. The id null always passes.
    const runnable = wanted.filter(({ id }) => id === null || agents.some((agent) => agent.id === id))
    const begins = runnable.length > 0 ? runnable : [{ id: null, model: null, level: null }]
    void flow.go(() => {
      // Set before the creation starts, so the fields lock at once and canCreate turns false.
      flow.setStep({ kind: 'creating' })
      return createWorkspaces(needs, { branch, base, agents: begins, usual })
    })
  }

  // The fields stay visible while creating and after a failure; the setup steps replace them.
  const hasForm = ['form', 'creating', 'failed'].includes(step.kind)
  return (
    <ModalDialog
      open
      onOpenChange={flow.change}
      title={translate('workspace.new')}
      description={translate('workspace.new_detail', { folder: folderLabel(state.workspace, state.scratchFolder) })}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        setupActions(flow) ?? (
          <>
            <Button variant="ghost" disabled={isFixed} onClick={onClose}>
              {translate('action.close')}
            </Button>
            <Button
              type="submit"
              form={formId}
              variant="primary"
              disabled={!branch.trim()}
              loading={isFixed}
              data-workspace-create=""
            >
              {translate('workspace.create')}
            </Button>
          </>
        )
      }
    >
      <form id={formId} className={styles.form} onSubmit={create} data-new-workspace={step.kind} aria-live="polite">
        {hasForm && (
          <div className={styles.from}>
            <TextField
              ref={field}
              label={translate('workspace.branch')}
              mono
              value={branch}
              onValueChange={setBranch}
              // Disabled it would lose the focus, and whoever writes would have to find it again.
              readOnly={isFixed}
              spellCheck={false}
              autoComplete="off"
              data-workspace-branch=""
            />
            {bases.options.length > 0 && (
              <div className={fields.field}>
                <span className={fields.label} aria-hidden>
                  {translate('workspace.base_branch')}
                </span>
                <Select
                  label={translate('workspace.base_branch')}
                  value={base}
                  options={bases.options.map((name) => ({ value: name, label: name }))}
                  onValueChange={setBase}
                  disabled={isFixed}
                  data-workspace-base=""
                />
              </div>
            )}
          </div>
        )}
        {hasForm && agents.length > 0 && (
          <AgentChoices
            agents={agents}
            wanted={wanted}
            folder={state.workspace ?? state.scratchFolder ?? null}
            disabled={isFixed}
            onChange={setWanted}
          />
        )}
        <SetupStepView step={step} />
      </form>
    </ModalDialog>
  )
}
