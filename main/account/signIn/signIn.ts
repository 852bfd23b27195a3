/**
 * Signing the person in, one sign-in at a time. It takes minutes, and meanwhile they can begin again, give up, or quit:
 * a sign-in that is no longer the running one takes back what it has done, and never touches what the next one says.
 */
import { hostname } from 'node:os'
import { type Clock, pause } from '#core/clock.ts'
import type { Shell } from '#desktop/shell.ts'
import type { SignInResult } from '#main/bridge/signIn.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Environment } from '#main/run/run.ts'
import { safeExternalUrl } from '#main/web/addresses.ts'
import type { Ask } from '#main/engine/ask.ts'
import { type AccountConnection, AccountConnectionError } from '#main/account/connection.ts'
import type { HeldSecrets } from '#main/account/held.ts'
import { type AccountStatus, PlatformAuthBundle } from '#main/account/records.ts'
import { type DesktopSignIn, SignInExchangeError, startDesktopSignIn, urlToOpen } from './attempt.ts'
import { callbackPageCopy, type SignInTexts } from './callbackPage.ts'

export interface SignInNeeds {
  shell: { outside: Pick<Shell['outside'], 'openUrl'> }
  clock: Clock
  ask: Ask
  random(bytes: number): Uint8Array
  environment: Environment
  /** The system that the host runs on. */
  system: NodeJS.Platform
  packaged: boolean
  /** The platform; null without one. */
  api: URL | null
  texts: SignInTexts
  held: HeldSecrets
  logError(context: string, error: unknown): void
  accountConnectionFor(engine: EngineSupervisor | null): AccountConnection | null
  /** The account takes the place of one that was there for development. */
  dropDevSession(): void
  /** Sends every window its host state. */
  announce(): void
}

/** The sign-in that runs, and how far it has come. */
interface Running {
  live: AccountConnection | null
  /** Gives the Engine that can hold the account now; null when there is none any more. */
  engine(): Promise<EngineSupervisor | null>
  /** While another Engine is sought, because the first has ended. */
  moving: Promise<void> | null
  /** Under which the Engines take the account. */
  revision: string | null
  attempt: DesktopSignIn | null
}

const retryMs = [1_000, 2_000]

export type SignIns = ReturnType<typeof createSignIns>

