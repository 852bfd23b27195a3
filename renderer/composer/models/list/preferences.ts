/** Which models a person wants to have at hand, and which they never want to see. */
import { useMemo } from 'react'
import { isRecord } from '#core/records/open.ts'
import { choiceByPerson, type Person, textsIn } from './byPerson.ts'

/** Keys of models and providers. */
interface Lists {
  pinned: readonly string[]
  hiddenModels: readonly string[]
  hiddenProviders: readonly string[]
}

const none: Lists = { pinned: [], hiddenModels: [], hiddenProviders: [] }

const kept = choiceByPerson<Lists>('model-preferences', {
  none,
  // Runs on what was stored and again before each write. Anything that isn't a record gives three
  // empty lists.
  read(stored) {
    const { pinned, hiddenModels, hiddenProviders } = isRecord(stored) ? stored : {}
    const lists = {
      pinned: textsIn(pinned),
      hiddenModels: textsIn(hiddenModels),
      hiddenProviders: textsIn(hiddenProviders),
    }
    // With all three lists empty nothing is worth keeping, and the person's entry is removed.
    return Object.values(lists).some((list) => list.length > 0) ? lists : null
  },
})

export interface ModelPreferences {
  pinned: ReadonlySet<string>
  /** As they are listed. */
  pinnedOrder: readonly string[]
  hiddenModels: ReadonlySet<string>
  hiddenProviders: ReadonlySet<string>
}

export function useModelPreferences(person: Person): ModelPreferences {
  const lists = kept.use(person)
  // `lists` stays the same object until the stored text changes, so the sets are not built again
  // at each render.
  return useMemo(
    () => ({
      pinned: new Set(lists.pinned),
      pinnedOrder: lists.pinned,
      hiddenModels: new Set(lists.hiddenModels),
      hiddenProviders: new Set(lists.hiddenProviders),
    }),
    [lists],
  )
}

/** Answers whether the key is in the list now. */
function toggle(person: Person, list: keyof Lists, key: string): boolean {
  const now = kept.change(person, (lists) => {
    const others = lists[list].filter((one) => one !== key)
    // Nothing was filtered out, so the key wasn't in the list and is to be added. Otherwise
    // `others` is already the result.
    const isNew = others.length === lists[list].length
    // The newest pin stands first.
    const added = list === 'pinned' ? [key, ...others] : [...others, key]
    return { ...lists, [list]: isNew ? added : others }
  })
  // Looks in the lists as they are kept after the change, not at what was intended.
  return now[list].includes(key)
}

export const togglePinnedModel = (person: Person, key: string): boolean => toggle(person, 'pinned', key)
export const toggleHiddenModel = (person: Person, key: string): boolean => toggle(person, 'hiddenModels', key)
export const toggleHiddenProvider = (person: Person, key: string): boolean => toggle(person, 'hiddenProviders', key)

/** Shows all models of a provider again. */
export function unhideProviderModels(person: Person, provider: string): void {
  // The space ends the provider's key. Without it "p p" would also match the models of "p p2".
  const isOwn = (key: string) => key.startsWith(`${provider} `)
  // Spares a write, and the news of it to all who follow the pref, when nothing of this provider
  // is hidden. Models hidden through `hiddenProviders` are not touched here.
  if (!kept.get(person).hiddenModels.some(isOwn)) return
  kept.change(person, (lists) => ({ ...lists, hiddenModels: lists.hiddenModels.filter((key) => !isOwn(key)) }))
}
