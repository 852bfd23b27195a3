/*
 * Turns the presence of the open conversation into one sentence about who is typing.
 * `presenceSummary` picks the typing names out of the present people, and `wordsFor` chooses the
 * sentence by how many there are. The paragraph stays in the page when it is empty, so that screen
 * readers notice the live region change.
 */
import type { ReactNode } from 'react'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { presenceSummary } from '#renderer/foundation/thread/presence.ts'
import styles from './people.module.css'
import { usePresentPeople } from './presence.ts'

/** Who else is writing just now. */
export function GroupTypingLine(): ReactNode {
  useLocale()
  const present = usePresentPeople(useConversationPart(({ meta }) => meta.conversationId))
  const people = useConversationPart(({ state }) => state.people)
  const me = useConversationPart(({ state }) => state.me)
  const { typing } = presenceSummary(present, { people: people ?? new Map(), me })
  return (
    <p aria-live="polite" className={styles.typing} data-typing={typing.join(',') || undefined}>
      {wordsFor(typing)}
    </p>
  )
}

/**
 * Two names are spelled out, but a third lands in `others` and switches to a sentence without
 * names.
 */
function wordsFor([a, b, ...others]: readonly string[]): string {
  if (!a) return ''
  if (!b) return translate('people.typing', { name: a })
  return others.length ? translate('groups.typing_many') : translate('groups.typing_two', { a, b })
}
