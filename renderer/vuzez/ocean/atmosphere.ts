/** What the water tells of the open conversation. */
import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'

/** "home" where a conversation begins, "deep" in one. */
export type AtmosphereSurface = 'home' | 'deep'
export type AtmospherePhase = 'home' | 'reading' | 'working' | 'group' | 'attention' | 'failed' | 'breath'

/** How the conversation is doing, the most urgent first; "quiet" is all the rest. */
type Mood = 'attention' | 'group' | 'working' | 'failed' | 'quiet'

/**
 * Being asked comes before work: a running turn with an approval waiting gives `attention`, not
 * `working`. During a turn, one agent that runs or starts makes it a `group`.
 */
export function moodOf({ view, state }: Pick<ConversationHandle, 'view' | 'state'>): Mood {
  if (view.needsYou || view.approvals.length > 0) return 'attention'
  if (state.activeTurnId !== null) {
    return view.agents.some((agent) => agent.state === 'running' || agent.state === 'starting') ? 'group' : 'working'
  }
  // Reached only when no turn is active, so an earlier failure doesn't show while new work is
  // going on.
  return view.outcome?.kind === 'failed' ? 'failed' : 'quiet'
}

/** As far as the list knows. */
export function moodOfRow(row: Pick<RosterRow, 'row' | 'needId' | 'ended'> | undefined): Mood {
  // The list knows nothing of agents, so this never gives `group`. Without a row the mood is
  // `quiet`.
  if (row?.row.state === 'needs_you' || row?.needId) return 'attention'
  if (row?.row.state === 'running') return 'working'
  return row?.ended?.failed ? 'failed' : 'quiet'
}

const isEmpty = ({ view, state }: ConversationHandle) =>
  view.transcript.length === 0 && state.turns.size === 0 && state.activeTurnId === null

/**
 * The opened conversation is believed first, the list only while there is nothing from it. A
 * replay is `quiet` whatever happens in it.
 */
function useMood(): Mood {
  const replay = useApp(({ replay }) => replay)
  const mood = useConversationPart(moodOf)
  const listed = useApp(({ activeId, conversations }) => moodOfRow(conversations.find(({ id }) => id === activeId)))
  return replay ? 'quiet' : (mood ?? listed)
}

const BREATH_WINDOW_MS = 1400

/** The light swells once when work has ended well: in which conversation. */
const breath = createStore<{ id: string | null }>(() => ({ id: null }))

/** Opens and closes it, for everybody in the window. */
export function useBreathing(): void {
  const activeId = useApp(({ activeId }) => activeId)
  const mood = useMood()
  const isStill = useVuzezStillOrReducedMotion()
  // What the last run of the effect saw, kept without causing a render.
  const before = useRef({ activeId, mood })

  useEffect(() => {
    const { current: last } = before
    // Noted before the return below, so each change is judged once. `working` to `quiet` lets the
    // light swell; `working` to `failed` to `quiet` doesn't, and neither does moving to another
    // conversation.
    before.current = { activeId, mood }
    const hasWorked = last.mood === 'working' || last.mood === 'group'
    if (isStill || mood !== 'quiet' || last.activeId !== activeId || !hasWorked) return
    breath.setState({ id: activeId })
    const end = () => breath.setState({ id: null })
    const timer = setTimeout(end, BREATH_WINDOW_MS)
    // A new mood or another conversation closes the breath early, and the old timer can't cut a
    // later one short.
    return () => {
      clearTimeout(timer)
      end()
    }
  }, [activeId, mood, isStill])
}

interface OceanAtmosphere {
  surface: AtmosphereSurface
  phase: AtmospherePhase
}

/** `covered`: something lies over the conversation. */
export function useOceanAtmosphere(covered = false): OceanAtmosphere {
  const activeId = useApp(({ activeId }) => activeId)
  const mood = useMood()
  // `===` binds tighter than `??`: without a conversation to look at, it is a beginning only if
  // none is active.
  const isBeginning = useConversationPart(isEmpty) ?? activeId === null
  // Without the check for null, a window with no active conversation would match the resting store
  // and seem to breathe.
  const isBreathing = useStore(breath, ({ id }) => id !== null && id === activeId)
  const surface = isBeginning && !covered ? 'home' : 'deep'
  const resting = surface === 'home' ? 'home' : 'reading'
  // A mood hides the breath, and the breath hides the resting phase. An empty conversation that is
  // covered rests as `reading`.
  return { surface, phase: mood !== 'quiet' ? mood : isBreathing ? 'breath' : resting }
}
