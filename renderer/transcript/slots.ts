/**
 * What the transcript shows of things that others bring. Whoever has one puts it in, in their `register.ts`; until then
 * nothing is drawn in its place, and what leads there isn't offered.
 */
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { ToolEntry } from '#renderer/foundation/thread/types.ts'

/** A document, report or preview that a turn made. */
export interface StripArtifact {
  /** From the conversation's folder. */
  path: string
  name: string
  dir: string
  kind: string
}

export const turnFileArtifacts = slot(
  (_calls: readonly ToolEntry[], _turnId: string, _folder: string | null): readonly StripArtifact[] => [],
)
/** Opens them too, where the window can. */
export const InlineArtifactsStrip = componentSlot<{ items: readonly StripArtifact[] }>()
/** Opens the page of a web server that runs in the folder. `active`: its files are as the last turn has left them. */
export const LocalPreviewButton = componentSlot<{ folder: string | null; active: boolean }>()

/** `model` is the id of the one that has answered. */
export const RetryWithModelMenu = componentSlot<{
  model: string | null
  onSelect(model: CatalogModel): unknown
}>()
