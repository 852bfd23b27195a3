/** One list of all that the catalogs offer. Several often have the same plugin: it stands there once, under all its names. */
import type { Marketplace, PluginCandidate } from '#core/engine/plugins.ts'
import { candidateInWords, OUR_CATALOG } from '#renderer/apps/records/plugins.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { candidateCategories, candidateKeywords, isSkillCandidate, uniqueTexts } from './categories.ts'

export interface MarketplaceCandidate {
  /** Only one of the list has it. */
  key: string
  /** The catalog that it is installed from. */
  market: string
  marketLabel: string
  candidate: PluginCandidate
  isOfficial: boolean
  isSkill: boolean
  aliases: string[]
}

export const marketplaceLabel = ({ name, display_name }: Pick<Marketplace, 'name' | 'display_name'>): string =>
  display_name?.trim() || readableId(name)

const marketplaceRank = ({ name, tier }: Marketplace) => (name === OUR_CATALOG ? 0 : tier === 'official' ? 1 : 2)

/** What else a catalog can say of a package: where it lies, or where one reads about it. */
const packageAddresses = [
  /^https?:\/\/[^/]+\/((?:@[^/]+\/)?[^/]+)\/-\/[^/?#]+\.tgz(?:[?#]|$)/i,
  /^https?:\/\/(?:www\.)?npmjs\.com\/package\/((?:@[^/?#]+\/)?[^/?#]+)/i,
]

function packageOf({ name, homepage, install }: PluginCandidate): string | undefined {
  const spec = install.spec?.trim() ?? ''
  if (/^npm:/i.test(spec)) {
    const rest = spec.slice('npm:'.length)
    // The first "@" belongs to the name, a later one to the version.
    const version = rest.lastIndexOf('@')
    const found = version > 0 ? rest.slice(0, version) : rest
    if (found) return found
  }
  const [file, page] = packageAddresses
  const named = name.trim()
  return file!.exec(spec)?.[1] ?? page!.exec(homepage?.trim() ?? '')?.[1] ?? (named.startsWith('@') ? named : undefined)
}

/** The same for the same plugin, whoever offers it. */
export function candidateKey(candidate: PluginCandidate): string {
  const found = packageOf(candidate)
  return found ? `npm:${found.toLowerCase()}` : `name:${candidate.name.trim().toLowerCase()}`
}

function offerOf(market: Marketplace, candidate: PluginCandidate): MarketplaceCandidate {
  const { name, display_name } = candidate
  const categories = candidateCategories(candidate)
  return {
    key: candidateKey(candidate),
    market: market.name,
    marketLabel: marketplaceLabel(market),
    candidate: {
      ...candidateInWords(candidate, market.name),
      ...{ categories, keywords: candidateKeywords(candidate, categories) },
    },
    // By its catalog alone: what that says of authors anybody can write.
    isOfficial: marketplaceRank(market) < 2,
    isSkill: isSkillCandidate(candidate),
    aliases: uniqueTexts([name, display_name]),
  }
}

/** Where it comes from, and who made it, stays as the first catalog has it. */
function joined(first: MarketplaceCandidate, other: MarketplaceCandidate): MarketplaceCandidate {
  const [held, more] = [first.candidate, other.candidate]
  return {
    ...first,
    isSkill: first.isSkill || other.isSkill,
    aliases: uniqueTexts([...first.aliases, ...other.aliases]),
    candidate: {
      ...held,
      existing_plugin: held.existing_plugin ?? more.existing_plugin,
      platforms: held.platforms.length > 0 ? held.platforms : more.platforms,
      categories: uniqueTexts([...held.categories, ...more.categories]),
      keywords: uniqueTexts([...held.keywords, ...more.keywords]),
    },
  }
}

/** Ours come first, then what is official. */
export function mergeMarketplaceCandidates(marketplaces: readonly Marketplace[]): MarketplaceCandidate[] {
  const byKey = new Map<string, MarketplaceCandidate>()
  for (const market of marketplaces.toSorted((a, b) => marketplaceRank(a) - marketplaceRank(b))) {
    for (const candidate of market.candidates) {
      const offer = offerOf(market, candidate)
      const first = byKey.get(offer.key)
      byKey.set(offer.key, first ? joined(first, offer) : offer)
    }
  }
  return [...byKey.values()]
}
