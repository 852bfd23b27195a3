type Environment = Readonly<Record<string, string | undefined>>

/** The person's languages as BCP 47 tags, the preferred one first. Never empty. */
export function preferredLanguages(environment: Environment = process.env, fallback?: string): string[] {
  const named = namedLanguages(environment)
  // The runtime needs some 60 ms to tell.
  return named.length > 0 ? named : [fallback ?? Intl.DateTimeFormat().resolvedOptions().locale]
}

/** Those that the environment names: on Linux all there are, elsewhere mostly none. */
export function namedLanguages(environment: Environment): string[] {
  // The first of these that is set decides which language programs speak; LANGUAGE then lists more, unless that is "C".
  const locale = environment['LC_ALL'] || environment['LC_MESSAGES'] || environment['LANG'] || ''
  const list = locale && !tagOf(locale) ? [] : (environment['LANGUAGE'] ?? '').split(':')
  const tags = [...list, locale].flatMap((name) => tagOf(name) ?? [])
  return [...new Set(tags)]
}

const scripts: Record<string, string> = { latin: 'Latn', cyrillic: 'Cyrl', devanagari: 'Deva' }

/** "sr_RS.UTF-8@latin" is "sr-Latn-RS"; "C" and "POSIX" are no language. */
function tagOf(name: string): string | null {
  const [, language, region, modifier] = /^([a-z]{2,3})(?:_([A-Z]{2}|\d{3}))?(?:\.[^@]*)?(?:@(\w+))?$/i.exec(name) ?? []
  if (!language) return null
  const tag = [language, scripts[modifier?.toLowerCase() ?? ''], region].filter(Boolean).join('-')
  return Intl.getCanonicalLocales(tag)[0] ?? null
}
