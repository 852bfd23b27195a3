/** Which rows a query leaves, and in which order. Capitals and accents make no difference. */
import { foldKey, foldText, isWordStart, type MatchMode } from '#renderer/kit/overlay/folding.ts'
import { type CollectionGroup, type CollectionItem, type CollectionRecord, normalizeCollectionItem } from './items.ts'

export type MatchableItem = Pick<CollectionRecord, 'value' | 'label' | 'keywords'>

/** A number is a score; anything else says whether the row is there. */
export type ScoreItem = (item: MatchableItem, query: string) => unknown

export type CollectionFilter = MatchMode | ScoreItem | false | undefined

export const matchModeOf = (filter: CollectionFilter): MatchMode | undefined =>
  typeof filter === 'string' ? filter : undefined

/** Reads a filter that is given as text. */
export const parseFilterOption =
  <Mode extends MatchMode>(allowed: readonly Mode[], fallback: Mode) =>
  (text: string | null): Mode | false | undefined => {
    if (text === null) return undefined
    return text === 'false' ? false : (allowed.find((mode) => mode === text) ?? fallback)
  }

// One row ---------------------------------------------------------------------------------------------------------------

export function textMatches(text: string, query: string, mode: MatchMode): boolean {
  const wanted = foldKey(query)
  const folded = foldText(text)
  return mode === 'startsWith' ? folded.replace(/^[\0-\x20]+/, '').startsWith(wanted) : folded.includes(wanted)
}

/** Above 0 for a row that is there. */
export function matchScore(item: MatchableItem, query: string, filter: CollectionFilter): number {
  if (!filter || !query.trim()) return 1
  if (typeof filter === 'function') {
    const result = filter(item, query)
    return typeof result === 'number' ? Math.max(0, result) : Number(Boolean(result))
  }
  const matches = (text: string) => textMatches(text, query, filter)
  return Number(matches(item.label) || Boolean(item.keywords?.some(matches)))
}

/**
 * From 0 to 1: the same text, its beginning, the beginning of a word, any other place, and last the letters one after the
 * other with something in between. Short texts come before long ones.
 */
export function fuzzyTextScore(text: string, query: string): number {
  const wanted = foldKey(query)
  const folded = foldKey(text)
  if (!wanted || folded === wanted) return 1
  const shortness = (0.09 * wanted.length) / folded.length
  const first = folded.indexOf(wanted)
  if (first === 0) return 0.9 + shortness
  for (let at = first; at > 0; at = folded.indexOf(wanted, at + 1)) {
    if (isWordStart(folded, at)) return 0.75 + shortness
  }
  return first > 0 ? 0.6 + shortness : scatteredScore(folded, wanted)
}

function scatteredScore(text: string, query: string): number {
  let next = 0
  let found = 0
  let bonus = 0
  for (const letter of query) {
    if (letter === ' ') continue
    const at = text.indexOf(letter, next)
    if (at < 0) return 0
    bonus += Number(isWordStart(text, at)) + Number(found > 0 && at === next)
    next = at + letter.length
    found++
  }
  return found ? 0.1 + (0.4 * bonus) / (2 * found) : 0
}

/** A keyword counts a little less than the label. */
export const fuzzyScore = ({ label, keywords = [] }: MatchableItem, query: string): number =>
  Math.max(fuzzyTextScore(label, query), ...keywords.map((word) => 0.95 * fuzzyTextScore(word, query)))

// A list ----------------------------------------------------------------------------------------------------------------

/** What is left of a row or a group, with the score of its best row. */
function scoreItem(
  item: string | CollectionRecord | CollectionGroup,
  scoreOf: (item: MatchableItem) => number,
  rank: boolean,
): { item: CollectionItem; score: number } | undefined {
  if (typeof item === 'string' || item.type === undefined) {
    const score = scoreOf(normalizeCollectionItem(item))
    return score > 0 ? { item, score } : undefined
  }
  const members = item.items
    .map((member) => ({ member, score: scoreOf(normalizeCollectionItem(member)) }))
    .filter(({ score }) => score > 0)
  if (!members.length) return undefined
  if (rank) members.sort((a, b) => b.score - a.score)
  return { item: { ...item, items: members.map(({ member }) => member) }, score: members[0]!.score }
}

interface FilterOptions {
  /** Best first. Separators go when that changes the order. */
  rank?: boolean
}

/** The list itself when nothing filters, so that one can compare it. */
export function filterCollection(
  items: readonly CollectionItem[],
  query: string,
  filter: CollectionFilter,
  { rank = false }: FilterOptions = {},
): readonly CollectionItem[] {
  if (!filter || !query.trim()) return items
  const scoreOf = (item: MatchableItem) => matchScore(item, query, filter)
  const left: { item: CollectionItem; score: number; separator?: CollectionItem }[] = []
  let separator: CollectionItem | undefined
  for (const item of items) {
    if (typeof item === 'object' && item.type === 'separator') {
      separator = item
      continue
    }
    const scored = scoreItem(item, scoreOf, rank)
    if (!scored) continue
    left.push({ ...scored, separator: left.length ? separator : undefined })
    separator = undefined
  }
  const sorted = rank ? left.toSorted((a, b) => b.score - a.score) : left
  if (sorted.some((each, at) => each !== left[at])) return sorted.map(({ item }) => item)
  return left.flatMap(({ item, separator }) => (separator ? [separator, item] : [item]))
}

export const rankCollection = (
  items: readonly CollectionItem[],
  query: string,
  filter: CollectionFilter,
): readonly CollectionItem[] => filterCollection(items, query, filter, { rank: true })

// Strategies ------------------------------------------------------------------------------------------------------------

/** How an engine filters: rows given as data all at once, rows that the page has rendered one by one. */
export interface MatchingStrategy {
  data(
    items: readonly CollectionItem[],
    query: string,
    filter: CollectionFilter,
    rank: boolean,
  ): readonly CollectionItem[]
  matches(item: MatchableItem, query: string, filter: CollectionFilter): boolean
}

export const DEFAULT_MATCHING: MatchingStrategy = {
  data: (items, query, filter, rank) => filterCollection(items, query, filter, { rank }),
  matches: (item, query, filter) => matchScore(item, query, filter) > 0,
}

/** For lists without a search. */
export const EVERYTHING_MATCHES: MatchingStrategy = { data: (items) => items, matches: () => true }
