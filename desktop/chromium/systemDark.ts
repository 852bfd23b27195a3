/**
 * Whether the system prefers dark. Only pages are told, and the first window needs its colour before there is one: until
 * a page speaks, what the last run heard holds.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createSignal } from '#core/signal.ts'

export function createSystemDark(profileFolder: string) {
  const file = join(profileFolder, 'RidavuzColorScheme')
  const changed = createSignal<[boolean]>()
  let dark: boolean | null = null
  try {
    const scheme = readFileSync(file, 'utf8')
    if (scheme) dark = scheme === 'dark'
  } catch {
    // The first start.
  }

  return {
    /** Null when no page has ever said it. */
    now: () => dark,
    onChange: changed.on,
    /** A page says what the system prefers. */
    saw(now: boolean) {
      if (now === dark) return
      dark = now
      try {
        writeFileSync(file, now ? 'dark' : 'light')
      } catch {
        // The next start may begin in the other colour.
      }
      changed.tell(now)
    },
  }
}
