/** What Ctrl+A selects in the transcript, and what a copy of that, or of any other selection, holds. */
import type { MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { renderMarkdown } from '#renderer/content/markdown/render.ts'
import { nodesText } from '#renderer/content/plainText/nodesText.ts'
import { linesOf, nodesHtml, selectedNodes } from '#renderer/content/plainText/selected.ts'
import { eventMatchesChord } from '#renderer/kit/core/page/chords.ts'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import { MESSAGE } from '#renderer/transcript/list/keys.ts'

/** Without what stands under a reply. */
const wordsIn = (message: Element) => message.querySelector('[data-find-section="body"] > :first-child') ?? message

const isWhole = ({ anchorNode, focusNode, isCollapsed }: Selection, element: Element) =>
  !isCollapsed && anchorNode === element && focusNode === element

/** Selects the message that one is in, and from there, or from outside of any, the conversation. `column` holds its cells. */
export function selectByKey(event: KeyboardEvent, column: Element): void {
  const { target } = event
  const selection = getSelection()
  if (!selection || !(target instanceof Element) || !eventMatchesChord(event, 'mod+a')) return
  // React also hands on the keys of dialogs that were opened from here.
  if (isEditableTarget(target) || !column.parentElement!.contains(target)) return
  event.preventDefault()
  const message = target.closest(MESSAGE)
  const words = message && wordsIn(message)
  // What is drawn later lies between its ends as well.
  selection.selectAllChildren(words && !isWhole(selection, words) ? words : column)
}

export function copySelection(event: ClipboardEvent, column: Element, cells: readonly TranscriptCell[]): void {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || !event.clipboardData || isEditableTarget(event.target)) return
  const range = selection.getRangeAt(0)
  if (!column.contains(range.commonAncestorContainer)) return
  const nodes = wholeCells(selection, column, cells)?.flatMap(nodesOf) ?? selectedNodes(range)
  const text = nodesText(nodes)
  if (!text) return
  event.preventDefault()
  event.clipboardData.setData('text/plain', text)
  event.clipboardData.setData('text/html', nodesHtml(nodes))
}

/** Not all of these is on the page: code is folded, and most of a long conversation isn't drawn. */
function wholeCells(selection: Selection, column: Element, cells: readonly TranscriptCell[]) {
  if (isWhole(selection, column)) return cells
  const { anchorNode } = selection
  const message = anchorNode instanceof Element && anchorNode.closest<HTMLElement>(MESSAGE)
  if (!message || !isWhole(selection, wordsIn(message))) return null
  return cells.filter(({ id }) => id === message.dataset.messageId)
}

function nodesOf(cell: TranscriptCell): MarkdownNodes {
  if (cell.kind === 'person') return [{ tag: 'p', children: linesOf(cell.row.text) }]
  return cell.kind === 'reply' || cell.kind === 'agent_message' ? renderMarkdown(cell.row.text) : []
}
