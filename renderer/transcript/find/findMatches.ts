/** Searches a conversation by its texts, not by the page: most of it is never drawn. */
import { lowerCaseInPlace } from '#renderer/foundation/texts/lowerCase.ts'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import { type FindSection, findSections, type SectionText } from './sections.ts'

/** So many are found, and so many are painted. */
export const FIND_MATCH_LIMIT = 2000

export interface FindMatch {
  cellIndex: number
  cellId: string
  section: FindSection
  /** Which one it is in that section, from 0. */
  occurrence: number
}

/** How a query is compared; empty for one that asks for nothing. */
export const comparable = (query: string): string => lowerCaseInPlace(query.trim())

/** Where a text begins in another, from left to right and without overlap. */
export function* placesOf(wanted: string, text: string): Generator<number> {
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) yield at
}

function count(wanted: string, text: string): number {
  let found = 0
  for (const _ of placesOf(wanted, text)) if (++found === FIND_MATCH_LIMIT) break
  return found
}

interface Known {
  readonly sections: readonly SectionText[]
  /** What was counted last, and how often it occurs in each section. */
  wanted: string
  counts: readonly number[]
}

/** For as long as somebody searches: a cell that stays the same is read once, and counted once for each query. */
export function createFinder() {
  const known = new WeakMap<TranscriptCell, Known>()

  function read(cell: TranscriptCell): Known {
    let found = known.get(cell)
    if (!found) {
      const sections = findSections(cell).map(({ section, text }) => ({ section, text: lowerCaseInPlace(text) }))
      known.set(cell, (found = { sections, wanted: '', counts: [] }))
    }
    return found
  }

  function look(cell: TranscriptCell, wanted: string): Known {
    const found = read(cell)
    if (found.wanted !== wanted) {
      found.wanted = wanted
      found.counts = found.sections.map(({ text }) => count(wanted, text))
    }
    return found
  }

  return {
    /** Ahead of the first letter. */
    readAll: (cells: readonly TranscriptCell[]) => cells.forEach(read),
    find(cells: readonly TranscriptCell[], query: string): FindMatch[] {
      const wanted = comparable(query)
      const matches: FindMatch[] = []
      if (wanted === '') return matches
      for (const [cellIndex, cell] of cells.entries()) {
        const { sections, counts } = look(cell, wanted)
        for (const [at, { section }] of sections.entries()) {
          for (let occurrence = 0; occurrence < counts[at]!; occurrence++) {
            matches.push({ cellIndex, cellId: cell.id, section, occurrence })
            if (matches.length === FIND_MATCH_LIMIT) return matches
          }
        }
      }
      return matches
    },
  }
}
