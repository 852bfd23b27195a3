/** Who thinks for the person: the connected providers, their models, and what new conversations begin with. */
import { type ReactNode, useState } from 'react'
import type { RouteSelection } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { useModelPreferences } from '#renderer/composer/models/list/preferences.ts'
import { UsageTrigger } from '#renderer/composer/models/usage/UsageTrigger.tsx'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { type ConfigWriteResult, setConfigValue } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import { providerDisplayName, switchProvider } from '#renderer/foundation/engine/providerModels.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { deleteProviderKey } from '#renderer/foundation/engine/providers.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { type Segment, SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { MeasuredList } from '#renderer/shell/pieces/MeasuredList.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { settingsKitStyles as kit } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { AgentsSection } from './AgentsSection.tsx'
import { DefaultModelRow, EffortRow } from './DefaultRows.tsx'
import { ModelDrawer } from './ModelDrawer.tsx'
import styles from './models.module.css'
import { ModelsProviderRow } from './ModelsProviderRow.tsx'
import { connectedProviders, type Filter, FILTERS, hasFailed, inOrder, isFound, keyOf, passes } from './providers.ts'
import { useModelLists } from './useModelLists.ts'
import { type ModelsRecord, useModelsRecord } from './useModelsRecord.ts'

type Page = ReturnType<typeof useModelsRecord>

/** With the last provider goes all that was there to choose from. */
const handsFocusToAdding = handsFocusWithin('[data-models-page]', '[data-models-add]')

/** `titled`: whoever shows the page among others names it there. */
export function ModelsPage({ titled = true }: { titled?: boolean }): ReactNode {
  useLocale()
  const page = useModelsRecord()
  const { api, record, hasFailed, agents, reload } = page
  const actions = record && (
    <div className={styles.actions}>
      <UsageTrigger triggerLabel={translate('usage.title')} side="bottom" />
      <Button variant="primary" data-models-add="" onClick={() => openConnect({ onConnected: () => void reload() })}>
        {translate('models.add')}
      </Button>
    </div>
  )
  return (
    <div className={styles.page} data-models-page="">
      {titled ? (
        <CustomizePageHeader
          title={translate('customize.models')}
          subtitle={translate('customize.models.subtitle')}
          action={actions}
        />
      ) : (
        actions
      )}
      {record ? (
        <>
          <Providers page={page} record={record} />
          <AgentsSection {...{ api, agents }} />
        </>
      ) : hasFailed ? (
        <div role="alert" className={styles.failed}>
          <StatusLine
            state="blocked"
            word={translate('state.blocked')}
            detail={translate('connect.error.providers')}
            multiline
          />
          <Button onClick={() => void reload()}>{translate('action.try_again')}</Button>
        </div>
      ) : (
        <div role="status" aria-busy aria-label={translate('composer.menu_loading')} className={styles.waiting}>
          <Skeleton height={120} />
          <Skeleton height={44} />
          <Skeleton height={44} />
        </div>
      )}
    </div>
  )
}

