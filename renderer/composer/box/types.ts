/** What a composer is told by the view that shows it, and what it offers in return. */
import type { ReactNode, Ref } from 'react'
import type { MessageImage } from '#core/records/images.ts'
import type { ComposerHandle } from '#renderer/foundation/kept/composer.ts'
import type { ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import type { EngineDefaults } from '#renderer/foundation/state/window/defaults.ts'

/** How others put words into a composer. It belongs to one draft: another conversation or person has another. */
export interface ComposerApi extends ComposerHandle {
  /** Whether a tool of this computer may be named in the message now. */
  acceptsLocalTool(): boolean
  /** A message that wasn't sent comes back, before whatever was written since. */
  restore(text: string, images: readonly MessageImage[]): void
}

export interface ComposerProps {
  /** While no turn runs. */
  placeholder: string
  /**
   * Sends, or queues while a turn runs. The composer empties the draft when the answer is ok. `isAwaited` tells at any time
   * whether the person still waits there.
   */
  send(
    message: string,
    images: MessageImage[],
    draft: PreparedDraft,
    isAwaited: () => boolean,
  ): Promise<ComposerResult> | ComposerResult
  /** Steers the running turn. A steer that becomes a message goes under the draft's key. */
  steer?: ((message: string, draft: PreparedDraft) => Promise<ComposerResult> | ComposerResult) | null
  /** Enter on an empty draft; `isPrimary` is false for the alternate key. True: it was used. */
  onEmptyEnter?: ((isPrimary: boolean) => boolean) | null
  running?: boolean
  onStop?: (() => void) | null
  stopping?: boolean
  /** Something else waits for a key than the turn that runs: Escape on an empty draft leads there, and stops nothing. */
  onEscape?: (() => void) | null
  /** What the model chip shows. */
  model?: EngineDefaults | null
  showModel?: boolean
  agents?: boolean
  disabled?: boolean
  /** Why it is disabled. Null: that only takes a moment. */
  objection?: string | null
  allowDraftWhileDisabled?: boolean
  /** Files and images may be added. */
  attach?: boolean
  conversationId?: string
  /** Names the draft of a composer without a conversation. */
  draftKey?: string
  /** The conversation that this draft begins will run on a cloud computer. */
  cloudTarget?: boolean
  /** A row above the field. */
  row?: ReactNode
  rowLabel?: string
  rowCalm?: boolean
  apiRef?: Ref<ComposerApi>
}
