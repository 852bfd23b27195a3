/** Which model the person has chosen for each conversation in the cloud. New ones begin with what was chosen last. */
import { useSyncExternalStore } from 'react'
import { isRecord, parseJson } from '#core/records/open.ts'
import type { CloudRoute } from '#renderer/composer/models/platformProviders.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, followPref, readPref } from '#renderer/foundation/kept/prefs.ts'
import { isEffortLevel } from '#renderer/foundation/models/records.ts'

type Routes = Record<string, CloudRoute>

/**
 * How many entries each of the two prefs may hold; `keep` drops the oldest beyond that.
 */
const most = 200

/**
 * Builds a new route from checked fields, so unknown ones are dropped. Without a non-empty `model`
 * and `model_provider` there is no route, while a bad id or effort is merely left out.
 */
function readRoute(value: unknown): CloudRoute | null {
  if (!isRecord(value)) return null
  const { model, model_provider, model_provider_id: id, reasoning_effort: effort } = value
  if (typeof model !== 'string' || typeof model_provider !== 'string' || !model || !model_provider) return null
  return {
    ...{ model, model_provider },
    ...(typeof id === 'string' && id && { model_provider_id: id }),
    ...(isEffortLevel(effort) && { reasoning_effort: effort }),
  }
}

function readRoutes(text: string | null): Routes {
  const stored = parseJson(text)
  // Each entry is judged alone: an unreadable one vanishes, and the others stay.
  const all = Object.entries(isRecord(stored) ? stored : {}).flatMap(([key, value]) => {
    const route = readRoute(value)
    return route ? [[key, route] as const] : []
  })
  return Object.fromEntries(all)
}

/** The newest stands last. */
function keep(pref: PrefKey, key: string, route: CloudRoute) {
  changePref(pref, (text) => {
    // The key is taken out before it is added again, since an object keeps a known key at its old
    // place. Otherwise a route chosen again could be cut off as old.
    const { [key]: _, ...others } = readRoutes(text)
    return JSON.stringify(Object.fromEntries([...Object.entries(others), [key, route] as const].slice(-most)))
  })
}

/** By the scope of a draft: the person, and the conversation or the place in which one begins. */
function partsOf(scope: string) {
  // The scope must be the JSON text of a pair, like `["ann","new:x"]`; the cast checks nothing.
  const [person, conversation] = parseJson(scope) as [string | null, string]
  return { person: person ?? '', isNew: conversation.startsWith('new:') }
}

/** Null when none was chosen. */
export function routeOf(scope: string): CloudRoute | null {
  const { person, isNew } = partsOf(scope)
  const [pref, key] = isNew ? (['cloud-route-defaults', person] as const) : (['cloud-routes', scope] as const)
  const routes = readRoutes(readPref(pref))
  // Asks for own keys, so that a key like "constructor" doesn't find something inherited.
  return Object.hasOwn(routes, key) ? routes[key]! : null
}

export function rememberRoute(scope: string, route: CloudRoute): void {
  const { person, isNew } = partsOf(scope)
  if (!isNew) keep('cloud-routes', scope, route)
  keep('cloud-route-defaults', person, route)
}

/**
 * Stands outside the hook so that React sees the same function at each render and doesn't
 * subscribe anew.
 */
const follow = (heard: () => void) => {
  const offs = [followPref('cloud-routes', heard), followPref('cloud-route-defaults', heard)]
  return () => {
    for (const off of offs) off()
  }
}

export function useCloudRoute(scope: string): CloudRoute | null {
  // `routeOf` builds a new object at each call, which React would take for a change each time.
  // Equal texts compare as equal.
  const text = useSyncExternalStore(follow, () => JSON.stringify(routeOf(scope)))
  return readRoute(parseJson(text))
}
