/** Which of the offers are shown, and in which order. */
import { matchesEveryWord } from '#renderer/customize/shared/texts.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'
import type { MarketplaceCandidate } from './candidates.ts'
import { compareVersions } from '#core/versionOrder.ts'
import { categoryName } from './categories.ts'

/**
 * The tabs' type and their list both come from these keys, so a new key adds a tab, and the order
 * here is the order in BROWSE_TABS.
 */
const tabs = {
  all: () => true,
  official: ({ isOfficial }) => isOfficial,
  skills: ({ isSkill }) => isSkill,
} satisfies Record<string, (entry: MarketplaceCandidate) => boolean>

export type BrowseTab = keyof typeof tabs
export const BROWSE_TABS = Object.keys(tabs) as BrowseTab[]

export const isOfTab = (entry: MarketplaceCandidate, tab: BrowseTab): boolean => tabs[tab](entry)

const isFound = ({ market, marketLabel, aliases, candidate }: MarketplaceCandidate, query: string) => {
  const { name, display_name, description, author, categories, keywords } = candidate
  // The aliases let a joined plugin be found by the name that another catalog gave it, though the
  // entry shows the first one's.
  const texts = [market, marketLabel, name, display_name, description, author, ...categories, ...keywords, ...aliases]
  return matchesEveryWord(query, texts)
}

/** The best known packs of skills come first. */
const skillPacks = ['tamsel-skills', 'ridavuz-skills']

/**
 * Known packs get 0 and 1 by their place in the list, other official entries 2 and the rest 3.
 */
function skillPackRank({ candidate, isOfficial }: MarketplaceCandidate): number {
  const known = skillPacks.indexOf(candidate.name.toLowerCase())
  return known >= 0 ? known : skillPacks.length + (isOfficial ? 0 : 1)
}

export function filterCandidatesByTab(
  entries: readonly MarketplaceCandidate[],
  tab: BrowseTab,
  query: string,
): MarketplaceCandidate[] {
  const found = entries.filter((entry) => isOfTab(entry, tab) && isFound(entry, query))
  // The sort is stable, so entries of equal rank stay in the order of the merged list.
  return tab === 'skills' ? found.toSorted((a, b) => skillPackRank(a) - skillPackRank(b)) : found
}

export interface CandidateCategory {
  id: string
  label: string
  count: number
}

/**
 * The lowercase id makes "Web" and " web " one category, so an entry counts once for it. Blank
 * texts are dropped. Where spellings differ within an entry, the last one is kept for the label.
 */
const idsOf = ({ candidate }: MarketplaceCandidate) =>
  new Map(candidate.categories.flatMap((text) => (text.trim() ? [[text.trim().toLowerCase(), text.trim()]] : [])))

/** The most used first. */
export function countCandidateCategories(entries: readonly MarketplaceCandidate[]): CandidateCategory[] {
  const byId = new Map<string, CandidateCategory>()
  for (const [id, text] of entries.flatMap((entry) => [...idsOf(entry)])) {
    // The label is set by the first entry that has the category; later ones only raise the count.
    const known = byId.get(id) ?? { id, label: categoryName(text), count: 0 }
    byId.set(id, { ...known, count: known.count + 1 })
  }
  return [...byId.values()].toSorted((a, b) => b.count - a.count || a.label.localeCompare(b.label, getLocale()))
}

export const BROWSE_SORTS = ['recommended', 'name', 'version'] as const
export type BrowseSort = (typeof BROWSE_SORTS)[number]

type Order = (a: MarketplaceCandidate, b: MarketplaceCandidate) => number

const nameOf = ({ candidate }: MarketplaceCandidate) => candidate.display_name || candidate.name

const orders: Record<BrowseSort, Order> = {
  // Calling all equal keeps the order that the merge and the tab have made, because toSorted is
  // stable.
  recommended: () => 0,
  name: (a, b) => nameOf(a).localeCompare(nameOf(b), getLocale()),
  version({ candidate: a }, { candidate: b }) {
    // The arguments are swapped to put the newest first.
    const order = compareVersions(b.version, a.version)
    // Reached when the versions are equal or can't be ordered (0 or null). They then compare as
    // text, with digits read as numbers, and a missing version goes last as an empty text.
    return order || (b.version ?? '').localeCompare(a.version ?? '', getLocale(), { numeric: true })
  },
}

/**
 * The category must be an id as countCandidateCategories gives it, trimmed and in lowercase: "Web"
 * would find nothing.
 */
export interface Sifting {
  tab: BrowseTab
  /** Null for all. */
  category: string | null
  sort: BrowseSort
  query: string
}

export const browseCandidates = (
  entries: readonly MarketplaceCandidate[],
  { tab, category, sort, query }: Sifting,
): MarketplaceCandidate[] =>
  filterCandidatesByTab(entries, tab, query)
    .filter((entry) => category === null || idsOf(entry).has(category))
    .toSorted(orders[sort])
