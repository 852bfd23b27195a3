/** How files and long pastes get into a draft, and out of it again. */
import type { ClipboardEvent } from 'react'
import { type Box, editDraft, isWritable, showProblem, wordsIn } from '#renderer/composer/box/box.ts'
import { selectionOf, writeDraft } from '#renderer/composer/box/edits.ts'
import { ingestFiles } from '#renderer/foundation/attachments/ingest.ts'
import type { PastedItem } from '#renderer/foundation/attachments/items.ts'
import {
  insertAsBlock,
  isInsideOpenFence,
  isLongPaste,
  makePastedItem,
} from '#renderer/foundation/attachments/pastes.ts'
import { namesFiles } from '#renderer/foundation/attachments/prompt.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export const takesFiles = (box: Box): boolean => box.facts.attach && isWritable(box)

/** One batch after the other, so that each sees what the limits have left for it. */
export function takeFiles(box: Box, files: readonly File[]): void {
  const [first] = files
  if (!first || !takesFiles(box)) return
  const { draft } = box
  const preparing = Promise.resolve(draft.getState().preparing)
    .then(() => ingest(box, files))
    .catch(() => showProblem(box, translate('composer.images_unreadable', { name: first.name })))
    .then(() => {
      if (draft.getState().preparing === preparing) draft.setState({ preparing: null })
    })
  draft.setState({ preparing })
}

async function ingest(box: Box, files: readonly File[]) {
  const { api, cloud } = box.facts
  const { added, refused } = await ingestFiles(files, wordsIn(box).items, (file) => api.pathForFile(file), cloud)
  const [refusal = null] = refused
  if (added.length > 0) editDraft(box, { items: [...wordsIn(box).items, ...added] }, refusal)
  else if (refusal) showProblem(box, refusal)
}

/** What isn't taken here is pasted into the field as usual. */
export function takePaste(box: Box, event: ClipboardEvent<HTMLTextAreaElement>): void {
  const { clipboardData, currentTarget: field } = event
  const text = clipboardData.getData('text/plain')
  // Words and cells from a document come with a picture of themselves.
  const isFromDocument = text.trim() !== '' && clipboardData.types.includes('text/html')
  if (clipboardData.files.length > 0 && !isFromDocument) {
    if (!box.facts.attach) return
    event.preventDefault()
    takeFiles(box, [...clipboardData.files])
    return
  }
  const staysApart = isLongPaste(text) || namesFiles(text)
  if (!staysApart || isInsideOpenFence(field.value, field.selectionStart)) return
  event.preventDefault()
  const { items } = wordsIn(box)
  const item = makePastedItem(text, items)
  if (typeof item === 'string') showProblem(box, item)
  else editDraft(box, { items: [...items, item] })
}

export const removeItem = (box: Box, id: string): void =>
  editDraft(box, { items: wordsIn(box).items.filter((item) => item.id !== id) })

/** A pasted text becomes part of what is typed. */
export function unfoldPasted(box: Box, { id, text: pasted }: PastedItem): void {
  const { text, caret } = insertAsBlock(wordsIn(box).text, pasted, ...selectionOf(box))
  writeDraft(box, text, caret)
  removeItem(box, id)
}
