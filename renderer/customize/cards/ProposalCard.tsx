/** A specialist that the agent proposes. The person sees what it would be told before it is there. */
import { type ReactNode, useContext, useState } from 'react'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { HostContext } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { ProposalCard as Card } from '#renderer/transcript/cardRecords/cards.ts'
import { openVuzezHome } from '#renderer/vuzez/crew/homes.ts'
import { splitModelChoice } from '#renderer/vuzez/crew/registry.ts'
import { saveSpecialist, withAccountSelf } from '#renderer/vuzez/crew/sync.ts'
import { useHomeNeeds } from '#renderer/vuzez/crew/useHomeNeeds.ts'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import { CardFrame } from './CardFrame.tsx'
import styles from './cards.module.css'

/**
 * Names are compared without outer spaces or case, so ` Medic ` and `medic` are the same.
 */
const nameOf = (name: string) => name.trim().toLowerCase()

/**
 * Goes from proposal to specialist: `create` saves it, the crew then contains it, and the card
 * offers to open it in place of creating it. The instructions are shown in full until then.
 */
export function ProposalCard({ card }: { card: Card }): ReactNode {
  useLocale()
  // The host itself is kept, not a piece of its state, so `create` can read the state as it is
  // when pressed. The card must stand inside a `HostContext`.
  const host = useContext(HostContext)!
  const toasts = useToastManager()
  const homeNeeds = useHomeNeeds()
  const { crew, error } = useCrew()
  const { kind, name, purpose, color, suggestedAgent, suggestedTriggers } = card
  // Without instructions, name and purpose make a short one: `Medic: Mends checks`.
  const instructions = card.instructions ?? `${name}: ${purpose}`
  // Made once per mount. A second try after a failed save goes out under the same id, not as
  // another specialist.
  const [id] = useState(() => crypto.randomUUID())
  const [isBusy, setBusy] = useState(false)
  const [isDismissed, dismiss] = useState(false)
  // The id comes first, so the one made here is found even if it has been renamed or shares its
  // name. The name then finds one made earlier, for instance before the card was mounted again,
  // and keeps the person from creating it twice.
  const member =
    crew.ossels.find((one) => one.id === id) ?? crew.ossels.find((one) => nameOf(one.name) === nameOf(name))
  // Kept in this component alone, so a dismissed proposal is back once the card is mounted anew.
  // It comes after the hooks, which must run on each render.
  if (isDismissed) return null

  async function create() {
    setBusy(true)
    const view = host.getState()
    const brain = splitModelChoice(suggestedAgent ?? '', view.state.engine.version ?? null)
    // The model choice is spread last, so its fields would win over any of the same name before
    // it.
    const one = { id, name, purpose, color, instructions, ...brain }
    const outcome = await saveSpecialist(view, await withAccountSelf(view, one), null)
    setBusy(false)
    // A save that still waits counts as made, and the toast says so. The button to open the
    // specialist doesn't depend on this but on the crew.
    const isSaved = outcome === 'done' || outcome === 'waiting'
    toasts.add({ title: translateLive(isSaved ? 'crew.created' : 'crew.save_failed', { name }) })
  }
  // Asks for what `openVuzezHome` needs at the moment of the press, and speaks up only if opening
  // fails.
  async function open(member: VuzezIdentity) {
    if (!(await openVuzezHome(homeNeeds(), member))) toasts.add({ title: translateLive('actions.not_done') })
  }
  // A missing agent is dropped, so a proposal with just the trigger `CI` shows a single chip.
  const facts = [suggestedAgent, ...suggestedTriggers].filter((fact) => fact !== null)
  return (
    <CardFrame
      {...{ kind, name }}
      source={
        <>
          <VuzezMark size={16} color={color} />
          {translate('vuzez_card.proposal')}
        </>
      }
    >
      <h4>{name}</h4>
      <p>{purpose}</p>
      {facts.length > 0 && (
        <p className={styles.scopes}>
          {facts.map((fact) => (
            <Chip key={fact} tone="muted">
              {fact}
            </Chip>
          ))}
        </p>
      )}
      {!member && <div className={styles.text}>{instructions}</div>}
      <div className={styles.actions}>
        {member ? (
          <Button variant="primary" onClick={() => void open(member)} data-vuzez-card-open={member.id}>
            {translate('vuzez_card.open_vuzez')}
          </Button>
        ) : (
          <>
            <Button loading={isBusy} disabled={error} onClick={() => void create()} data-vuzez-card-adopt={name}>
              {translate('vuzez_card.create_vuzez')}
            </Button>
            <Button variant="ghost" onClick={() => dismiss(true)} data-vuzez-card-dismiss={name}>
              {translate('vuzez_card.not_now')}
            </Button>
          </>
        )}
      </div>
    </CardFrame>
  )
}
