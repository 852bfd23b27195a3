/** Commands that end in a new conversation, and leave the old one as it is. */
import { askEngine, type EngineRequest } from '#renderer/foundation/engine/requests.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { type NewThreadRef, readNewThread } from '#renderer/foundation/threadActions/newThreads.ts'
import { threadPath } from '#renderer/foundation/threadActions/requests.ts'
import { turnOfEntry } from '#renderer/shell/actions/facts.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { sayNotDone } from './outcomes.ts'

/** What the person had written there waits in its composer. */
export async function openForked(context: CommandContext, made: NewThreadRef | null): Promise<void> {
  if (!made) return sayNotDone(context)
  await context.app.refresh()
  context.app.open(made.id)
  context.s.threads.fillComposerWhenOpen(made.id, made.text)
}

/** Here the message is in the new conversation already, and mustn't be offered for sending again. */
async function openAnswered(context: CommandContext, request: EngineRequest) {
  const made = readNewThread(await askEngine(context.api, request))
  await openForked(context, made && { ...made, text: null })
}

export async function forkAtTurn(context: CommandContext, entryId: string | undefined): Promise<void> {
  const threadId = context.conversation?.state.threadId
  const turnId = turnOfEntry(context, entryId)
  if (!threadId || !turnId) return sayNotDone(context)
  const operationKey = newOperationKey()
  const body = { turn_id: turnId, operation_key: operationKey }
  await openAnswered(context, { method: 'POST', path: `${threadPath(threadId)}/fork-at-turn`, body, operationKey })
}

export async function editMessageFrom(context: CommandContext, entryId: string | undefined): Promise<void> {
  const threadId = context.conversation?.state.threadId
  const turnId = turnOfEntry(context, entryId)
  if (!threadId || !turnId) return sayNotDone(context)
  await openForked(context, await context.s.threads.editFrom(context.api, threadId, turnId))
}

export async function retryLastReply(context: CommandContext): Promise<void> {
  const threadId = context.conversation?.state.threadId
  if (!threadId) return
  await openAnswered(context, { method: 'POST', path: `${threadPath(threadId)}/retry`, body: { depth: 0 } })
}
