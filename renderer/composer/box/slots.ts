/** What the composer places and others have. An empty one takes no room. */
import type { AttachmentItem } from '#renderer/foundation/attachments/items.ts'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { EngineDefaults } from '#renderer/foundation/state/window/defaults.ts'

export const AddMenu = componentSlot<{
  cloud: boolean
  disabled: boolean
  onFiles(files: readonly File[]): void
  onInsert(text: string): void
  onCommand(): void
  onSkill(name: string): void
  onPlugin(name: string): void
  onConnector(name: string): void
}>()

export const PromptStashButton = componentSlot<{
  personId: string | null
  workspace: string | null
  canStash: boolean
  disabled: boolean
  shortcut: string
  onStash(): void
  onRestore(text: string, items: readonly AttachmentItem[]): void
}>()

/** Sets a draft aside. Answers whether the disk has all of it. */
export const stashWithAttachments = slot(
  async (_person: string | null, _folder: string | null, _text: string, _items: readonly AttachmentItem[]) => false,
)

export const DictationButton = componentSlot<{ disabled: boolean; onText(text: string): void }>()

export const ModelChip = componentSlot<{ model: EngineDefaults | null; agents: boolean }>()
export const CloudModelChip = componentSlot<{ scope: string; model: string | null }>()

/** The plugins' seat under the box. */
export const ComposerDock = componentSlot<{ conversationId: string | null }>()
