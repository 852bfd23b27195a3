/** What this window has seen conversations make: for Engines that can't list it themselves. */
import { lenient, parseJson, read, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { timeOf } from '#renderer/foundation/state/list/order.ts'
import { ARTIFACT_KINDS, type MadeItem } from './items.ts'

/**
 * The most entries that a merged index holds.
 */
export const ARTIFACT_INDEX_LIMIT = 200

/**
 * A target has to be a path, a url or a branch. `useLiveItems` leaves out pictures and texts
 * before anything gets here.
 */
const Entry = record(() => ({
  id: someWords,
  kind: z.enum(ARTIFACT_KINDS as [MadeItem['kind']]),
  title: words,
  detail: wordsOrNull,
  target: z.union([z.object({ path: words }), z.object({ url: words }), z.object({ branch: words })]),
  editedAt: wordsOrNull,
  thread: someWords,
  session: wordsOrNull,
}))
const Index = late(() => lenient(Entry))

/**
 * Without a person the list goes under `local`, so each account has its own.
 */
const keyOf = (person: string | null): PrefKey => `artifacts-local-index:${person ?? 'local'}`

/** What is there now stands for its conversations; of all others, what was there before. */
export function mergeArtifactIndex(
  kept: readonly MadeItem[],
  live: readonly MadeItem[],
  listed: ReadonlySet<string>,
): MadeItem[] {
  // A conversation in `listed` loses all its kept entries, even if `live` has none for it. With
  // entries kept of a and b and only a listed, b's stay.
  const others = kept.filter(({ thread }) => !listed.has(thread))
  // Sorting comes before the cut, so that the oldest go: of 150 others and 70 live ones, the 20
  // edited longest ago are dropped.
  return [...others, ...live].sort((a, b) => timeOf(b.editedAt) - timeOf(a.editedAt)).slice(0, ARTIFACT_INDEX_LIMIT)
}

/**
 * Where reading yields nothing, the list is empty and not null.
 */
export const readArtifactIndex = (person: string | null): readonly MadeItem[] =>
  (read(Index, parseJson(readPref(keyOf(person)))) ?? []) as MadeItem[]

export const writeArtifactIndex = (person: string | null, items: readonly MadeItem[]): void =>
  writePref(keyOf(person), JSON.stringify(items))