export function createSignIns(needs: SignInNeeds) {
  const { shell, clock, ask, api, texts, held, logError, announce } = needs
  let running: Running | null = null
  /** What the last sign-in left to say. */
  let message: string | null = null

  const cancelClaim = ({ live, revision }: Running) =>
    live && revision !== null
      ? live.cancel(revision).catch((error) => void logError('sign-in cancel', error))
      : Promise.resolve()

  /** Ends the sign-in that runs. Without `claim` its Engine is gone, or about to forget it anyway. */
  async function abandonSignIn({ claim = true } = {}) {
    const old = running
    running = null
    message = null
    old?.attempt?.cancel()
    if (old && claim) await cancelClaim(old)
  }

  async function beginSignIn(engine: () => Promise<EngineSupervisor | null>): Promise<SignInResult> {
    const abandoned = abandonSignIn()
    const mine: Running = { live: null, engine, moving: null, revision: null, attempt: null }
    running = mine
    announce()
    const holding: string[] = []
    const hold = (secret: string) => {
      holding.push(secret)
      held.holdSecret(secret)
    }
    try {
      await abandoned
      const holder = await engine()
      return running === mine ? await runDesktopSignIn(mine, holder, hold) : 'cancelled'
    } catch (error) {
      logError('account connection', error)
      return finish(mine, 'failed')
    } finally {
      for (const secret of holding) held.releaseSecret(secret)
    }
  }

  /** Says how it ended, unless another sign-in has the word by now. */
  function finish(mine: Running, result: SignInResult): SignInResult {
    if (running !== mine) return 'cancelled'
    running = null
    message = result === 'failed' || result === 'timeout' ? texts.hostTranslate(`signin.${result}` as const) : null
    announce()
    return result
  }

  async function runDesktopSignIn(
    mine: Running,
    engine: EngineSupervisor | null,
    hold: (secret: string) => void,
  ): Promise<SignInResult> {
    const live = needs.accountConnectionFor(engine)
    const platform = platformName(needs.system)
    if (!live || !platform || !api) return finish(mine, 'unavailable')
    mine.live = live
    /** Ends it without an account. */
    const giveUp = (result: SignInResult) => {
      void cancelClaim(mine)
      return finish(mine, result)
    }

    let attempt: DesktopSignIn
    try {
      mine.revision = (await live.claim()).revision
      if (running !== mine) return giveUp('cancelled')
      attempt = await startDesktopSignIn({
        ...{ api, ask, clock, random: needs.random, hold, platform },
        copy: callbackPageCopy(texts),
        deviceName: deviceName(needs.environment, needs.system),
      })
    } catch (error) {
      logError('sign-in start', error)
      return giveUp('failed')
    }
    mine.attempt = attempt
    const url = urlToOpen(attempt.authorizationUrl, needs.packaged)
    if (running !== mine || url === null) {
      attempt.cancel()
      return giveUp('failed')
    }
    announce()
    openPage(url).then(
      (opened) => opened || logError('sign-in browser', new Error('The browser did not open')),
      (error) => logError('sign-in browser', error),
    )

    const code = await attempt.code
    if (running !== mine || code === null) return giveUp(attempt.timedOut() ? 'timeout' : 'cancelled')
    const auth = await exchange(mine, attempt, code)
    const bundle = PlatformAuthBundle.safeParse(auth).data
    if (!bundle) return giveUp('failed')
    hold(bundle.accessToken)
    hold(bundle.refreshToken)
    await mine.moving
    if (running !== mine) {
      void endSession(bundle)
      return giveUp('cancelled')
    }
    return keep(mine, mine.live, bundle)
  }

  /**
   * The Engine has ended while the person is in their browser: their window may have gone to another folder. All Engines
   * share the account and know of this sign-in, so another one can take what it brings.
   */
  async function moveOn(mine: Running) {
    // When all Engines start anew, the one that is found first may be stopped as well.
    for (const waitMs of [...retryMs, null]) {
      const next = needs.accountConnectionFor(await mine.engine().catch(() => null))
      await next?.refresh()
      if (running !== mine) return
      if (next) {
        mine.live = next
        return
      }
      if (waitMs !== null) await pause(clock, waitMs)
    }
    if (running !== mine) return
    void abandonSignIn({ claim: false })
    message = texts.hostTranslate('signin.failed')
    announce()
  }

  /** By the rules for every address that leaves for the system's browser. */
  async function openPage(address: string) {
    const url = safeExternalUrl(address, { local: !needs.packaged })
    return url !== null && shell.outside.openUrl(url)
  }

  async function exchange(mine: Running, attempt: DesktopSignIn, code: string): Promise<unknown> {
    for (const waitMs of [...retryMs, null]) {
      try {
        return await attempt.exchange(code)
      } catch (error) {
        const again = error instanceof SignInExchangeError && error.retryable && waitMs !== null
        if (!again || running !== mine) {
          logError('sign-in exchange', error)
          return null
        }
        await pause(clock, waitMs)
      }
      if (running !== mine) return null
    }
  }

  /** Hands the account to the Engine, and looks whether it is there. */
  async function keep(mine: Running, live: AccountConnection, bundle: PlatformAuthBundle): Promise<SignInResult> {
    const isOurs = (status: AccountStatus | null) =>
      status?.sessionId === bundle.session.id && status.accountId === bundle.user.id
    let superseded = false
    const imported = await live.import(bundle, mine.revision!, true).catch((error) => {
      logError('sign-in save', error)
      superseded = error instanceof AccountConnectionError && error.code === 'account_import_superseded'
      if (superseded) void endSession(bundle)
      return null
    })
    const status = await live.refresh(true)
    const took = isOurs(status) && live.captureAuthority()()
    if (running === mine) {
      if (took) needs.dropDevSession()
      return finish(mine, took ? 'signed-in' : 'failed')
    }

    // Given up while it was being saved: the account must not stay.
    let unconfirmed: boolean
    if (imported && isOurs(imported)) unconfirmed = !(await takeBack(live, imported.committedRevision, isOurs))
    else unconfirmed = !superseded && (!status || status.revision === mine.revision || took)
    if (unconfirmed && message === null) {
      message = texts.hostTranslate('signin.cancel_unconfirmed')
      announce()
    }
    return 'cancelled'
  }

  /** Answers whether the account is surely gone. */
  async function takeBack(live: AccountConnection, revision: string, isOurs: (status: AccountStatus) => boolean) {
    try {
      if (await live.discardImport(revision)) return true
      const status = await live.refresh(true)
      return status !== null && (status.state === 'signed_out' || !isOurs(status))
    } catch (error) {
      logError('sign-in cancellation', error)
      return false
    }
  }

  /** Nobody will use these keys: the platform need not keep their session. */
  async function endSession({ refreshToken }: PlatformAuthBundle) {
    try {
      await ask(new URL('/api/auth/logout', api!), { method: 'POST', body: { refreshToken }, limitMs: 10_000 })
    } catch (error) {
      logError('unused sign-in', error)
    }
  }

  return {
    beginSignIn,
    abandonSignIn,
    /** The Engine that was to hold the account has ended. */
    goOnWithout(live: AccountConnection) {
      if (running?.live === live) running.moving = moveOn(running)
    },
    message: () => (running ? texts.hostTranslate('signin.waiting') : message),
    say(words: string | null) {
      message = words
    },
  }
}

const platformName = (system: NodeJS.Platform) =>
  (({ darwin: 'macos', win32: 'windows', linux: 'linux' }) as const)[system as 'linux'] ?? null

/** What the person knows this computer by. */
export function deviceName({ COMPUTERNAME }: Environment, system: NodeJS.Platform, host = hostname()): string {
  const name = (COMPUTERNAME || host).trim().replace(/\s+/g, ' ').slice(0, 80)
  return name || { win32: 'This PC', linux: 'This computer' }[system as string] || 'This Mac'
}
