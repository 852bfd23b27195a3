/** Paints what was found into the text that is drawn, without touching the page. */
import { lowerCaseInPlace } from '#renderer/foundation/texts/lowerCase.ts'
import { comparable, FIND_MATCH_LIMIT, type FindMatch, placesOf } from './findMatches.ts'
import { FIND_SECTIONS, type FindSection } from './sections.ts'

/** Buttons, bylines and times are no part of what was said. */
const skipped = [
  ...['[data-code-header]', '[data-code-expand-footer]', '[data-reply-actions]', '[data-user-actions]'],
  '[data-find-skip]',
].join()

/** Words on both sides of the edge of one of these aren't one text. */
const blocks = [
  ...['p', 'li', 'pre', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'blockquote', 'td', 'th', 'button'],
  ...['[data-find-section]', '[data-cell-id]'],
].join()

const sectionNames: ReadonlySet<string> = new Set(FIND_SECTIONS)

export function findSectionOf(element: Element): FindSection {
  const named = element.closest('[data-find-section]')?.getAttribute('data-find-section') ?? ''
  if (sectionNames.has(named)) return named as FindSection
  if (element.closest('[data-approval]')) return 'approval'
  if (element.closest('[data-question]')) return 'question'
  return element.closest('[data-tools-card]') ? 'tools' : 'body'
}

/** Neighbouring texts of one block. */
interface Run {
  cellId: string
  section: FindSection
  block: Element | null
  texts: Text[]
}

function runsOf(scroller: Element): Run[] {
  const runs: Run[] = []
  const walker = document.createTreeWalker(scroller, NodeFilter.SHOW_TEXT)
  for (let text = walker.nextNode() as Text | null; text; text = walker.nextNode() as Text | null) {
    const parent = text.parentElement
    if (!parent || parent.closest(skipped)) continue
    const cellId = parent.closest('[data-cell-id]')?.getAttribute('data-cell-id') ?? ''
    const block = parent.closest(blocks)
    const last = runs.at(-1)
    if (last && last.cellId === cellId && last.block === block) last.texts.push(text)
    else runs.push({ cellId, section: findSectionOf(parent), block, texts: [text] })
  }
  return runs
}

/** The part of a run from one place in its joined text to another. */
function rangeIn(texts: readonly Text[], start: number, end: number): Range {
  const range = new Range()
  let before = 0
  for (const text of texts) {
    const after = before + text.length
    if (start >= before && start < after) range.setStart(text, start - before)
    if (end > before && end <= after) {
      range.setEnd(text, end - before)
      return range
    }
    before = after
  }
  return range
}

const ALL = 'transcript-find'
const ACTIVE = 'transcript-find-active'

const canPaint = () => typeof Highlight === 'function' && 'highlights' in CSS

export function clearFindMatches(): void {
  if (!canPaint()) return
  CSS.highlights.delete(ALL)
  CSS.highlights.delete(ACTIVE)
}

/** Answers where the active match is, if it is drawn. */
export function highlightFindMatches(scroller: Element | null, query: string, active: FindMatch | null): Range | null {
  clearFindMatches()
  const wanted = comparable(query)
  if (!scroller || wanted === '') return null
  const ranges: Range[] = []
  let found: Range | null = null
  const counts = new Map<string, number>()
  search: for (const { cellId, section, texts } of runsOf(scroller)) {
    const isActivePart = active?.cellId === cellId && active.section === section
    for (const start of placesOf(wanted, lowerCaseInPlace(texts.map(({ data }) => data).join('')))) {
      const range = rangeIn(texts, start, start + wanted.length)
      const part = `${cellId} ${section}`
      const occurrence = counts.get(part) ?? 0
      counts.set(part, occurrence + 1)
      if (isActivePart && occurrence === active.occurrence) found = range
      ranges.push(range)
      if (ranges.length === FIND_MATCH_LIMIT) break search
    }
  }
  if (!canPaint()) return found
  if (ranges.length > 0) CSS.highlights.set(ALL, new Highlight(...ranges))
  if (found) {
    const highlight = new Highlight(found)
    highlight.priority = 1
    CSS.highlights.set(ACTIVE, highlight)
  }
  return found
}
