/**
 * An account without an Engine that keeps it, for development against a platform on this computer: from a file with a
 * key, or from the platform's own sign-in for hosts that play back recorded work.
 */
import { readFileSync, statSync } from 'node:fs'
import { z } from '#core/schema.ts'
import type { SignInRequest } from '#core/records/account.ts'
import { AccountPerson } from '#core/records/hostState.ts'
import type { Environment } from '#main/run/run.ts'
import type { Ask } from '#main/engine/ask.ts'
import type { HeldSecrets } from './held.ts'
import { bearerShape } from './records.ts'

export interface DevSession {
  token: string
  person: AccountPerson
  /** It came from the file, and nobody has signed in. */
  dev: boolean
}

export interface DevSessionsNeeds {
  environment: Environment
  /** The platform when it runs on this computer. */
  origin: URL | null
  ask: Ask
  held: HeldSecrets
  logError(context: string, error: unknown): void
  /** Sends every window its host state. */
  announce(): void
}

export type DevSessions = ReturnType<typeof createDevSessions>

const longestKey = 4096
const isKey = (text: unknown): text is string =>
  typeof text === 'string' && text.length <= longestKey && bearerShape.test(text)

const Me = z.object({ user: z.object({ id: z.string().min(1), displayName: z.string().nullish() }) })
const SignedIn = z.object({ token: z.string().refine(isKey), person: AccountPerson })

export function createDevSessions({ environment, origin, ask, held, logError, announce }: DevSessionsNeeds) {
  let session: DevSession | null = null
  let wasRead = false

  function drop() {
    if (session) held.releaseSecret(session.token)
    session = null
  }

  function setDevSession(token: string, person: AccountPerson, dev: boolean) {
    drop()
    held.holdSecret(token)
    session = { token, person, dev }
  }

  /** Reads the file that a developer names, once. */
  async function readDevSession() {
    if (wasRead) return
    wasRead = true
    const file = environment.RIDAVUZ_DEV_SESSION_FILE?.trim()
    if (!file || !origin) return
    try {
      const token = readKey(file)
      if (token === null) return
      const { ok, body } = await ask(new URL('/api/me', origin), {
        headers: { authorization: `Bearer ${token}` },
        limitMs: 10_000,
      })
      const user = ok ? Me.safeParse(body).data?.user : undefined
      if (!user || session) return
      const name = user.displayName?.trim() || user.id
      const person = AccountPerson.safeParse({ id: user.id, name, initials: [...name][0]!.toUpperCase() }).data
      if (!person) return
      setDevSession(token, person, true)
      announce()
    } catch (error) {
      logError('dev session', error)
    }
  }

  async function devSignIn({ hint, invite }: SignInRequest): Promise<boolean> {
    if (!origin) return false
    const { ok, body } = await ask(new URL('/api/dev/sign-in', origin), {
      method: 'POST',
      body: { ...(hint && { hint }), ...(invite && { invite }) },
      limitMs: 10_000,
    }).catch((error) => {
      logError('dev sign-in', error)
      return { ok: false, body: undefined }
    })
    const signedIn = ok ? SignedIn.safeParse(body).data : undefined
    if (!signedIn) return false
    setDevSession(signedIn.token, signedIn.person, false)
    return true
  }

  return { current: () => session, drop, setDevSession, readDevSession, devSignIn }
}

/** The key in a file that only this person can read or write; null when it is another kind of file. */
function readKey(file: string): string | null {
  const found = statSync(file)
  const isOwn = process.platform === 'win32' || ((found.mode & 0o077) === 0 && found.uid === process.getuid?.())
  if (!found.isFile() || !isOwn) return null
  const text = readFileSync(file, 'utf8').trim()
  return isKey(text) ? text : null
}
