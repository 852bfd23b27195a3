import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Place } from './place.ts'

/** Writes a browser that is always started with these flags too, and answers the environment that names it. */
export function browserWith(place: Place, ...flags: string[]): Record<string, string> {
  const browser = join(place.root, 'browser')
  const real = place.environment['RIDAVUZ_BROWSER'] ?? 'chromium'
  writeFileSync(browser, `#!/bin/sh\nexec "${real}" ${flags.join(' ')} "$@"\n`)
  chmodSync(browser, 0o755)
  return { RIDAVUZ_BROWSER: browser }
}
