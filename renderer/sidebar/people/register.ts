/*
 * Puts the components that deal with a conversation's people into their slots and adds the group
 * actions to the shared registry. All of it happens while the module is imported, so the import
 * itself is what counts. The components' own modules load through the dynamic imports given to
 * `lazyPart`.
 */
import * as view from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { InvitesInbox } from '#renderer/sidebar/slots.ts'
import { groupActions } from './actions.ts'

fill(
  view.ConversationPeople,
  lazyPart(async () => (await import('./ConversationPeople.tsx')).ConversationPeople),
)
fill(
  view.GroupPeopleActions,
  lazyPart(async () => (await import('./GroupPeopleActions.tsx')).GroupPeopleActions),
)
fill(
  view.GroupTypingLine,
  lazyPart(async () => (await import('./GroupTypingLine.tsx')).GroupTypingLine),
)
fill(
  InvitesInbox,
  lazyPart(async () => (await import('./InvitesInbox.tsx')).InvitesInbox),
)
addActions(groupActions)
