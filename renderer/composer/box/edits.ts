/** Changes of the draft that nobody types: words from menus, from other parts of the window, from the stash. */
import type { MessageImage } from '#core/records/images.ts'
import { type AttachmentItem, checkImageLimits, imageItemFromData } from '#renderer/foundation/attachments/items.ts'
import { type DraftState, type DraftStore, written } from '#renderer/foundation/kept/drafts.ts'
import { mayTakeFocus, personWaits } from '#renderer/foundation/page/personWaits.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type Box, editDraft, isSending, setAutomation, showProblem, wordsIn } from './box.ts'
import { focusUnlessModal, placeCaret } from './caret.ts'
import { stashWithAttachments } from './slots.ts'
import type { ComposerApi } from './types.ts'

function goOnWriting(box: Box, caret?: number) {
  const field = box.field.current
  if (mayTakeFocus()) focusUnlessModal(field)
  placeCaret(field, wordsIn(box).text, caret, () => box.menus.current?.syncCaret())
}

/** The person goes on at the caret, which is at the end unless it is said. */
export function writeDraft(box: Box, text: string, caret?: number): void {
  editDraft(box, { text })
  goOnWriting(box, caret)
}

export function selectionOf(box: Box): [start: number, end: number] {
  const field = box.field.current
  const { length } = wordsIn(box).text
  return [field?.selectionStart ?? length, field?.selectionEnd ?? length]
}

/** In place of the selection, as a word of its own. */
export function insertAtCaret(box: Box, words: string): void {
  const { text } = wordsIn(box)
  const [start, end] = selectionOf(box)
  const before = text.slice(0, start)
  const written = `${before}${/\S$/.test(before) ? ' ' : ''}${words}`
  writeDraft(box, written + text.slice(end), written.length)
}

/** As a paragraph of its own after the draft. */
export function appendDraft(box: Box, words: string, more: readonly AttachmentItem[] = []): void {
  const { text, items: present } = wordsIn(box)
  const added = more.filter(({ id }) => !present.some((item) => item.id === id))
  const items = added.length > 0 ? [...present, ...added] : present
  const joined = text.trim() ? [text, words].filter(Boolean).join('\n\n') : words
  editDraft(box, { text: joined, items }, checkImageLimits(items))
  goOnWriting(box)
}

export function startAutomation(box: Box, wish: string): void {
  setAutomation(box, true)
  writeDraft(box, wish || `${translate('composer.automation_draft')} `)
}

export function isWorthStashing(state: DraftState): boolean {
  const { text, items } = written(state)
  return text.trim() !== '' || items.length > 0
}

export const canStash = (box: Box): boolean =>
  !box.facts.disabled && !isSending(box) && isWorthStashing(box.draft.getState())

/** Whoever presses twice would find the draft there twice. */
const onTheirWayToStash = new WeakSet<DraftStore>()

/** The draft is emptied only once the stash has it, and only when it is still the same. */
export async function stashDraft(box: Box): Promise<void> {
  const { draft, facts } = box
  if (!canStash(box) || onTheirWayToStash.has(draft)) return
  const { text, items } = wordsIn(box)
  const stillWaits = personWaits()
  onTheirWayToStash.add(draft)
  const isKept = await stashWithAttachments(facts.person, facts.folder, text, items).catch(() => false)
  onTheirWayToStash.delete(draft)
  if (!isKept) return showProblem(box, translate('composer.save_failed'))
  const now = wordsIn(box)
  if (now.text !== text || now.items !== items) return
  editDraft(box, { text: '', items: [] })
  setAutomation(box, false)
  box.cursor = null
  if (stillWaits()) goOnWriting(box)
}

export const createComposerApi = (box: Box): ComposerApi => ({
  acceptsLocalTool: () => box.facts.attach && !box.facts.cloud && !box.facts.disabled && !isSending(box),
  focus: () => void (mayTakeFocus() && box.field.current?.focus()),

  insert(words) {
    const { text } = wordsIn(box)
    writeDraft(box, text && !text.endsWith('\n') ? `${text}\n${words}` : text + words)
  },

  planAutomation() {
    const { text } = wordsIn(box)
    startAutomation(box, text)
  },

  restore(words: string, images: readonly MessageImage[]) {
    const { text, items: present } = wordsIn(box)
    const items = [...images.map(({ mime, dataBase64 }) => imageItemFromData(mime, dataBase64)), ...present]
    editDraft(box, { text: [words, text].filter(Boolean).join('\n\n'), items }, checkImageLimits(items))
    goOnWriting(box)
  },
})
