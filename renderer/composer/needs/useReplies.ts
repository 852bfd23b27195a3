import { useState } from 'react'
import type { ComposerResult } from '#renderer/foundation/kept/drafts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AttentionItem } from '#renderer/transcript/cardRecords/inbox.ts'
import { markAddressed } from './dealtWith.ts'

type Texts = Readonly<Record<string, string>>

export type Replies = ReturnType<typeof useReplies>

/** What the person writes under questions. It stays there while the drawer is closed, and until it has arrived. */
export function useReplies(scope: string, send: (text: string, id: string) => Promise<ComposerResult>) {
  const [drafts, setDrafts] = useState<Texts>({})
  const [problems, setProblems] = useState<Texts>({})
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
      setSending(id)
      setProblems((all) => ({ ...all, [id]: '' }))
      const result = await send(text, rawId).catch(() => null)
      setSending(null)
      if (result?.kind === 'ok') {
        markAddressed(scope, rawId)
        markAddressed(scope, id)
        write(id, '')
      } else setProblems((all) => ({ ...all, [id]: result?.message ?? translate('outcome.not_sent') }))
    },
  }
}
