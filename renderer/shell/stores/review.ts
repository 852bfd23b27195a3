/**
 * Which changes the review shows for each conversation, and at which file it was left. Whoever opens it from elsewhere says
 * so first: a file that was committed stands only among those of the session.
 */
import { createStore } from 'zustand/vanilla'
import { z } from '#core/schema.ts'
import { changePrefList, readPrefList } from '#renderer/foundation/kept/prefs.ts'
import { hookOf } from './hook.ts'

/** The conversation's own changes, what no commit holds, or all that the branch has. */
export type ReviewScope = 'session' | 'working' | 'branch'

export interface ReviewPlace {
  /** Null: nobody has chosen. */
  scope: ReviewScope | null
  path: string | null
}

const nowhere: ReviewPlace = { scope: null, path: null }

/** A line of the kept list. */
const Kept = z.object({
  scope: z.enum(['session', 'working', 'branch']).nullable(),
  path: z.string().nullable(),
  thread: z.string().nullable(),
})

function readPlaces(): ReadonlyMap<string | null, ReviewPlace> {
  const lines = readPrefList('review.places').flatMap((line) => {
    try {
      return [Kept.parse(JSON.parse(line))]
    } catch {
      return []
    }
  })
  return new Map(lines.map(({ thread, ...place }) => [thread, place]))
}

const ReviewPlaces = createStore(() => ({ places: readPlaces() }))

/** `thread` is null for the review of the window's folder. */
export const readReviewPlace = (thread: string | null): ReviewPlace =>
  ReviewPlaces.getState().places.get(thread) ?? nowhere

const usePlaces = hookOf(ReviewPlaces)
export const useReviewPlace = (thread: string | null): ReviewPlace =>
  usePlaces(({ places }) => places.get(thread)) ?? nowhere

export function rememberReviewPlace(thread: string | null, change: Partial<ReviewPlace>): void {
  const place = { ...readReviewPlace(thread), ...change }
  const old = readReviewPlace(thread)
  if (old.scope === place.scope && old.path === place.path) return
  ReviewPlaces.setState(({ places }) => ({ places: new Map(places).set(thread, place) }))
  const isOther = (line: string) => !line.endsWith(`"thread":${JSON.stringify(thread)}}`)
  changePrefList('review.places', (lines) => [JSON.stringify({ ...place, thread }), ...lines.filter(isOther)])
}

export const rememberReviewScope = (thread: string | null, scope: ReviewScope): void =>
  rememberReviewPlace(thread, { scope })
