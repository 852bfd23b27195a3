/*
 * One offer is laid out here as a row of the list, from the same mark, name, maker line and action
 * that the offer's page uses. Opening the row is left to the caller. The row carries the offer's
 * key as data-candidate, by which MarketplaceBrowse finds it again to give it back the focus.
 */
import type { ReactNode } from 'react'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import styles from './browse.module.css'
import { CandidateAction, CandidateMark, candidateName, makerLine, type Shelf } from './CandidateParts.tsx'
import type { MarketplaceCandidate } from './candidates.ts'
import { categoryName } from './categories.ts'
import { reasonAgainst } from './installed.ts'

interface CandidateRowProps {
  entry: MarketplaceCandidate
  shelf: Shelf
  onOpen(): void
}

/**
 * A reason against the offer takes the place of its description here, for want of room;
 * CandidatePage shows both.
 */
export function CandidateRow({ entry, shelf, onOpen }: CandidateRowProps): ReactNode {
  const { categories, description } = entry.candidate
  return (
    <ThingRow
      className={styles.offer}
      data-candidate={entry.key}
      mark={<CandidateMark entry={entry} shelf={shelf} size={32} />}
      name={candidateName(entry)}
      facts={[makerLine(entry), ...categories.map(categoryName)].filter(Boolean).join(' · ')}
      line={reasonAgainst(entry) ?? description}
      onOpen={onOpen}
    >
      <CandidateAction entry={entry} shelf={shelf} />
    </ThingRow>
  )
}
