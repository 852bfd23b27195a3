/** The person's sign-ins to tool servers elsewhere. */
import type {
  AuthProvider,
  OAuthClientProvider,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client'
import { readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { aboutUs } from '#core/heldProvider.ts'
import type { Box } from '#engine/account/box.ts'
import { createSealedFiles } from '#engine/account/sealedFiles.ts'
import { createLock } from '#engine/store/lock.ts'
import { quietly } from './remote.ts'

/** Whom a sign-in is for. */
export interface SignInOwner {
  readonly name: string
  /** As the settings show it. */
  readonly url: string
}

export interface SignIn {
  client: StoredOAuthClientInformation
  tokens: StoredOAuthTokens
}

export type SignIns = ReturnType<typeof createSignIns>

export function createSignIns({ folder, box, clock }: { folder: string; box: Box; clock: Clock }) {
  const alone = createLock(join(folder, 'lock'), clock, { patienceMs: renewalMs })
  const opened = new Map<string, { sealed: string; signIn: SignIn }>()
  const files = createSealedFiles(folder)
  const sealedFor = ({ name, url }: SignInOwner) => files.read(name, url)

  /** Null when there is none. */
  async function read(owner: SignInOwner): Promise<SignIn | null> {
    const sealed = sealedFor(owner)
    if (sealed === null) return null
    const known = opened.get(owner.name)
    if (known?.sealed === sealed) return known.signIn
    const text = await box.open(sealed)
    if (text === null) throw new Error('The sign-in is locked in the system’s keyring.')
    const signIn: SignIn = JSON.parse(text)
    opened.set(owner.name, { sealed, signIn })
    return signIn
  }

  async function keep({ name, url }: SignInOwner, signIn: SignIn, asks: boolean) {
    const sealed = await box.seal(JSON.stringify(signIn), asks)
    files.write(name, url, sealed)
    opened.set(name, { sealed, signIn })
  }

  function forget(name: string) {
    opened.delete(name)
    files.remove(name)
  }

  /** Gets another token for one that the server takes no more. Only one Engine asks: most refresh tokens serve once. */
  const renew = (owner: SignInOwner, serverUrl: string, used: string | undefined) =>
    alone(async () => {
      const { auth, UnauthorizedError } = await import('@modelcontextprotocol/client')
      const signIn = await read(owner)
      if (signIn && signIn.tokens.access_token !== used) return
      if (!signIn?.tokens.refresh_token) throw new UnauthorizedError('It wants you to sign in.')
      const nowhere = 'http://127.0.0.1/'
      let tokens: StoredOAuthTokens | undefined = signIn.tokens
      const provider: OAuthClientProvider = {
        redirectUrl: nowhere,
        clientMetadata: aboutUs(nowhere),
        sdkLogger: {},
        clientInformation: () => signIn.client,
        tokens: () => tokens,
        async saveTokens(given) {
          // The person may have removed the connector meanwhile.
          if (sealedFor(owner) !== null) await keep(owner, { ...signIn, tokens: given }, false)
        },
        invalidateCredentials(what) {
          if (what === 'verifier' || what === 'discovery') return
          tokens = undefined
          forget(owner.name)
        },
        redirectToAuthorization() {
          throw new UnauthorizedError('It wants you to sign in again.')
        },
        saveCodeVerifier() {},
        codeVerifier: () => '',
      }
      await auth(provider, { serverUrl, fetchFn: patiently(clock) })
    })

  return {
    read,
    keep,
    forget,
    /** Those of all servers whose names begin so. */
    forgetAll(beginning: string) {
      const hex = Buffer.from(beginning).toString('hex')
      try {
        for (const name of readdirSync(folder)) if (name.startsWith(hex)) rmSync(join(folder, name), { force: true })
      } catch {
        // Nobody has ever signed in.
      }
    },
    isThere: (owner: SignInOwner) => sealedFor(owner) !== null,
    /** The settings show the same address in another way. */
    move(name: string, from: string, to: string) {
      const sealed = files.read(name, from)
      if (sealed !== null) files.write(name, to, sealed)
    },
    /** Another text after each change. */
    version(name: string) {
      const found = statSync(files.fileOf(name), { throwIfNoEntry: false })
      return found ? `${found.ino} ${found.mtimeMs}` : ''
    },
    /** What requests to the server carry. `serverUrl` is the address with the keys that may stand in it. */
    authFor(owner: SignInOwner, serverUrl: string): AuthProvider {
      let used: string | undefined
      return {
        async token() {
          used = (await read(owner))?.tokens.access_token
          return used
        },
        onUnauthorized: () => renew(owner, serverUrl, used),
      }
    },
  }
}

const patience = 15_000
/** It takes a few requests. */
const renewalMs = 60_000

/** Others wait while a token is renewed. */
const patiently = (clock: Clock) => {
  const ask = quietly(clock)
  return (url: string | URL, init?: RequestInit) =>
    ask(url, {
      ...init,
      signal: AbortSignal.any([AbortSignal.timeout(patience), ...(init?.signal ? [init.signal] : [])]),
    })
}
