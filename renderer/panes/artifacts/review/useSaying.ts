/** How words about an artifact reach the agent: as a message, or through the draft when none can be sent. */
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import { composerStore, draftScope, flushDraft, rewritten, written } from '#renderer/foundation/kept/drafts.ts'
import { personWaits } from '#renderer/foundation/page/personWaits.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { type Feedback, type FeedbackResult, useFeedback } from '#renderer/review/feedback/sendFeedback.ts'

/** What becomes of a draft that is in the way. */
export type Meeting = 'append' | 'confirm' | 'replace'

/** `asks`: nothing was sent or written, because the draft would have to go. */
export type Said = FeedbackResult | { ok: false; message: null; asks: true }

export interface Saying extends Pick<Feedback, 'find'> {
  /** The same words go under the same key until they have arrived. */
  say(text: string, meeting: Meeting, key?: OperationKey): Promise<Said>
}

/** Of words that may be on their way. They outlive the form in which they were written, as its words do. */
const keys = new Map<string, OperationKey>()

/** Null while no conversation is open. */
export function useSaying(): Saying | null {
  const feedback = useFeedback()
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const toasts = useToastManager()
  if (!feedback) return null
  const { conversation, send, find } = feedback

  function tell(key: 'artifacts.feedback_sent' | 'artifacts.added_to_draft'): FeedbackResult {
    toasts.add({ title: translate(key) })
    return { ok: true }
  }

  async function deliverToConversation(text: string, meeting: Meeting, key: OperationKey): Promise<Said> {
    const stillWaits = personWaits()
    const result = await send(text, key)
    if (result.ok) return tell('artifacts.feedback_sent')
    if (result.message === null) return result
    const found = await find(key)
    if (found === 'arrived') return tell('artifacts.feedback_sent')

    const scope = draftScope(person, conversation)
    await flushDraft(scope)
    const draft = composerStore(scope)
    const there = written(draft.getState())
    const isFree = isEmptyDraft(there) && !draft.getState().sending
    // Under its own key it can't arrive twice. Joined with other words it would lose that.
    if (found === 'unknown' && !isFree) return { ok: false, message: translate('composer.unconfirmed') }
    if (!isFree && meeting === 'confirm') return { ok: false, message: null, asks: true }
    const before = meeting === 'replace' ? '' : there.text.trim()
    draft.setState((state) => ({
      ...rewritten(state, { text: before ? `${before}\n\n${text}` : text }),
      ...(found === 'unknown' && { operationKey: key }),
    }))
    if (stillWaits()) activeComposer()?.focus()
    return tell('artifacts.added_to_draft')
  }

  return {
    find,
    async say(text, meeting, known) {
      const words = `${conversation} ${text}`
      const key = known ?? keys.get(words) ?? newOperationKey()
      keys.set(words, key)
      const said = await deliverToConversation(text, meeting, key)
      if (said.ok) keys.delete(words)
      return said
    },
  }
}
