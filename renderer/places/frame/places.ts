/** The places that there are. Each is fetched when it is first opened; what isn't here has no button, key or address. */
import type { ComponentType } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import type { PlaceRoute } from '#renderer/foundation/routes/routes.ts'
import { PlaceSkeleton } from './PlaceSkeleton.tsx'

/**
 * Partial, since a route's kind may have no page; the router then draws nothing. Each entry
 * imports its module inside the function and picks one named export from it, with the skeleton
 * handed along. A static import of a page would pull it into the first load.
 */
export const places: Partial<Record<PlaceRoute['kind'], ComponentType>> = {
  artifacts: lazyPart(
    async () => (await import('#renderer/places/artifacts/ArtifactsPlace.tsx')).ArtifactsPlace,
    PlaceSkeleton,
  ),
  command: lazyPart(
    async () => (await import('#renderer/places/command/CommandPlace.tsx')).CommandPlace,
    PlaceSkeleton,
  ),
  project: lazyPart(
    async () => (await import('#renderer/places/project/ProjectPlace.tsx')).ProjectPlace,
    PlaceSkeleton,
  ),
  environments: lazyPart(
    async () => (await import('#renderer/places/environments/board/EnvironmentsPlace.tsx')).EnvironmentsPlace,
    PlaceSkeleton,
  ),
  projects: lazyPart(
    async () => (await import('#renderer/places/projects/ProjectsPage.tsx')).ProjectsPage,
    PlaceSkeleton,
  ),
  pulls: lazyPart(async () => (await import('#renderer/places/pulls/PullsPage.tsx')).PullsPage, PlaceSkeleton),
  work: lazyPart(async () => (await import('#renderer/places/work/WorkPlace.tsx')).WorkPlace, PlaceSkeleton),
}

/**
 * Follows the table by itself, so a new entry needs no change here. Only own keys count:
 * 'toString' gives false, where the in operator would give true.
 */
export const hasPlace = (kind: string): boolean => Object.hasOwn(places, kind)
