/** What can be done with a message. By slash name they get the app as their target, and act on the last one that fits. */
import { chordBinding } from '#core/keys/chords.ts'
import {
  hasActiveTurn,
  isShared,
  isWithOutsideAgent,
  lastFinishedReply,
  lastOwnMessage,
  turnOfEntry,
  unlessWorking,
} from '#renderer/shell/actions/facts.ts'
import { editMessageFrom, forkAtTurn, retryLastReply } from '#renderer/shell/actions/runs/forks.ts'
import { copyWithNotice, sayNotDone } from '#renderer/shell/actions/runs/outcomes.ts'
import { plainTextOfMarkdown } from '#renderer/shell/actions/slots.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { fenced, quoteLines } from '#renderer/shell/pieces/quotes.ts'

const on = ['message'] as const

/** Only a thread that the Engine works in itself can be taken up again at an earlier point. */
const canBranch = (context: CommandContext) => !isShared(context) && !isWithOutsideAgent(context)

/**
 * A message target stands for itself. Whatever else comes in, such as the app when called by slash
 * name, falls back to the last finished reply, which is undefined when there is none.
 */
const messageOrLastReply = (context: CommandContext, target: ActionTarget) =>
  target.kind === 'message' ? target : lastFinishedReply(context)

/**
 * The answer is empty when there is nothing to quote, and the caller must check for that.
 */
function quoteOf(context: CommandContext, target: ActionTarget): string | null {
  // An approval quotes its command as a fenced block. A missing or empty command is returned as it
  // is, without a fence.
  if (target.kind === 'approval') return target.command && fenced(target.command, 'sh')
  // Selected words and tool steps bring their own text; only the remaining kinds go through the
  // fallback to the last reply.
  const quoted = target.kind === 'selection' || target.kind === 'tools' ? target : messageOrLastReply(context, target)
  return quoted ? quoteLines(quoted.text) : null
}

/**
 * Turning Markdown into plain text is asynchronous and may fail. A failure becomes null, which
 * ends in a notice instead of a rejected promise.
 */
async function copyPlainText(context: CommandContext, { role, text }: ActionTarget<'message'>) {
  // What the person wrote is shown as it is, marks and all.
  const plain = role === 'mine' ? text : await plainTextOfMarkdown(text).catch(() => null)
  // Compared with null and not just tested for being empty: a message whose plain text is '' still
  // counts as converted.
  if (plain === null) sayNotDone(context)
  else copyWithNotice(context, plain)
}

/**
 * The list isn't narrowed to messages, because quoting takes other targets too and slash names
 * bring the app. That is why the entries test `target.kind` before they use an id or a role.
 */
export const messageActions: Action[] = [
  {
    id: 'message.edit',
    on,
    label: 'common.edit',
    title: 'actions.edit_message',
    letter: 'E',
    group: 30,
    slash: ['edit'],
    roles: ['mine'],
    // A thread that can't branch is refused before the turn is looked at, so the working check has
    // a say only where editing is possible at all.
    when: (context) => canBranch(context) && unlessWorking(hasActiveTurn(context)),
    // Without a message target the last own message is edited. If there is none, the id passed on
    // is undefined.
    run: (context, target) =>
      editMessageFrom(context, (target.kind === 'message' ? target : lastOwnMessage(context))?.id),
  },
  {
    id: 'message.quote',
    on: ['message', 'selection', 'tools', 'approval'],
    label: 'action.quote',
    title: 'actions.quote_reply',
    letter: 'Q',
    group: 30,
    roles: ['reply', 'other', 'agent'],
    // An approval without a command has nothing to quote, so it isn't offered. For the other kinds
    // only the composer is checked here, and `run` copes with an empty quote.
    when: ({ composer }, target) => composer !== null && (target.kind !== 'approval' || Boolean(target.command)),
    run(context, target) {
      const quote = quoteOf(context, target)
      // The two line breaks leave a blank line after the quote, so what is typed next isn't drawn
      // into it as Markdown.
      if (quote) context.composer?.insert(`${quote}\n\n`)
    },
  },
  {
    id: 'message.retry',
    on,
    label: 'actions.retry',
    title: 'actions.retry_reply',
    letter: 'R',
    group: 30,
    slash: ['retry'],
    roles: ['reply'],
    // Only the last finished reply can be retried. With finished replies r1 and r2, a target of r1
    // gives false and r2 goes on to the working check; a target that isn't a message passes as
    // soon as there is such a reply.
    when(context, target) {
      const last = lastFinishedReply(context)
      const isLast = last !== undefined && (target.kind !== 'message' || target.id === last.id)
      return canBranch(context) && isLast && unlessWorking(hasActiveTurn(context))
    },
    run: retryLastReply,
  },
  {
    id: 'message.fork',
    on,
    label: 'action.fork_here',
    title: 'actions.fork_reply',
    letter: 'F',
    group: 30,
    roles: ['mine', 'reply'],
    // A message must belong to a turn that turnOfEntry can find, as the fork is made at a turn.
    // Other targets skip this, and `run` then looks for the last finished reply.
    when: (context, target) =>
      canBranch(context) && (target.kind !== 'message' || turnOfEntry(context, target.id) !== null),
    run: (context, target) => forkAtTurn(context, messageOrLastReply(context, target)?.id),
  },
  {
    id: 'message.copy',
    on,
    label: 'copy.markdown',
    title: 'actions.copy_reply',
    menuKeys: chordBinding('Mod+C'),
    group: 38,
    slash: ['copy'],
    roles: ['reply', 'other', 'agent'],
    parent: 'copy',
    when: (context, target) => messageOrLastReply(context, target) !== undefined,
    run(context, target) {
      // Looked up anew, so without a message target the reply copied is the last one at the time
      // of choosing.
      const message = messageOrLastReply(context, target)
      if (message) copyWithNotice(context, message.text)
    },
  },
  {
    id: 'message.copy_text',
    on,
    label: 'copy.text',
    title: 'actions.copy_text',
    letter: 'T',
    group: 38,
    parent: 'copy',
    // No falling back to the last reply here, unlike message.copy: only a message itself can be
    // copied as plain text.
    when: (_, target) => target.kind === 'message',
    run: (context, target) => target.kind === 'message' && copyPlainText(context, target),
  },
]
