/*
 * Shows the card while a question stands and nothing otherwise. The card's module is imported on
 * demand through lazyPart, not together with the page.
 */
import type { ReactNode } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { type Question, useProvenanceAsk } from './asked.ts'

const ProvenanceCard = lazyPart<{ question: Question }>(
  async () => (await import('./ProvenanceCard.tsx')).ProvenanceCard,
)

/** Stands once in a page, whoever asks. */
export function ProvenancePopover(): ReactNode {
  const question = useProvenanceAsk()
  return question && <ProvenanceCard question={question} />
}
