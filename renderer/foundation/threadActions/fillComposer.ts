/** Gives the person back what they had said, in a conversation that is made of an old one. */
import { imageItemFromData } from '#renderer/foundation/attachments/items.ts'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { composerStore, draftScope, holdDraft, rewritten } from '#renderer/foundation/kept/drafts.ts'
import type { NewThreadRef } from './newThreads.ts'

const patienceMs = 5000

/** Puts the message back into the composer of a conversation that is about to open, as soon as that is on the screen. */
export function fillComposerWhenOpen({ id, text, images }: NewThreadRef): void {
  if (!text && images.length === 0) return
  const deadline = performance.now() + patienceMs
  const look = () => {
    if (performance.now() > deadline) return
    const composer = activeComposer()
    if (!composer || !document.querySelector(`[data-conversation="${CSS.escape(id)}"]`)) requestAnimationFrame(look)
    else if (images.length > 0) composer.restore?.(text ?? '', images)
    else composer.insert(text ?? '')
  }
  requestAnimationFrame(look)
}

/** The same for one that may be opened later, or by another window: the message waits there as its draft. */
export function leaveAsDraft(person: string | null, { id, text, images }: NewThreadRef): void {
  const scope = draftScope(person, id)
  const letGo = holdDraft(scope)
  const items = images.map(({ mime, dataBase64 }) => imageItemFromData(mime, dataBase64))
  composerStore(scope).setState((draft) => rewritten(draft, { text: text ?? '', items }))
  letGo()
}
