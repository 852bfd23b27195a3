/*
 * Picks the component for a card by its `kind`, which also narrows the record to the type that
 * component takes.
 */
import type { ReactNode } from 'react'
import type { VuzezCardRecord } from '#renderer/transcript/cardRecords/cards.ts'
import { ChannelCard } from './ChannelCard.tsx'
import { ConnectionCard } from './ConnectionCard.tsx'
import { DocumentCard } from './DocumentCard.tsx'
import { MaintenanceCard } from './MaintenanceCard.tsx'
import { ProposalCard } from './ProposalCard.tsx'

export function VuzezCardView({ card }: { card: VuzezCardRecord }): ReactNode {
  // There is no default: a kind without a case here would give `undefined`, so a new kind needs
  // its own case.
  switch (card.kind) {
    case 'connection_required':
      return <ConnectionCard card={card} />
    case 'maintenance_warning':
      return <MaintenanceCard card={card} />
    case 'markdown_artifact':
      return <DocumentCard card={card} />
    case 'channel_status':
      return <ChannelCard card={card} />
    case 'vuzez_proposal':
      return <ProposalCard card={card} />
  }
}
