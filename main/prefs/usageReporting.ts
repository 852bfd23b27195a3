/** Whether the Engines may report how they are used: the person's choice, unless the environment forbids it. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import { type Clock, pause } from '#core/clock.ts'
import type { UsageReportingState } from '#core/records/preferences.ts'
import { z } from '#core/schema.ts'
import type { PlatformAccount } from '#main/bridge/account.ts'
import type { ForwardRequest } from '#main/bridge/requests.ts'
import type { EngineRegistry } from '#main/engine/engine.ts'
import { withTimeout } from '#main/quit/timeLimit.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createPrefFile } from './prefFile.ts'

export interface UsageReportingNeeds {
  clock: Clock
  userData: string
  /** The host's own environment. */
  environment: Environment
  engines(): Pick<EngineRegistry<WindowContext>, 'accountEngineFor' | 'restartEnginesToApply'>
  account: Pick<PlatformAccount, 'accountIdOf' | 'confirmAccount'>
  forwardRequest: ForwardRequest
}

const Choice = z.object({ on: z.boolean() })
const offWords = ['0', 'false', 'no', 'off']
/** How long the Engines wait for the platform before they restart. */
const patienceMs = 5_000
/** How long a change waits for an Engine that starts and then knows whose account it is. */
const accountPatienceMs = 15_000

/** The variable that forbids reporting, or null. */
export function telemetryForcedOff(environment: Environment): string | null {
  const isOff = (word: string | undefined) => offWords.includes(word?.trim().toLowerCase() ?? '')
  const { DO_NOT_TRACK } = environment
  if (DO_NOT_TRACK?.trim() && !isOff(DO_NOT_TRACK)) return 'DO_NOT_TRACK'
  return ['RIDAVUZ_TELEMETRY', 'BRELLUM_TELEMETRY'].find((name) => isOff(environment[name])) ?? null
}

export function createUsageReporting(needs: UsageReportingNeeds) {
  const { clock, environment, account, forwardRequest } = needs
  const path = join(needs.userData, 'usage-reporting.json')
  // What can't be read may have been a no.
  const choice = createPrefFile(path, Choice, { on: !existsSync(path) })
  let turn: Promise<unknown> = Promise.resolve()

  const usageReportingOn = () => choice.read().on && telemetryForcedOff(environment) === null

  const usageReportingState = (): UsageReportingState => ({
    on: usageReportingOn(),
    applied: 'none',
    forcedOffByEnv: telemetryForcedOff(environment),
  })

  const setUsageReporting = (on: boolean) => void choice.write({ on })

  /** Who is signed in, null for nobody; undefined when no Engine can tell, nor will in a moment. */
  async function findPerson(window: WindowContext): Promise<string | null | undefined> {
    const end = clock.elapsed() + accountPatienceMs
    const isComing = () => window.engine !== null && !['ready', 'unavailable'].includes(window.engine.view.state)
    for (;;) {
      const engine = needs.engines().accountEngineFor(window)
      const wasComing = isComing()
      if (await account.confirmAccount(engine)) return account.accountIdOf(engine)
      if (window.window.closed || clock.elapsed() >= end || !(wasComing || isComing())) return undefined
      await pause(clock, 100)
    }
  }

  /** Lets the platform know, which reports on its own. */
  async function tellAccount(
    window: WindowContext,
    on: boolean,
    accountId: string | null | undefined,
  ): Promise<UsageReportingState['account']> {
    if (accountId === undefined) return 'failed'
    if (accountId === null) return 'signed_out'
    const { status } = await forwardRequest(window, {
      target: 'platform',
      method: 'PATCH',
      path: '/api/me/preferences',
      body: { productTelemetryEnabled: on },
      accountId,
    })
    return status >= 200 && status < 300 ? 'synced' : 'failed'
  }

  async function change(window: WindowContext, on: boolean): Promise<UsageReportingState> {
    if (telemetryForcedOff(environment) !== null) return usageReportingState()
    const isNew = on !== usageReportingOn()
    if (isNew) setUsageReporting(on)
    // First, because nobody can say whose account it is while the Engines restart.
    const person = await withTimeout(clock, findPerson(window), accountPatienceMs, undefined)
    const told = tellAccount(window, on, person).catch(() => 'failed' as const)
    await withTimeout(clock, told, patienceMs, null)
    const applied = isNew ? await needs.engines().restartEnginesToApply() : 'none'
    return { ...usageReportingState(), applied, account: await told }
  }

  return {
    usageReportingOn,
    usageReportingState,
    setUsageReporting,
    /** For the environment of every Engine. */
    telemetryEnv: (): Environment =>
      usageReportingOn() ? { RIDAVUZ_TELEMETRY_SURFACE: 'desktop' } : { RIDAVUZ_TELEMETRY: '0' },
    handlers: {
      'vl:usage-reporting-get': usageReportingState,
      /** One after the other, so that Engines and platform end with the last choice. */
      'vl:usage-reporting-set'(window, on) {
        const done = turn.then(() => change(window, on))
        turn = done.catch(() => {})
        return done
      },
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