function Providers({ page, record }: { page: Page; record: ModelsRecord }) {
  const { api, reload } = page
  const toasts = useToastManager()
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const preferences = useModelPreferences(person)
  const lists = useModelLists(api, () => void reload())
  const [search, setSearch] = useState('')
  const [filter, setFilter] = useState<Filter>('all')
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set())
  const [confirming, setConfirming] = useState<string | null>(null)

  const { current, model, effortRow } = record
  const { hiddenProviders } = preferences
  const connected = inOrder(connectedProviders(record.providers, current), current, hiddenProviders)
  const isHidden = (provider: EngineProvider) => hiddenProviders.has(keyOf(provider))
  const shown = connected.filter((one) => passes(one, filter, isHidden(one)) && isFound(one, search))

  async function report(change: Promise<ConfigWriteResult>) {
    const result = await change
    toastConfigResult(toasts, result, () => void reload())
    // Whoever has changed something has also told everybody to read.
    if (result.kind !== 'applied') void reload()
  }

  const chooseDefault = (provider: EngineProvider, id: string, selection: RouteSelection | null) =>
    void report(switchProvider(api, provider, id, selection))

  async function disconnect(provider: EngineProvider) {
    const isDone = await deleteProviderKey(api, provider)
    const name = { provider: providerDisplayName(provider) }
    toasts.add({ title: isDone ? translateLive('settings.disconnected', name) : translateLive('settings.not_saved') })
    if (!isDone) void reload()
    return isDone
  }

  function toggle(provider: EngineProvider) {
    const key = keyOf(provider)
    const others = [...open].filter((one) => one !== key)
    setOpen(new Set(open.has(key) ? others : [...others, key]))
    if (!open.has(key) && lists.get(provider) === undefined) lists.read(provider)
  }

  function renewed(provider: EngineProvider) {
    void reload()
    // Another key may open other models.
    if (lists.get(provider)) lists.read(provider)
  }

  return (
    <section className={kit.section}>
      <div className={kit.head}>
        <h2>{translate('models.ridavuz')}</h2>
        <span className={styles.count}>{connected.length}</span>
      </div>
      {connected.length === 0 && <p className={styles.none}>{translate('models.none')}</p>}
      {connected.length > 0 && (
        <>
          <div className="card">
            <DefaultModelRow {...{ api, record, preferences }} providers={connected} onChoose={chooseDefault} />
            {effortRow && model && (
              <EffortRow
                api={api}
                record={{ ...record, effortRow }}
                onChoose={(value) => void report(setConfigValue(api, 'reasoning_effort', value))}
              />
            )}
          </div>
          <p className={styles.note}>{translate('models.scope_note')}</p>
          <div ref={handsFocusToAdding} className={styles.sift}>
            <SearchField
              label={translate('models.search_providers')}
              placeholder={translate('models.search_providers')}
              value={search}
              onValueChange={setSearch}
            />
            <SegmentedControl
              aria-label={translate('model.providers')}
              value={filter}
              onValueChange={(next) => setFilter(next)}
              options={filterOptions(filter, {
                hidden: connected.filter(isHidden).length,
                attention: connected.filter(hasFailed).length,
              })}
            />
          </div>
          {shown.length === 0 && (
            <p role="status" className={styles.none}>
              {translate('models.empty_filter')}
            </p>
          )}
          {shown.length > 0 && (
            <MeasuredList
              className={styles.list}
              label={translate('model.providers')}
              count={shown.length}
              expanded={shown.some((provider) => open.has(keyOf(provider)))}
            >
              {shown.map((provider) => {
                const key = keyOf(provider)
                const inUse = routeIdOf(provider) === current ? model : null
                return (
                  <ModelsProviderRow
                    key={key}
                    {...{ provider, inUse, person, preferences }}
                    isOpen={open.has(key)}
                    isRefreshing={lists.isRefreshing(provider)}
                    isConfirming={confirming === key}
                    onToggle={() => toggle(provider)}
                    onRefresh={() => lists.refresh(provider)}
                    onRenewed={() => renewed(provider)}
                    onConfirm={(isAsked) => setConfirming(isAsked ? key : null)}
                    onDisconnect={() => disconnect(provider)}
                  >
                    <ModelDrawer
                      {...{ provider, inUse, person, preferences }}
                      models={lists.get(provider) ?? null}
                      onChoose={({ id, route }) => chooseDefault(provider, id, route?.selection ?? null)}
                    />
                  </ModelsProviderRow>
                )
              })}
            </MeasuredList>
          )}
        </>
      )}
    </section>
  )
}

/** What would find nothing isn't offered, unless it is what one looks at. */
function filterOptions(chosen: Filter, counts: { hidden: number; attention: number }) {
  return FILTERS.flatMap((value): Segment<Filter>[] => {
    const label = translate(`models.filter.${value}`)
    if (value === 'all' || value === 'visible') return [{ value, label }]
    return counts[value] > 0 || value === chosen ? [{ value, label: `${label} (${counts[value]})` }] : []
  })
}
