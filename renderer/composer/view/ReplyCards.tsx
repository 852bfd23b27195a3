/** Cards above the transcript that are read out of its replies. */
import { type ReactNode, useMemo } from 'react'
import { useAddressed } from '#renderer/composer/needs/decisionsInbox.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useConversation } from '#renderer/foundation/state/useConversation.ts'
import { extractDecisions } from '#renderer/transcript/cardRecords/decisions.ts'
import { SynthesizedVuzezCards } from './slots.ts'
import { collectTurnArtifacts } from './turnArtifacts.ts'

const DecisionsCard = lazyPart(async () => (await import('#renderer/composer/needs/DecisionsCard.tsx')).DecisionsCard)

/** The conversation as it was when an entry or a turn last came or ended: reading all replies is too much for each word. */
export function useSettledConversation(id: string) {
  const now = useConversation(id)
  const last = now?.view.transcript.at(-1)
  const isGrowing = Boolean(last && 'streaming' in last && last.streaming)
  // biome-ignore lint/correctness/useExhaustiveDependencies: these say when it is worth looking again
  return useMemo(() => now, [now?.state.turns, now?.view.transcript.length, isGrowing])
}

export function useDecisions(id: string) {
  const rows = useSettledConversation(id)?.view.transcript
  const addressed = useAddressed(id)
  return useMemo(() => extractDecisions(rows ?? [], addressed).flatMap(({ bullets }) => bullets), [rows, addressed])
}

export function ReplyCards({ id }: { id: string }): ReactNode {
  const conversation = useSettledConversation(id)
  const isUndecided = useDecisions(id).some(({ addressed }) => !addressed)
  return useMemo(() => {
    if (!conversation) return null
    const { transcript } = conversation.view
    return (
      <>
        <SynthesizedVuzezCards transcript={transcript} artifacts={collectTurnArtifacts(conversation.state)} />
        {isUndecided && <DecisionsCard transcript={transcript} scope={id} />}
      </>
    )
  }, [conversation, isUndecided, id])
}
