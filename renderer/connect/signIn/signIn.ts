/**
 * Signs a person in to a provider in their browser, and waits for that. At most one sign-in is open at a time, and none
 * outlives the dialog.
 */
import type { Clock } from '#core/clock.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { announceConfigChanged } from '#renderer/foundation/engine/configChanged.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { allowedSignInUrl } from './address.ts'
import { beginAtEngine, beginAtHost, type Cancel, isHostSignIn, type SignInHost } from './attempts.ts'

export interface BrowserStep {
  kind: 'browser'
  provider: EngineProvider
  /** Null until the sign-in has begun. */
  attempt: string | null
  url: string | null
  problem: 'expired' | 'failed' | null
}

interface SignInNeeds {
  api: SignInHost
  workspace: string | null
  clock: Clock
  /** Says that the dialog goes on from here; what is still under way then comes too late. */
  begin(): () => boolean
  show(step: BrowserStep): void
  finishConnect(provider: EngineProvider): void
}

const pollMs = 1200
const patience = 5

export function createSignIn({ api, workspace, clock, begin, show, finishConnect }: SignInNeeds) {
  let open: { provider: EngineProvider; cancel: Cancel } | null = null
  let stopPolling = () => {}

  /** Answers the provider when the person was quicker. */
  async function takeBack(): Promise<EngineProvider | null> {
    stopPolling()
    const given = open
    open = null
    if (!given || !(await given.cancel())) return null
    announceConfigChanged()
    return given.provider
  }

  async function start(provider: EngineProvider) {
    const isLatest = begin()
    const done = await takeBack()
    if (!isLatest()) return
    if (done?.id === provider.id && routeIdOf(done) === routeIdOf(provider)) return finishConnect(provider)

    const step = { kind: 'browser', provider, attempt: null, url: null, problem: null } as const
    const fail = (reason?: string | null) => {
      if (isLatest()) show({ ...step, problem: reason === 'expired' ? 'expired' : 'failed' })
    }
    const succeed = () => {
      open = null
      announceConfigChanged()
      finishConnect(provider)
    }
    const remember = (cancel: Cancel) => {
      open = { provider, cancel }
    }

    show(step)
    const isHosts = isHostSignIn(provider)
    const attempt = await (isHosts ? beginAtHost(api, workspace, remember) : beginAtEngine(api, provider))
    if (!isLatest()) {
      // The host's was taken back by whoever went on.
      if (!isHosts && attempt && attempt !== 'connected' && (await attempt.cancel())) announceConfigChanged()
      return
    }
    if (!attempt) return fail()
    if (attempt === 'connected') return succeed()
    remember(attempt.cancel)

    const url = allowedSignInUrl(provider.id, attempt.url)
    if (attempt.url && !url) {
      await takeBack()
      return fail()
    }
    show({ ...step, attempt: attempt.id, url })
    if (url && !isHosts) api.openExternal(url).catch(() => {})

    let misses = 0
    const poll = async () => {
      const now = await attempt.poll().catch(() => null)
      if (!isLatest()) return
      if (now?.status === 'connected') return succeed()
      if (now && now.status !== 'waiting') return fail(now.status === 'expired' ? now.status : now.reason)
      misses = now ? 0 : misses + 1
      if (misses < patience) wait()
      else fail()
    }
    function wait() {
      stopPolling = clock.after(pollMs, () => void poll())
    }
    wait()
  }

  return { start, takeBack }
}
