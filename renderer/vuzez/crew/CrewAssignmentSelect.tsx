/*
 * Lets a person choose which specialist of the crew one agent of the open conversation works as,
 * or none. The conversation and the agent together make the key of the assignment: the shown value
 * is looked up through it, and a choice is written back under it through `update`. The picker
 * stays disabled until the crew can be read and both halves of the key are there.
 */
import { type ReactNode, useId } from 'react'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import { vuzezAssignmentKey } from '#renderer/foundation/notices/crewTypes.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import type { AgentView } from '#renderer/foundation/thread/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import styles from './assignment.module.css'
import { assignVuzezIdentity } from './registry.ts'

/** Stands for no one: a choice can't be empty. */
const nobody = '__nobody'

/** In whose name an agent works. It goes on as before: only what it is called changes. */
export function CrewAssignmentSelect({ agent: { agentId } }: { agent: Pick<AgentView, 'agentId'> }): ReactNode {
  useLocale()
  const hintId = useId()
  const conversation = useApp(({ activeId }) => activeId)
  const toasts = useToastManager()
  const { crew, error, update } = useCrew()
  // While either id is missing this key is only a filler: the select is disabled then, so no
  // choice is stored under it.
  const key = vuzezAssignmentKey(conversation ?? '', agentId ?? '')
  // An assignment to somebody who is no longer in the crew finds nothing here and is shown as
  // nobody.
  const assigned = crew.ossels.find(({ id }) => id === crew.assignments[key])

  function assign(id: string) {
    // The marker for nobody becomes null again before it reaches the crew, so it is never stored
    // as an id.
    const isSaved = update((crew) => assignVuzezIdentity(crew, key, id === nobody ? null : id))
    if (!isSaved) toasts.add({ title: translateLive('crew.save_failed') })
  }

  const label = translate('crew.assignment')
  // A read error goes before all else. `||` lets a blank purpose fall back to the general hint
  // too, which `??` would not.
  const hint = error
    ? translate('crew.read_failed')
    : agentId
      ? assigned?.purpose || translate('crew.assignment_hint')
      : translate('crew.starting')
  return (
    <div className={styles.assignment}>
      <span aria-hidden>{label}</span>
      <Select
        label={label}
        aria-describedby={hintId}
        presentation="auto"
        value={assigned?.id ?? nobody}
        disabled={error || conversation === null || !agentId}
        options={[
          { value: nobody, label: translate('crew.unassigned') },
          ...crew.ossels.map(({ id, name, purpose }) => ({
            value: id,
            label: name,
            ...(purpose && { detail: purpose }),
          })),
        ]}
        onValueChange={assign}
      />
      <p id={hintId}>{hint}</p>
    </div>
  )
}
