/*
 * Shows how many people a shared conversation has, or how many of them are present, above a list
 * that starts folded. It needs both the count from the view and the people from the state, and is
 * gone without either.
 */
import type { ReactNode } from 'react'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { GroupPeopleList } from '#renderer/sidebar/people/GroupPeopleList.tsx'
import { usePresentPeople } from '#renderer/sidebar/people/presence.ts'
import { OverviewSection } from './OverviewSection.tsx'

/** Who takes part in a shared conversation. */
export function PeopleSection(): ReactNode {
  const count = useConversationPart(({ view }) => view.overview.sections.people?.count ?? 0)
  const people = useConversationPart(({ state }) => state.people)
  const present = usePresentPeople(useConversationPart(({ meta }) => meta.conversationId))
  if (!count || !people) return null
  // Those present who aren't among the conversation's people don't count: a, b and x present with
  // a, b and c taking part makes 2. At 0 the heading falls back to the full count.
  const here = present.filter(({ id }) => people.has(id)).length
  return (
    <OverviewSection
      id="people"
      title={translate('overview.people')}
      aside={here ? translatePlural('people.here', here) : translatePlural('people.count', count)}
      startsOpen={false}
    >
      <GroupPeopleList />
    </OverviewSection>
  )
}
