/** What a conversation's view shows of folders above it. Each reads the open conversation by itself. */
import type { ReactNode } from 'react'
import type { CrewRegistry, VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { AppActions } from '#renderer/foundation/state/window/types.ts'
import type { CommandOutcome, TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

// The water behind it ----------------------------------------------------------------------------------------------------

export const useOceanAtmosphere = slot((): { surface: string; phase: string } | null => null)

// The header -------------------------------------------------------------------------------------------------------------

export const BranchPill = componentSlot<{ threadId: string; activeId: string; workspace: string | null }>()
export const ConversationPeople = componentSlot<{ canSend: boolean }>()
export const GroupPeopleActions = componentSlot()

interface Place {
  environment: string | null
  branch: string | null
}

/** A hook: the environment of a cloud computer, else its name; and the branch that is checked out there. */
export const useComputerPlace = slot((_computerId: string | null): Place | null => null)

interface Recycling extends HostView {
  /** Null for the Vuzez itself. */
  member: VuzezIdentity | null
  app: Pick<AppActions, 'openResumed' | 'adopt' | 'setHome' | 'waiting' | 'hasEngine'>
  updateCrew(change: (crew: CrewRegistry) => CrewRegistry): boolean
}

/** Gives a Vuzez a new home conversation. Answers what to tell the person. */
export const recycleVuzezHome = slot(async (_recycling: Recycling): Promise<TextKey | null> => null)

// Around the transcript --------------------------------------------------------------------------------------------------

type Rows = readonly TranscriptEntry[]

export const VoiceTaskCard = componentSlot<{ threadId: string; workspace: string | null }>()
export const SynthesizedVuzezCards = componentSlot<{ transcript: Rows; artifacts: readonly object[] }>()
export const GroupTypingLine = componentSlot()

// The footer -------------------------------------------------------------------------------------------------------------

export type BuildPosture = 'ask' | 'accept_edits' | 'auto_review'

export const NextStepBox = componentSlot<{ recap: string; children: ReactNode }>()
export const PlanBuildChoices = componentSlot<{
  busy: boolean
  onBuild(posture: BuildPosture): void
  onKeepPlanning(): void
  onInspect(): void
}>()

/** Leaves plan mode with that posture and sends; when that fails, the thread is back in plan mode. */
export const buildFromPlan = slot(
  async (
    _api: HostView['api'],
    _threadId: string,
    _posture: BuildPosture,
    _send: () => Promise<CommandOutcome>,
  ): Promise<{ ok: boolean; message?: string | null }> => ({ ok: false }),
)
