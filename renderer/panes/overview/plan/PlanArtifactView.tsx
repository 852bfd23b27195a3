/** A plan with its versions. Every step takes a note; the notes go out as one message. */
import { type ReactNode, useState } from 'react'
import type { BuildPosture } from '#renderer/composer/view/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { StepMark } from '#renderer/panes/overview/tasks/TaskList.tsx'
import { PlanBuildChoices } from './PlanBuildChoices.tsx'
import styles from './plan.module.css'
import type { PlanArtifact, ThreadPlan } from './planArtifact.ts'
import { notesMessage, usePlanNotes } from './planNotes.ts'

interface PlanArtifactViewProps {
  threadId: string
  artifact: PlanArtifact
  busy?: boolean
  onBuild?: ((posture: BuildPosture) => void) | undefined
  onKeepPlanning?: () => void
  /** Answers whether they have arrived. */
  onSendNotes?: ((text: string) => Promise<boolean>) | undefined
}

/**
 * Stands for the plan as it is now in `chosen`, and is also the place of its notes when the
 * artifact has no `currentId`.
 */
const CURRENT = 'current'

export function PlanArtifactView({ artifact, ...props }: PlanArtifactViewProps): ReactNode {
  const { current, currentId, revisions } = artifact
  const [chosen, setChosen] = useState(CURRENT)
  // A newer artifact may no longer list the chosen revision. The lookup then finds nothing, and
  // the view falls back to the current plan.
  const earlier = revisions.find(({ revision }) => revision === chosen)
  // With no current plan the last revision is shown. It doesn't count as an earlier one, so
  // building from it is still offered.
  const plan = earlier?.plan ?? current ?? revisions.at(-1)?.plan
  if (!plan) return null
  // What the switch marks as selected, whereas `place` says where the notes are kept. With nothing
  // chosen and a `currentId` of "c" these are "current" and "c".
  const revision = earlier ? chosen : CURRENT
  // What one writes on stays in view when there is a newer one.
  const place = earlier ? chosen : (currentId ?? CURRENT)
  const marked = (value: string, label: string) => ({ value, label: <span data-plan-reopen={value}>{label}</span> })
  const options = [
    { value: CURRENT, label: translate('plan.current') },
    ...revisions.map(({ revision }, at) => marked(revision, translate('plan.revision', { n: formatNumber(at + 1) }))),
  ]
  // The key of the text joins place and title. It stays the same when the plan moves from current
  // to a listed revision, so the inputs aren't rebuilt and the one being typed in keeps its focus.
  return (
    <div className={styles.plan} data-plan-artifact="" data-plan-revision={revision}>
      {revisions.length > 0 && (
        <SegmentedControl
          aria-label={translate('plan.revisions')}
          value={revision}
          options={options}
          onValueChange={setChosen}
        />
      )}
      <PlanText
        key={`${place} ${plan.title}`}
        {...props}
        {...{ plan, place }}
        isEarlier={earlier !== undefined}
        onWrite={() => setChosen(place)}
        onSent={() => setChosen(CURRENT)}
      />
    </div>
  )
}

interface PlanTextProps extends Omit<PlanArtifactViewProps, 'artifact'> {
  plan: ThreadPlan
  /** The revision that its notes belong to. */
  place: string
  isEarlier: boolean
  onWrite(): void
  onSent(): void
}

function PlanText({ plan, place, isEarlier, threadId, busy = false, onWrite, onSent, ...props }: PlanTextProps) {
  const { onBuild, onKeepPlanning, onSendNotes } = props
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const { notes, write, remove } = usePlanNotes({ person, threadId, revision: place, title: plan.title })
  // Goes by the steps of the plan, so blank notes and those past the last step don't count. It can
  // be null, and the send button absent, while `notes` has entries.
  const message = notesMessage(plan, notes)

  // `notes` is what was there in the render of the click, the same that `text` was made from. A
  // note changed while waiting differs from it and so survives `remove`. If the answer is false,
  // the notes and the chosen revision stay as they are.
  async function send(text: string) {
    if (!(await onSendNotes?.(text))) return
    remove(notes)
    onSent()
  }
  return (
    <>
      {plan.title && <h3 dir="auto">{plan.title}</h3>}
      {plan.objective && <p dir="auto">{plan.objective}</p>}
      {plan.recommendedApproach && (
        <p dir="auto" className={styles.muted}>
          {plan.recommendedApproach}
        </p>
      )}
      <ol className={styles.steps}>
        {plan.steps.map(({ step, status }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a step is known by its place
          <li key={at} data-plan-step={at + 1} data-status={status}>
            <StepMark status={status} />
            <span dir="auto">{step}</span>
            <input
              dir="auto"
              value={notes[at] ?? ''}
              placeholder={translate('plan.note')}
              aria-label={`${translate('plan.note')}: ${step}`}
              className={styles.note}
              onChange={({ target }) => {
                // Pins the view to this place. For a current plan with the id "c", `chosen`
                // becomes "c", which matches nothing until a newer plan turns "c" into a revision;
                // from then on this lookup keeps the text on screen.
                onWrite()
                write(at, target.value)
              }}
            />
          </li>
        ))}
      </ol>
      {onSendNotes && message !== null && (
        <Button className={styles.send} disabled={busy} focusableWhenDisabled onClick={() => void send(message)}>
          {translate('plan.send_notes')}
        </Button>
      )}
      {onBuild &&
        (isEarlier ? (
          <p className={styles.muted}>{translate('plan.reopened')}</p>
        ) : (
          <PlanBuildChoices {...{ busy, onBuild, onKeepPlanning }} />
        ))}
    </>
  )
}
