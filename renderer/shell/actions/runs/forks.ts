/** Commands that end in a new conversation, and leave the old one as it is. */
import { ask } from '#renderer/foundation/failure/ask.ts'
import { forkAt, type NewThreadRef, newThreadOf } from '#renderer/foundation/threadActions/newThreads.ts'
import { turnOfEntry } from '#renderer/shell/actions/facts.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { sayNotDone } from './outcomes.ts'

/** Opens it unless the window has gone elsewhere meanwhile. What the person had written waits there as a draft. */
export async function openForked(context: CommandContext, making: Promise<NewThreadRef | null>): Promise<void> {
  const { place } = context
  const made = await making
  if (!made) return sayNotDone(context)
  context.s.threads.leaveAsDraft(context.person, made)
  await context.app.refresh()
  if (context.place === place) context.app.open(made.id)
}

/** Here the message is in the new conversation already, and mustn't be offered for sending again. */
async function withoutText(making: Promise<NewThreadRef | null>): Promise<NewThreadRef | null> {
  const made = await making
  return made && { ...made, text: null }
}

export async function forkAtTurn(context: CommandContext, entryId: string | undefined): Promise<void> {
  const threadId = context.conversation?.state.threadId
  const turnId = turnOfEntry(context, entryId)
  if (!threadId || !turnId) return sayNotDone(context)
  await openForked(context, withoutText(forkAt(context.api, threadId, turnId)))
}

export async function editMessageFrom(context: CommandContext, entryId: string | undefined): Promise<void> {
  const threadId = context.conversation?.state.threadId
  const turnId = turnOfEntry(context, entryId)
  if (!threadId || !turnId) return sayNotDone(context)
  await openForked(context, context.s.threads.editFrom(context.api, threadId, turnId))
}

export async function retryLastReply(context: CommandContext): Promise<void> {
  const threadId = context.conversation?.state.threadId
  if (!threadId) return
  const asked = { params: { id: threadId }, body: { depth: 0 } }
  await openForked(context, withoutText(ask(context.api, 'POST /v1/threads/{id}/retry', asked).then(newThreadOf)))
}
