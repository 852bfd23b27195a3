/*
 * Offers two commands, one to continue a conversation in the cloud and one to bring it back. Both
 * go through ask, which opens the overview and stores a request that the row there turns into an
 * open sheet. Whether a command is offered is decided from the known placement, the conversation's
 * own record and the places snapshot.
 */
import { placementOf } from '#renderer/foundation/cloud/placement.ts'
import { getPlacesSnapshot } from '#renderer/foundation/cloud/stores.ts'
import type { Action, CommandContext } from '#renderer/shell/actions/types.ts'
import { openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { canTake, openMoveSheet } from './moveSheet.ts'

/** The overview has the row that shows the sheet. */
function ask({ conversation, openPane }: CommandContext, to: 'cloud' | 'this-mac') {
  if (!conversation) return
  // Without a known environment that can take it there is nothing to choose, so the sheet for a
  // new one opens instead.
  if (to === 'cloud' && !getPlacesSnapshot().cloud?.some(canTake)) return openEnvironmentsSheet('new')
  openPane('overview')
  openMoveSheet(conversation.id, to)
}

/** What the cloud has is there, whether or not the overview has asked about it. */
function canComeBack(context: CommandContext) {
  const placement = placed(context)
  // A known placement decides alone; the conversation's record is asked only without one.
  if (placement) return placement.state === 'moved' && !placement.shared
  const meta = context.conversation?.meta
  const isAlone = meta?.role === 'owner' && !meta.membershipRevision
  return isAlone && meta.conversationId !== null && getPlacesSnapshot().placement
}

const placed = ({ conversation }: CommandContext) => placementOf(conversation?.id ?? null)

export const placementActions: readonly Action<'app'>[] = [
  {
    on: ['app'],
    id: 'placement.continue',
    label: 'placement.action.continue',
    group: 1,
    when: (context) =>
      context.conversation !== null &&
      context.conversation.meta.conversationId === null &&
      placed(context)?.state !== 'moved' &&
      context.signedIn &&
      getPlacesSnapshot().placement,
    run: (context) => ask(context, 'cloud'),
  },
  {
    on: ['app'],
    id: 'placement.back',
    label: 'placement.action.back',
    group: 1,
    when: canComeBack,
    run: (context) => ask(context, 'this-mac'),
  },
]
