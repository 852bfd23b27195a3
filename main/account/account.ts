/**
 * Who is signed in. The Engine keeps the account and its keys; this is what the rest of the host knows of it, how people
 * sign in and out, and where each request to the platform gets its key.
 */
import type { SignInRequest } from '#core/records/account.ts'
import { AccountPerson } from '#core/records/hostState.ts'
import type { Shell } from '#desktop/shell.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import type { PlatformAccount } from '#main/bridge/account.ts'
import type { AccountChanges } from '#main/bridge/bridge.ts'
import type { SignInResult, SignInService } from '#main/bridge/signIn.ts'
import type { AccountFence, AccountView, StateAccount } from '#main/state/account.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { createAsk } from '#main/engine/ask.ts'
import { sendByFetch } from '#main/engine/send.ts'
import { type AccountConnection, personIn } from './connection.ts'
import { createConnections } from './connections.ts'
import { createDevSessions } from './devSession.ts'
import { createHeldSecrets } from './held.ts'
import { accountProfile, createPlatform } from './platform.ts'
import { type AccountStatus, isSignedIn, isTold } from './records.ts'
import { createSignIns } from './signIn/signIn.ts'

export interface AccountNeeds
  extends Pick<EngineNeeds, 'clock' | 'fetch' | 'send' | 'random' | 'environment' | 'secrets'> {
  shell: { app: Pick<Shell['app'], 'onWake'>; outside: Pick<Shell['outside'], 'openUrl'> }
  build: { packaged: boolean; accounts?: boolean }
  texts: Pick<HostTexts, 'hostTranslate' | 'currentLocale'>
  /** Recorded work is played back: no Engine keeps an account. */
  replay: boolean
  system?: NodeJS.Platform
  services: { logError(context: string, error: unknown): void }
  broadcastHostState(): void
}

export type Account = ReturnType<typeof createAccount>

