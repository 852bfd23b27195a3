/** Cards that belong to no call: a sign-in that a failed turn wants, and texts that turns have made. */
import { type ReactNode, useMemo } from 'react'
import type { TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import { type Fields, vuzezCardKey } from '#renderer/transcript/cardRecords/cards.ts'
import { collectVuzezCards } from '#renderer/transcript/cardRecords/collect.ts'
import { VuzezCard } from '#renderer/transcript/tools/slots.ts'
import styles from './cards.module.css'
import { isTold } from './isTold.ts'

interface SynthesizedVuzezCardsProps {
  transcript: readonly TranscriptEntry[]
  artifacts: readonly object[]
}

export function SynthesizedVuzezCards({ transcript, artifacts }: SynthesizedVuzezCardsProps): ReactNode {
  const cards = useMemo(() => {
    // What failed before the person went on is settled.
    const last = transcript.findLastIndex(({ kind }) => kind === 'person')
    const current = transcript.filter(({ kind }, at) => kind !== 'notice' || at > last)
    const turnArtifacts = artifacts as readonly Fields[]
    const all = collectVuzezCards({ transcript: current, turnArtifacts, onlyUnrendered: true })
    return all.filter((card) => !isTold(card))
  }, [transcript, artifacts])
  if (cards.length === 0) return null
  return (
    <div className={`scroll ${styles.bar}`} data-synthesized-vuzez-cards="">
      {cards.map((card) => (
        <VuzezCard key={vuzezCardKey(card)} card={card} />
      ))}
    </div>
  )
}
