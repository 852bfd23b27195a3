/** The person's yes or no, given on this page. */
import { useState } from 'react'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { HOST_KIND } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'

export type Answering = 'busy' | 'failed' | 'decided'
export type Decide = (approval: string, decision: 'allow' | 'deny') => void

/** What was decided here stays away, also while a list that was asked for earlier still has it. */
export function useAnswers(onDecided: () => void) {
  const api = useHost(({ api }) => api)
  const [answers, setAnswers] = useState<ReadonlyMap<string, Answering>>(new Map())
  const note = (id: string, how: Answering) => setAnswers((before) => new Map(before).set(id, how))

  async function decide(id: string, decision: 'allow' | 'deny') {
    if (['busy', 'decided'].includes(answers.get(id) ?? '')) return
    note(id, 'busy')
    const { kind } = await ask(api, 'POST /v1/approvals/{id}', {
      params: { id },
      body: { decision, remember: false, client: HOST_KIND },
      operationKey: newOperationKey(),
    })
    note(id, kind === 'done' ? 'decided' : 'failed')
    if (kind === 'done') onDecided()
  }
  return { answers, decide: (id: string, decision: 'allow' | 'deny') => void decide(id, decision) }
}