export function createAccount(needs: AccountNeeds) {
  const { shell, clock, fetch, environment, texts, replay, build } = needs
  const { logError } = needs.services
  const platform = createPlatform({ environment, build, fetch })
  const api = platform.platformBaseUrl()
  const held = createHeldSecrets(needs.secrets)
  const askPlatform = createAsk(sendByFetch(platform.platformFetch), clock)

  let planned = false
  /** Several things change in one moment, some of them while a state is being made. */
  function announce() {
    if (planned) return
    planned = true
    queueMicrotask(() => {
      planned = false
      needs.broadcastHostState()
    })
  }

  const connections = createConnections({
    ...{ clock, held, announce },
    ask: createAsk(needs.send, clock, { readsRefusals: true }),
    api: replay ? null : api,
    profile: accountProfile(environment),
    ended: (connection) => signIns.goOnWithout(connection),
  })
  const { accountConnectionFor, connectionOf } = connections
  const devSessions = createDevSessions({
    ...{ environment, held, logError, announce, ask: askPlatform, origin: platform.devPlatformOrigin() },
  })
  const signIns = createSignIns({
    ...{ shell, clock, api, texts, held, environment, logError, announce, accountConnectionFor },
    ask: askPlatform,
    random: needs.random,
    system: needs.system ?? process.platform,
    packaged: build.packaged,
    dropDevSession: devSessions.drop,
  })
  // No timer has run for a while, so everything that was read is old.
  shell.app.onWake(connections.refreshAll)

  const hasAccountAuthority = (connection: AccountConnection) => connection.captureAuthority()()

  /** The connection that speaks for an Engine; while no Engine can tell, one that surely knows. */
  const speaker = (engine: EngineSupervisor | null) =>
    engine ? accountConnectionFor(engine) : (connections.all().find(hasAccountAuthority) ?? null)

  function accountView(engine: EngineSupervisor | null): AccountView {
    void devSessions.readDevSession()
    const development = devSessions.current()
    if (development) {
      const message = 'Local development session from RIDAVUZ_DEV_SESSION_FILE. Not a sign-in.'
      return { signedIn: true, person: development.person, ...(development.dev && { message }) }
    }
    const connection = speaker(engine)
    const status = connection?.status ?? null
    const person = status && accountPersonOf(status)
    const signedIn = status !== null && hasAccountAuthority(connection!) && isSignedIn(status)
    // An Engine that is silent for a moment is no reason to ask anybody to sign in again.
    const expired = status !== null && !isSignedIn(status) && (person !== null || !isTold(status))
    const message =
      signIns.message() ?? troubleWith(connection) ?? (expired ? texts.hostTranslate('account.sign_in_again') : null)
    return { signedIn, person, ...(expired && { expired }), ...(message !== null && { message }) }
  }

  function troubleWith(connection: AccountConnection | null) {
    if (connection?.problem === 'upgrade') return texts.hostTranslate('account.engine_update_required')
    if (connection?.problem === 'mismatch') return texts.hostTranslate('account.connection_mismatch')
    return null
  }

  /** What an Engine surely says of somebody who is signed in there. */
  function signedInAt(engine: EngineSupervisor | null) {
    const connection = connectionOf(engine)
    const status = connection && hasAccountAuthority(connection) ? connection.status : null
    return status && isSignedIn(status) ? status : null
  }

  const accountIdOf = (engine: EngineSupervisor | null): string | null =>
    devSessions.current()?.person.id ?? signedInAt(engine)?.accountId ?? null

  function captureAccountFence(engine: EngineSupervisor | null): AccountFence {
    const signInAt = (at: EngineSupervisor | null) => {
      const status = signedInAt(at)
      return devSessions.current() ?? (status && personIn(status))
    }
    const before = signInAt(engine)
    return (now) => before !== null && signInAt(now) === before
  }

  async function leaseFrom(engine: EngineSupervisor | null, rejected?: string): Promise<string | null> {
    const development = devSessions.current()
    if (development) return development.token === rejected ? null : development.token
    try {
      return (await accountConnectionFor(engine)?.lease(rejected)) ?? null
    } catch (error) {
      logError('account connection', error)
      return null
    }
  }

  async function signOutAccount(engine: EngineSupervisor | null) {
    const connection = accountConnectionFor(engine) ?? speaker(null)
    void signIns.abandonSignIn({ claim: false })
    const development = devSessions.current()
    devSessions.drop()
    if (!replay) {
      try {
        // What was read long ago may name an account that has changed since.
        const status = connection && (hasAccountAuthority(connection) ? connection.status : await connection.refresh())
        if (!status) throw new Error('No Engine can say who is signed in')
        await connection.signOut(status.revision)
      } catch (error) {
        signIns.say(texts.hostTranslate('common.sign_out_failed'))
        logError('account sign-out', error)
        await connection?.refresh(true)
      }
    }
    if (development) connections.tellAccountChange(null, true)
    announce()
  }

  const account = {
    ...platform,
    accountView,
    accountIdOf,
    captureAccountFence,
    /** Whether a view without a person means that nobody is signed in, and not that nobody can tell. */
    isAccountKnown(engine: EngineSupervisor | null) {
      if (replay || !api || devSessions.current()) return true
      const connection = speaker(engine)
      return connection !== null && hasAccountAuthority(connection) && isTold(connection.status)
    },
    /** Reads an old status anew; false while nobody can say who is signed in. */
    async confirmAccount(engine: EngineSupervisor | null) {
      if (replay || !api || devSessions.current()) return true
      return isTold((await accountConnectionFor(engine)?.refresh()) ?? null)
    },
    onAccountChange: connections.onAccountChange,
    setAccountRefreshScope: connections.setAccountRefreshScope,
    /** The key for one request to the platform; null when there is none. */
    platformToken: (engine: EngineSupervisor | null) => leaseFrom(engine),
    refreshPlatformToken: (engine: EngineSupervisor | null, rejected: string) => leaseFrom(engine, rejected),
    async beginSignIn(request: SignInRequest, engine: () => Promise<EngineSupervisor | null>): Promise<SignInResult> {
      if (replay) return (await devSessions.devSignIn(request)) ? 'signed-in' : 'unavailable'
      return signIns.beginSignIn(engine)
    },
    /** The person, or whoever ends the application, gives up the sign-in that runs. */
    abandonSignIn: () => signIns.abandonSignIn(),
    signOutAccount,
  }
  return account satisfies StateAccount & PlatformAccount & SignInService & AccountChanges
}

/** The person as pages show them; null when nobody has signed in, or under an id that pages can't use. */
export function accountPersonOf({ accountId, displayName, organization }: AccountStatus): AccountPerson | null {
  if (!accountId) return null
  const name = (displayName?.trim() || accountId).slice(0, 120)
  const initials = (/[\p{L}\p{N}]/u.exec(name)?.[0] ?? '?').toUpperCase().slice(0, 3)
  const org = organization?.slice(0, 120)
  return AccountPerson.safeParse({ id: accountId, name, initials, ...(org && { org }) }).data ?? null
}
