import { PromptStashButton, stashWithAttachments } from '#renderer/composer/box/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'

fill(
  PromptStashButton,
  lazyPart(async () => (await import('./PromptStashButton.tsx')).PromptStashButton),
)
fill(stashWithAttachments, async (...draft) => (await import('./stash.ts')).stashWithAttachments(...draft))
