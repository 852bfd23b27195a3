/** The pages of apps, as their servers have last sent them. */
import { systemClock } from '#core/clock.ts'
import { type McpResourceResult, readMcpResource } from '#renderer/apps/connectors/calls.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'

const MOST_HELD = 16
/** Another window may have brought a newer one, and nobody tells this one. */
const HELD_MS = 300_000

interface Held {
  answer: Promise<McpResourceResult>
  /** Null while it is being read. */
  since: number | null
}

const resources = new Map<string, Held>()

export interface McpAppPlace {
  scopeKey: string
  server: string
  uri: string
  workspace: string | null
}

/** `force`: whatever is held, but not beside a reading that is under way. */
export function readMcpAppResource(api: EngineHost, place: McpAppPlace, force = false): Promise<McpResourceResult> {
  const { scopeKey, server, uri, workspace } = place
  const key = JSON.stringify([scopeKey, server, uri])
  const known = resources.get(key)
  if (known && (known.since === null || (!force && systemClock.elapsed() - known.since < HELD_MS))) return known.answer

  const held: Held = { answer: readMcpResource(api, server, uri, workspace), since: null }
  resources.delete(key)
  resources.set(key, held)
  if (resources.size > MOST_HELD) resources.delete(resources.keys().next().value!)
  void held.answer.then(({ ok }) => {
    held.since = systemClock.elapsed()
    if (!ok && resources.get(key) === held) resources.delete(key)
  })
  return held.answer
}

export const forgetMcpAppResources = (): void => resources.clear()
