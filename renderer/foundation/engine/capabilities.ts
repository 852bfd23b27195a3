/** What this Engine can that others can't. It is asked once, and again after another one may have taken its place. */
import { useEffect, useState } from 'react'
import type { Capability } from '#core/engine/info.ts'
import { record, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { createSignal } from '#core/signal.ts'
import { type EngineHost, lookAs } from '#renderer/foundation/failure/ask.ts'

type Capabilities = Partial<Record<Capability, unknown>>

/** Pages need less than a host demands. */
const Able = record(() => ({ capabilities: z.record(words, z.unknown()).catch({}) }))

/** Asked anew. Null when it can't say now. */
export const readCapabilities = async (host: EngineHost): Promise<Capabilities | null> =>
  (await lookAs(host, Able, 'GET /v1/runtime/info'))?.capabilities ?? null

const probes = new WeakMap<EngineHost, Promise<Capabilities>>()

function probe(host: EngineHost): Promise<Capabilities> {
  const known = probes.get(host)
  if (known) return known
  const asked = readCapabilities(host).then((capabilities) => {
    // It may well be able to, and only can't say so now.
    if (!capabilities && probes.get(host) === asked) probes.delete(host)
    return capabilities ?? {}
  })
  probes.set(host, asked)
  return asked
}

export const supports = async (host: EngineHost, capability: Capability): Promise<boolean> =>
  (await probe(host))[capability] === true

/** Reads can be narrowed to the folder that a conversation works in. */
export const supportsThreadScopedReads = (host: EngineHost): Promise<boolean> => supports(host, 'thread_scoped_reads')

/** It asks before another company carries out a search. */
export const supportsSearchConsent = (host: EngineHost): Promise<boolean> => supports(host, 'search_consent')

const reset = createSignal<[host: EngineHost]>()

/** For what else is known of an Engine only until another one may answer. */
export const onCapabilityCachesReset = reset.on

export function resetCapabilityCaches(host: EngineHost): void {
  probes.delete(host)
  reset.tell(host)
}

/** Names what the Engine is now known by: another object after a reset. */
export const probeOf = (host: EngineHost): object | undefined => probes.get(host)

/** False until the Engine has answered. */
export function useSearchConsentSupport(host: EngineHost, enabled: boolean): boolean {
  const [answer, setAnswer] = useState<{ host: EngineHost; supported: boolean } | null>(null)
  useEffect(() => {
    if (!enabled) return
    let isOver = false
    void supportsSearchConsent(host).then((supported) => {
      if (!isOver) setAnswer({ host, supported })
    })
    return () => {
      isOver = true
      setAnswer(null)
    }
  }, [host, enabled])
  return enabled && answer?.host === host && answer.supported
}
