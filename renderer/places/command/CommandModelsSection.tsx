/** The providers that can answer, and what each has cost this month. */
import type { ReactNode } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import { useModelNames } from '#renderer/composer/models/catalogStore.ts'
import { ProviderMark } from '#renderer/connect/providers/rows.tsx'
import { isKeyReplaceable } from '#renderer/customize/models/providers.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import {
  credentialSourceLine,
  isProviderConnected,
  isProviderShown,
  routeIdOf,
  splitProviderName,
} from '#renderer/foundation/engine/providerRules.ts'
import { loadProviders, type Providers } from '#renderer/foundation/engine/providers.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatClockTime, formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { loadUsageByProvider, startOfMonth, type UsageByProvider } from '#renderer/shell/pieces/usage/spending.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { CommandComing, CommandFailure, CommandNotice, CommandRow, CommandRowList, CommandSection } from './pieces.tsx'
import { providerUsageMeter } from './usageMeter.ts'
import { useSectionLoad } from './useSectionLoad.ts'

/**
 * What one load brings together, spread into a single record so that `listedProviders` can take it
 * as it is.
 */
interface ModelsRecord extends Providers {
  kind: 'ready'
  /**
   * Null when the config couldn't be read, names no model, or says that its model isn't available.
   */
  model: string | null
  /**
   * Null when spending couldn't be loaded; the providers are listed all the same.
   */
  usage: UsageByProvider | null
  /**
   * In milliseconds, taken once all three answers are in. The receipt of each row shows it as a
   * clock time.
   */
  readAt: number
}

/**
 * Decides two things: whether the provider in use is listed although it is signed out, and whether
 * its row says `needs-you`.
 */
const isSignedOut = ({ credentialState }: EngineProvider) => credentialState === 'login_required'

/** One of each name: forms of the same provider are managed together. Who is used without being signed in is here too. */
export function listedProviders({ providers, current }: Providers): EngineProvider[] {
  // A map keeps the order in which names were added, so the rows follow the order of `providers`.
  const byName = new Map<string, EngineProvider>()
  for (const provider of providers) {
    const { base } = splitProviderName(provider)
    // This lets the current provider in when its login is gone; otherwise the one that most needs
    // the person could be absent from the list.
    const isInUse = isSignedOut(provider) && routeIdOf(provider) === current
    // A name is taken only once a provider has been listed under it. If the first form of a name
    // isn't connected and the second is, the second gets the row; if both are, the first does.
    if (byName.has(base) || !isProviderShown(provider)) continue
    if (isInUse || isProviderConnected(provider, current)) byName.set(base, provider)
  }
  return [...byName.values()]
}

export function CommandModelsSection({ refreshes }: { refreshes: number }): ReactNode {
  const api = useHost(({ api }) => api)
  const nameOf = useModelNames()

  const { load, reload } = useSectionLoad<ModelsRecord>(async () => {
    // The three questions go out together, so the wait is as long as the slowest and not the sum
    // of them.
    const [providers, config, usage] = await Promise.all([
      loadProviders(api),
      look(api, 'GET /v1/config'),
      loadUsageByProvider(api, startOfMonth()),
    ])
    // Only the providers are indispensable. A missing config or missing usage becomes null further
    // on and costs just a part of the text.
    if (!providers) return { kind: 'failed' }
    // Only an explicit `false` rules the model out; an answer without that field leaves it
    // standing. `||` and not `??`, so that an empty name becomes null too.
    const model = config?.model_available === false ? null : config?.model || null
    return { kind: 'ready', ...providers, model, usage, readAt: Date.now() }
  }, [api, refreshes])

  // Shared by the retry, by adding and by managing a provider: each ends in a fresh load of all
  // three answers.
  const again = () => void reload()
  const add = () => openConnect({ onConnected: again })
  // Empty until the load is ready, so conditions on its length have to check the kind as well
  // before they can say that there are no providers.
  const shown = load.kind === 'ready' ? listedProviders(load) : []
  // False until the load is ready; after that a text in either case, with the start of the month
  // or with word that usage is unavailable.
  const source =
    load.kind === 'ready' &&
    (load.usage
      ? translate('command.usage.source', { date: formatMonthDay(load.usage.since.getTime()) })
      : translate('command.usage.unavailable'))
  // The source of the figures joins the line only when there are rows for it to explain.
  return (
    <CommandSection
      title={translate('command.models')}
      line={
        source && shown.length > 0
          ? // Some languages end the short name of a month with a dot, as the sentence does.
            translate('command.models.line_source', { source: source.replace(/\.$/, '') })
          : translate('command.models.line')
      }
      actions={
        load.kind === 'ready' && (
          <>
            <Button variant="ghost" onClick={() => openCustomize('models')}>
              {translate('command.models.default')}
            </Button>
            {shown.length > 0 && <Button onClick={add}>{translate('models.add')}</Button>}
          </>
        )
      }
    >
      {load.kind === 'loading' && <CommandComing />}
      {load.kind === 'failed' && <CommandFailure text={translate('connect.error.providers')} onRetry={again} />}
      {load.kind === 'ready' && shown.length === 0 && (
        <CommandNotice>
          {translate('models.none')}
          <Button variant="primary" onClick={add}>
            {translate('models.add')}
          </Button>
        </CommandNotice>
      )}
      {load.kind === 'ready' && shown.length > 0 && (
        <CommandRowList label={translate('command.models')}>
          {shown.map((provider) => {
            // The route is the row's key, what is compared with the current one, and what the
            // connect dialog is opened for.
            const route = routeIdOf(provider)
            const name = providerDisplayName(provider)
            const isDefault = route === load.current
            // Only the default row names a model. In the others this is false, and
            // `filter(Boolean)` drops it, so that no separator is left hanging after the
            // credential line.
            const model = isDefault && load.model && nameOf(provider, load.model)
            return (
              <CommandRow
                key={route}
                mark={<ProviderMark provider={provider} size={32} />}
                name={name}
                chip={isDefault ? translate('command.chip.default') : null}
                line={[credentialSourceLine(provider), model].filter(Boolean).join(' · ')}
                state={isSignedOut(provider) ? 'needs-you' : 'ready'}
                meter={providerUsageMeter(provider, load.usage)}
                receipt={load.usage && translate('command.models.receipt', { time: formatClockTime(load.readAt) })}
                levers={
                  <Button
                    variant="ghost"
                    data-size="compact"
                    aria-label={translate('command.manage_for', { name })}
                    onClick={() =>
                      openConnect({ provider: route, replace: isKeyReplaceable(provider), onConnected: again })
                    }
                  >
                    {translate('command.manage')}
                  </Button>
                }
              />
            )
          })}
        </CommandRowList>
      )}
    </CommandSection>
  )
}
