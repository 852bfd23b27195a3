import { readFileSync } from 'node:fs'

/** The platform of everybody who names no other one in their settings. The host means the same. */
export const usualPlatform = 'https://api.ridavuz.invalid'

/**
 * The origin of the platform that this person uses: `platform_url` in the settings file, or in a file of its own from
 * which a checkout takes its platform. Read anew each time, because an Engine can outlive the application that wrote it
 * there.
 */
export function platformOrigin(settingsFile: string | undefined): string {
  let settings = ''
  try {
    if (settingsFile) settings = readFileSync(settingsFile, 'utf8')
  } catch {
    // There is none.
  }
  // Below the first heading the same name means something else.
  const own = settings.split(/^\s*\[/m, 1)[0]!
  const named = /^\s*platform_url\s*=\s*(["'])(.*?)\1\s*(?:#.*)?$/m.exec(own)?.[2]
  const url = URL.parse(named ?? '')
  return url && (url.protocol === 'https:' || isHere(url.origin)) ? url.origin : usualPlatform
}

/** Whether it runs on this very computer, so that its keys open nothing anywhere else. */
export const isHere = (origin: string) => /^http:\/\/(127(\.\d+){3}|\[::1\]):\d+$/.test(origin)
