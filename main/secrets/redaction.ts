/** Keeps keys, tokens, addresses and the person's home folder out of every text that leaves its place. */
import { homedir, userInfo } from 'node:os'
import { redactSecrets } from '#core/secrets/redact.ts'

export { redactSecrets, redactSecretsUpper } from '#core/secrets/redact.ts'

export type Redaction = ReturnType<typeof createRedaction>

const gone = '[redacted]'

/** What may hold a secret whatever its looks, for texts that a person sends to others. */
const generic: [shape: RegExp, put: string | ((found: string) => string)][] = [
  [
    /((?:api[_-]?key|secret|password|passwd|token|ticket|cookie|authorization|credential)s?["']? *[:=] *["']?)(?!\[redacted)(?:basic +)?[^\s"',;&]+/gi,
    `$1${gone}`,
  ],
  [/(?<=[a-z][a-z0-9+.-]*:\/\/)[^\s/@:]+:[^\s/@]+@/gi, `${gone}@`],
  [/(?<![\w.%+-])[\w.%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi, '[email]'],
  [/\b[\w-]{32,}\b/g, (run) => (/[A-Z]/.test(run) && /[a-z]/.test(run) && /\d/.test(run) ? gone : run)],
]

export function createRedaction({ homeFolders = systemHomeFolders() }: { homeFolders?: readonly string[] } = {}) {
  /** Secrets that this run holds. */
  const registered = new Set<string>()
  const homes = [...new Set(homeFolders.map((home) => home.replace(/[/\\]+$/, '')))]
    .filter((home) => home.length > 1)
    .sort(longestFirst)

  const shortenHomePath = (text: string) => homes.reduce((rest, home) => rest.replaceAll(home, '~'), text)

  /** For the host's own log: what it holds, and what addresses and headers carry. */
  function redactRegistered(text: string) {
    const clean = text
      .replace(/([?&]ticket=)[^&#\s]*/g, `$1${gone}`)
      .replace(/([?&](?:token|access_token|code)=)[^&#\s]*/gi, `$1${gone}`)
      .replace(/\b(Bearer\s+)[\w.~+/=-]+/gi, `$1${gone}`)
    // One may begin like another; the shorter one would leave the other's end standing.
    return [...registered].sort(longestFirst).reduce((rest, secret) => rest.replaceAll(secret, gone), clean)
  }

  return {
    redactRegistered,
    shortenHomePath,
    /** For all that a person may hand to others when asking for help. */
    redactForDiagnostics(text: string) {
      let clean = redactSecrets(redactRegistered(text))
      for (const [shape, put] of generic) clean = clean.replace(shape, put as string)
      return shortenHomePath(clean)
    },
    /** Whoever holds a secret registers it for as long. */
    registerSecret(value: string) {
      if (value.length >= 8) registered.add(value)
    },
    forgetSecret(value: string) {
      registered.delete(value)
    },
  }
}

const longestFirst = (a: string, b: string) => b.length - a.length

function systemHomeFolders() {
  const homes = [homedir(), process.env.HOME ?? '']
  try {
    homes.push(userInfo().homedir)
  } catch {
    // A user without an account record has no more to hide.
  }
  return homes
}
