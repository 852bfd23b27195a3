/** Catalogs that the person has removed: those that come with the application must not come back by themselves. */
import { OUR_CATALOG } from '#renderer/apps/records/plugins.ts'
import { changePrefList, readPrefList } from '#renderer/foundation/kept/prefs.ts'

const DEFAULT_MARKETPLACES = [OUR_CATALOG]

export const noteMarketplaceRemoved = (name: string): void =>
  changePrefList('removedMarketplaces', (names) => [...new Set([...names, name])])

export const forgetMarketplaceRemoved = (name: string): void =>
  changePrefList('removedMarketplaces', (names) => names.filter((one) => one !== name))

export const clearRemovedMarketplaces = (): void => changePrefList('removedMarketplaces', () => [])

/** Whatever has such a name passes for ours. */
export const isOurMarketplace = (name: string): boolean => DEFAULT_MARKETPLACES.includes(name.toLowerCase())

export const defaultMarketplaceRemoved = (): boolean => readPrefList('removedMarketplaces').some(isOurMarketplace)
