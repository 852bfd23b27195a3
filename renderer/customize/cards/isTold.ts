import { hasEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { VuzezCardRecord } from '#renderer/transcript/cardRecords/cards.ts'

/** Whether a card would only repeat what its call, or the notice that it was read from, says already. */
export function isTold(card: VuzezCardRecord, item?: EngineItem): boolean {
  switch (card.kind) {
    case 'markdown_artifact':
      // Whoever writes a file shows what has changed in it.
      return item !== undefined && toolCategory(item) === 'write'
    case 'maintenance_warning':
      return !hasEnvironmentsSheet() && card.missingTools.length + card.staleLockfiles.length === 0
    case 'connection_required':
      // What a model's provider lacks is said where its answer is missing.
      return item === undefined && card.providerId !== undefined
    default:
      return false
  }
}
