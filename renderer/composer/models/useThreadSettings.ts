/** With which model, and by whom, the open conversation is answered. */
import { useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { parseExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'

const ofModel = ({ meta, state }: ConversationHandle) =>
  meta.conversationId !== null
    ? null
    : {
        threadId: state.threadId,
        isRead: state.hydrated,
        model: state.model,
        provider: state.modelProvider,
        providerId: state.modelProviderId,
        effort: state.reasoningEffort,
        folder: state.workspace,
        executor: state.executor,
      }

/** What is null is as the Engine is set. */
export type ThreadModelSettings = Omit<NonNullable<ReturnType<typeof ofModel>>, 'threadId' | 'isRead'>

export type ThreadSettingsHandle = NonNullable<ReturnType<typeof useThreadSettings>>

/**
 * Null without a conversation of this computer. They are read with it and kept in step by its events, so every window
 * says the same, whoever has changed them.
 */
export function useThreadSettings() {
  const told = useConversationPart(useShallow(ofModel))
  // The answer to a change can come before its event. It counts until the conversation says anything new.
  const [changed, setChanged] = useState<{ settings: Partial<ThreadModelSettings>; supersedes: unknown } | null>(null)
  if (changed && changed.supersedes !== told) setChanged(null)
  if (!told) return null
  const { threadId, isRead, ...settings } = told
  const now = { ...settings, ...changed?.settings }
  return {
    threadId,
    /** Null until they are read. */
    settings: isRead ? now : null,
    agent: parseExecutor(now.executor),
    take: (settings: Partial<ThreadModelSettings>) => setChanged({ settings, supersedes: told }),
  }
}
