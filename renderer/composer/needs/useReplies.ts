import { useState } from 'react'
import type { ComposerProblem, ComposerResult } from '#renderer/foundation/kept/draft.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AttentionItem } from '#renderer/transcript/cardRecords/inbox.ts'
import { markDecisionAddressed } from './decisionsInbox.ts'

type ById<Value> = Readonly<Record<string, Value>>

interface Failed {
  answer: string
  message: string
  /** Sends the same answer again. It may have arrived, and mustn't be said twice. */
  retry: ComposerProblem['retry']
}

export type Replies = ReturnType<typeof useReplies>

/** What the person writes under questions. It stays there while the drawer is closed, and until it has arrived. */
export function useReplies(scope: string, send: (text: string, id: string) => Promise<ComposerResult>) {
  const [drafts, setDrafts] = useState<ById<string>>({})
  const [problems, setProblems] = useState<ById<Failed | null>>({})
  /** The item whose answer is on its way. */
  const [sending, setSending] = useState<string | null>(null)
  const write = (id: string, text: string) => setDrafts((all) => ({ ...all, [id]: text }))

  return {
    drafts,
    problems,
    sending,
    write,

    async reply({ id, rawId }: AttentionItem, answer: string) {
      const text = answer.trim()
      if (!text || sending !== null) return
      const last = problems[id]
      const say = (last?.answer === text && last.retry) || (() => send(text, rawId))
      setSending(id)
      setProblems((all) => ({ ...all, [id]: null }))
      const result = await say().catch(() => null)
      setSending(null)
      if (result?.kind === 'ok') {
        markDecisionAddressed(scope, rawId)
        markDecisionAddressed(scope, id)
        write(id, '')
        return
      }
      const message = result?.message ?? translate('outcome.not_sent')
      setProblems((all) => ({ ...all, [id]: { answer: text, message, retry: result?.retry } }))
    },
  }
}
