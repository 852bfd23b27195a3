/** Back to a message, and what was done for one. */
import { askRewind } from '#renderer/composer/view/rewind.ts'
import {
  hasActiveTurn,
  isShared,
  isWithOutsideAgent,
  lastOwnMessage,
  turnOfEntry,
  unlessWorking,
} from '#renderer/shell/actions/facts.ts'
import { sayNotDone } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { showTurnReceipt } from '#renderer/transcript/replyActions/turnReceipt.ts'

export const rewind: Action = {
  id: 'message.rewind',
  on: ['message'],
  label: 'actions.rewind',
  letter: 'W',
  group: 30,
  slash: ['undo', 'restore'],
  roles: ['mine'],
  // An agent from outside can't be taken back in what it remembers.
  when: (context) => !isShared(context) && !isWithOutsideAgent(context) && unlessWorking(hasActiveTurn(context)),
  run(context, target, argument) {
    // Started from somewhere other than a message, it takes the person's last one.
    const message = target.kind === 'message' ? target : lastOwnMessage(context)
    const turnId = turnOfEntry(context, message?.id)
    const threadId = context.conversation?.state.threadId
    // Words given along with the command are refused rather than ignored, and so is a message that
    // belongs to no turn, since a rewind needs both ids.
    if (argument || !message || !turnId || !threadId) return sayNotDone(context)
    askRewind({ threadId, turnId, text: message.text })
  },
}

/**
 * It has the same letter as the rewind, but on a message the roles keep them apart: this one is
 * for replies, that one for the person's own.
 */
export const readReceipt: Action = {
  id: 'message.receipt',
  on: ['message'],
  label: 'actions.what_it_did',
  letter: 'W',
  group: 31,
  slash: ['receipts'],
  roles: ['reply'],
  // A message must belong to a turn. Anywhere else the conversation's id is enough.
  when: (context, target) =>
    !isShared(context) &&
    Boolean(context.conversation?.state.threadId) &&
    (target.kind !== 'message' || turnOfEntry(context, target.id) !== null),
  run(context, target, argument) {
    const threadId = context.conversation?.state.threadId
    if (argument || !threadId) return sayNotDone(context)
    // Null asks for the receipt of the whole conversation.
    showTurnReceipt(threadId, target.kind === 'message' ? turnOfEntry(context, target.id) : null)
  },
}
