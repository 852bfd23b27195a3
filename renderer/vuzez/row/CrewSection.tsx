/** The Vuzez's place in the sidebar, with those who work beside it. */
import { type ReactNode, useState } from 'react'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { PopoverContentPart, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { LIST_SHEET_SNAP_POINTS } from '#renderer/kit/popup/presentation.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { handsFocusTo } from '#renderer/shell/stores/focus.ts'
import { sessionRowStyles } from '#renderer/sidebar/styles.ts'
import { stateOfAgent } from '#renderer/transcript/agents/buckets.ts'
import { openVuzezHome } from '#renderer/vuzez/crew/homes.ts'
import { type CrewState, isLive } from '#renderer/vuzez/crew/status.ts'
import { useHomeNeeds } from '#renderer/vuzez/crew/useHomeNeeds.ts'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import { CrewList } from './CrewList.tsx'
import styles from './crew.module.css'
import { type AgentAtWork, useCrewAtWork } from './useCrewAtWork.ts'
import { VuzezNavButton } from './VuzezNavButton.tsx'

/** The rest of them stands in the list. */
const mostShortcuts = 3

/** A button goes when somebody has ended their work. */
const handsFocusToVuzez = handsFocusTo('[data-sidebar-vuzez-section]', '[data-vuzez-row] button')

/**
 * Everybody goes into the list behind the toggle, and the first few who are live get a button
 * below the row as well. Both ways lead through openSpecialist and openAgent, so the open state of
 * the list is held here, where either can close it. With no specialists and no agents there is
 * neither toggle nor list of shortcuts, and just the Vuzez's own button is left.
 */
export function CrewSection({ onNavigate }: { onNavigate(): void }): ReactNode {
  useLocale()
  const { specialists, agents } = useCrewAtWork()
  const openResumed = useApp(({ openResumed }) => openResumed)
  const toasts = useToastManager()
  const homeNeeds = useHomeNeeds()
  const [isOpen, setOpen] = useState(false)

  // The list closes and onNavigate runs before the home is awaited, so the sidebar answers the
  // press without waiting for the outcome. A falsy outcome is told in a toast, since by then the
  // list is gone.
  async function openSpecialist(one: VuzezIdentity) {
    setOpen(false)
    onNavigate()
    if (!(await openVuzezHome(homeNeeds(), one))) toasts.add({ title: translateLive('actions.not_done') })
  }
  function openAgent({ threadId, title }: AgentAtWork) {
    // Without a thread there is nowhere to go, so the press ends before anything closes: the list
    // stays open and onNavigate isn't called.
    if (!threadId) return
    setOpen(false)
    onNavigate()
    openResumed(threadId, title)
  }

  // One entry per specialist and per agent, whatever their state, so the length doubles as the
  // number on the toggle: two specialists and seven agents give +9. Agents have states of their
  // own, which stateOfAgent turns into those of the crew so that both can be compared below.
  const states = [...specialists.map(({ state }) => state), ...agents.map(({ state }) => stateOfAgent[state])]
  // One who needs the person outweighs any number who are running. Where there is neither, as with
  // ready, resting or blocked ones alone, the tone is null and the toggle shows its number without
  // a dot.
  const tone = states.includes('needs-you') ? 'attention' : states.includes('running') ? 'live' : null
  // Both kinds are brought into one shape, specialists first, and that order decides who gets a
  // shortcut when there are too many. The prefix keeps a specialist's key apart from the agents'
  // keys, as they become React keys in the same list.
  const live = [
    ...specialists.map(({ one, state }) => ({
      ...{ key: `specialist:${one.id}`, title: one.name, state, color: one.color },
      open: () => void openSpecialist(one),
    })),
    ...agents.map((agent) => ({
      ...{ key: agent.key, title: agent.title, state: stateOfAgent[agent.state], color: undefined },
      open: () => openAgent(agent),
    })),
  ]
  // Filtering comes before cutting, so those who rest don't use up a place. With one live
  // specialist and four live agents, the specialist and the first two agents are shown.
  const shortcuts = live.filter(({ state }) => isLive(state)).slice(0, mostShortcuts)

  return (
    <div data-sidebar-vuzez-section="">
      <div className={styles.line} data-vuzez-row="">
        <VuzezNavButton collapsed={false} />
        {states.length > 0 && (
          <PopoverRoot open={isOpen} onOpenChange={setOpen} presentation="auto">
            <PopoverTrigger
              ref={handsFocusToVuzez}
              className={styles.toggle}
              aria-label={`${translate('crew.identities')} +${formatNumber(states.length)}`}
              data-sidebar-crew-toggle=""
            >
              {tone && <i data-tone={tone} />}+{formatNumber(states.length)}
            </PopoverTrigger>
            <PopoverContentPart
              className={joinClasses(classes.overlay, classes.anchored, 'scroll', styles.roster)}
              aria-label={translate('crew.identities')}
              side="bottom"
              align="end"
              sideOffset={6}
              snapPoints={LIST_SHEET_SNAP_POINTS}
            >
              <CrewList
                {...{ specialists, agents, onNavigate }}
                onLeave={() => setOpen(false)}
                onSpecialist={(one) => void openSpecialist(one)}
                onAgent={openAgent}
              />
            </PopoverContentPart>
          </PopoverRoot>
        )}
      </div>
      {shortcuts.length > 0 && (
        <ul aria-label={translate('crew.identities')} data-sidebar-live-crew="">
          {shortcuts.map(({ key, ...shortcut }) => (
            <li key={key}>
              <Shortcut {...shortcut} />
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}

interface ShortcutProps {
  title: string
  state: CrewState
  /** Of a specialist. */
  color: string | undefined
  open(): void
}

/**
 * Shortcut looks up its word here by state, so a new CrewState needs an entry too.
 */
const stateWords = {
  running: 'state.running',
  'needs-you': 'state.needs_you',
  blocked: 'state.blocked',
  ready: 'state.ready',
  resting: 'state.resting',
} as const

/**
 * The button can vanish while it has the focus, when its owner is no longer live; the ref then
 * hands the focus to the Vuzez's button. Agents come without a color and so get no mark before
 * their title.
 */
const Shortcut = ({ title, state, color, open }: ShortcutProps) => (
  <button
    ref={handsFocusToVuzez}
    type="button"
    className={joinClasses(sessionRowStyles.row, styles.shortcut)}
    title={title}
    onClick={open}
    data-ring="inside"
  >
    {color && <VuzezMark size={14} color={color} />}
    <span className={joinClasses('cut', sessionRowStyles.label)}>{title}</span>
    <span className={sessionRowStyles.end}>
      <StatusLine state={state} word={translate(stateWords[state])} markOnly size={9} />
    </span>
  </button>
)
