import { useSyncExternalStore } from 'react'
import { createSignal } from '#core/signal.ts'
import type { BrandImage } from './logos.ts'

type Logos = Readonly<Partial<Record<string, BrandImage>>>

let logos: Logos | null = null
let loading = false
let failed = false
const arrived = createSignal()

async function load() {
  if (logos || loading) return
  loading = true
  try {
    logos = (await import('./logos.ts')).BRAND_IMAGES
  } catch {
    // Glyphs will do; the next mark tries again.
    failed = true
  }
  loading = false
  arrived.tell()
}

function follow(heard: () => void) {
  void load()
  return arrived.on(heard)
}

const nobody = () => () => {}

/** The logo; null when there is none, nothing while that isn't known yet. */
export function useLogo(service: string | undefined): BrandImage | null | undefined {
  const read = () => {
    if (service === undefined) return null
    if (!logos) return failed ? null : undefined
    return Object.hasOwn(logos, service) ? logos[service] : null
  }
  return useSyncExternalStore(service === undefined ? nobody : follow, read)
}
