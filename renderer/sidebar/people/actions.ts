/*
 * Declares the invite and leave actions of a conversation row. `roleIn` decides whether each is
 * offered and yields null unless the single selected row is the open conversation and has a
 * `conversationId`. Running one opens the matching group dialog, which does the rest.
 */
import { openGroupDialog } from '#renderer/foundation/state/shared/groups.ts'
import { singleRow } from '#renderer/shell/actions/facts.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { conversationRole } from './role.ts'

type Selection = ActionTarget<'conversation'>

/** In the open conversation alone: the sheets stand in its header. */
function roleIn(context: CommandContext, target: Selection) {
  const { conversation } = context
  const isOpen = conversation !== null && singleRow(context, target)?.id === conversation.id
  return isOpen && conversation.meta.conversationId !== null ? conversationRole(conversation) : null
}

/**
 * Reads the id again when the action runs and does nothing if there is none by then.
 */
const ask = (kind: 'invite' | 'leave') => (context: CommandContext) => {
  const conversationId = context.conversation?.meta.conversationId
  if (conversationId) openGroupDialog({ kind, conversationId })
}

export const groupActions: Action<'conversation'>[] = [
  {
    id: 'group.invite',
    on: ['conversation'],
    label: 'groups.invite_people',
    letter: 'S',
    group: 11,
    when: (context, target) => roleIn(context, target) === 'owner',
    run: ask('invite'),
  },
  {
    id: 'group.leave',
    on: ['conversation'],
    label: 'groups.leave',
    letter: 'L',
    group: 20,
    danger: true,
    // Owners are left out, as in the person menu, and null means there is no role to give up here.
    when(context, target) {
      const role = roleIn(context, target)
      return role !== null && role !== 'owner'
    },
    run: ask('leave'),
  },
]
