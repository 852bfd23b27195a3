/** Where a person may be sent to sign in to a provider: nowhere but to that provider itself. */
const pages: Record<string, { host: string; path?: string }> = {
  'openai-codex': { host: 'auth.openai.com' },
  // No Engine of ours offers this one yet. Its own host goes here with it.
  orcarouter: { host: 'orcarouter.invalid', path: '/auth' },
}

/** The address as the browser writes it, or null. */
export function allowedSignInUrl(kind: string, text: unknown): string | null {
  const page = Object.hasOwn(pages, kind) ? pages[kind] : undefined
  if (!page || typeof text !== 'string' || !URL.canParse(text)) return null
  const url = new URL(text)
  const isPlain = url.protocol === 'https:' && !url.port && !url.username && !url.password && !url.hash
  const isTheirs = url.hostname === page.host && (page.path === undefined || url.pathname === page.path)
  return isPlain && isTheirs ? url.href : null
}
