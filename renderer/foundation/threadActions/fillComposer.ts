/** Gives the person back what they had said, in a conversation that is made of an old one. */
import { imageItemFromData } from '#renderer/foundation/attachments/items.ts'
import { composerStore, draftScope, holdDraft, rewritten } from '#renderer/foundation/kept/drafts.ts'
import type { NewThreadRef } from './newThreads.ts'

/** The message waits there as its draft, whoever opens it, and whenever. */
export function leaveAsDraft(person: string | null, { id, text, images }: NewThreadRef): void {
  if (!text && images.length === 0) return
  const scope = draftScope(person, id)
  const letGo = holdDraft(scope)
  const items = images.map(({ mime, dataBase64 }) => imageItemFromData(mime, dataBase64))
  composerStore(scope).setState((draft) => rewritten(draft, { text: text ?? '', items }))
  letGo()
}
