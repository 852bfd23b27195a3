/** The model chip where a cloud computer answers: what it offers is what the person's account has. */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { catalogScope, useModelCatalog } from '#renderer/composer/models/catalogStore.ts'
import { useIsOnTop, useKeyNames, useThinkingKeys } from '#renderer/composer/models/chip/chipKeys.ts'
import { ChipButton } from '#renderer/composer/models/chip/ChoiceChip.tsx'
import styles from '#renderer/composer/models/chip/chip.module.css'
import { rememberRecentModel, useRecentModels } from '#renderer/composer/models/list/recents.ts'
import {
  catalogFromPlatformProviders,
  modelImageSupport,
  type PlatformCatalog,
  unlistedModelEntry,
} from '#renderer/composer/models/platformCatalog.ts'
import {
  type CloudRoute,
  loadPlatformModelProviders,
  type PlatformModelProviders,
  validatePlatformRoute,
} from '#renderer/composer/models/platformProviders.ts'
import { EffortPill } from '#renderer/composer/models/usage/EffortPill.tsx'
import { latest } from '#renderer/foundation/latest.ts'
import {
  type CatalogModel,
  type EffortLevel,
  isEffortLevel,
  modelKey,
  providerKey,
} from '#renderer/foundation/models/records.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { setCurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { useActionHandler } from '#renderer/shell/actions/handlers.ts'
import { rememberRoute, useCloudRoute } from './routes.ts'

/**
 * The code of the picker is fetched only when it is first rendered, which `isOpen` below puts off
 * until somebody opens it.
 */
const ModelPicker = lazyPart(async () => (await import('#renderer/composer/models/picker/ModelPicker.tsx')).ModelPicker)

interface CloudModelChipProps {
  /** Of the draft. */
  scope: string
  /** What the conversation itself says. */
  model: string | null
}

/**
 * The model shown comes from three sources: the route remembered under `scope`, the conversation's
 * own model and the account's default. Both the picker and the thinking level write back through
 * `apply`, which remembers a route under the same `scope`; `useCloudRoute` then brings it back as
 * `chosen`.
 */
export function CloudModelChip({ scope, model: current }: CloudModelChipProps): ReactNode {
  useLocale()
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const { providers, isLoading, load } = useAccountProviders()
  const catalog = useAccountCatalog(providers)
  const chosen = useCloudRoute(scope)
  const recents = useRecentModels(person)
  // null means never opened, and then no picker is mounted. After the first opening it stays
  // mounted and only goes between true and false.
  const [isOpen, setOpen] = useState<boolean | null>(null)
  const isOnTop = useIsOnTop()
  const keys = useKeyNames('app.thinking')

  const model = useMemo(() => shownModel(catalog, chosen, current), [catalog, chosen, current])
  // A model that is unavailable offers no levels, which leaves 'auto' alone in `options` and hides
  // the pill.
  const levels: readonly EffortLevel[] = model && !model.unavailable ? model.levels : []
  const wished = chosen?.reasoning_effort
  // The remembered wish may come from a time when the model had other levels. One that isn't in
  // the list is shown as 'auto', while the picker still gets the wish itself.
  const effort: EffortLevel = wished && levels.includes(wished) ? wished : 'auto'
  // The set drops a second 'auto' where the model lists it as well, so a length above 1 means
  // there is a real choice.
  const options = [...new Set<EffortLevel>(['auto', ...levels])]

  useEffect(() => {
    // Only a plain false counts as no images; where support isn't known, images stay allowed.
    setCurrentModel(model && { name: model.name, images: modelImageSupport(catalog, model) !== false })
    return () => setCurrentModel(null)
  }, [catalog, model])

  // Answers false and remembers nothing when the route doesn't pass the check against the
  // account's rows. Before those are read the list is empty.
  function apply({ id, key, provider: { kind, routeId } }: CatalogModel, level: string | null): boolean {
    // A route id or level that is missing is left out altogether, not written as null: spreading
    // null or false adds no key.
    const wanted: CloudRoute = {
      ...{ model: id, model_provider: kind },
      ...(routeId && { model_provider_id: routeId }),
      ...(isEffortLevel(level) && { reasoning_effort: level }),
    }
    const route = validatePlatformRoute(wanted, providers?.rows ?? [])
    if (!route) return false
    // Stores the route that the check returned, not the one put together above.
    rememberRoute(scope, route)
    rememberRecentModel(person, key)
    return true
  }

  function open() {
    if (isOpen || person === null) return
    setOpen(true)
    // Opening is also the retry: it reads again when nothing is there or the last read failed. A
    // good list is used as it stands.
    if (!providers || providers.failed) load()
  }
  useActionHandler('app.choose_model', () => isOnTop() && open())
  // A level is stored as part of a whole route. Changing it while the account's default is shown
  // therefore also fixes that model for this `scope`.
  const chooseEffort = (level: EffortLevel) => void (model && apply(model, level))
  useThinkingKeys({ isOnTop, ring: options, shown: effort, choose: chooseEffort })

  // With a catalog but no model there is nothing left to wait for, so the chip is then shown
  // without one.
  const isWaiting = person !== null && !model && !catalog
  // Only a catalog that was read without failure can prove that a model is gone. Until then its
  // name stands without the remark.
  const isGone = model?.unavailable && catalog && !catalog.failed
  const name = isGone && translate('common.pair', { a: model.name, b: translate('state.unavailable') })
  return (
    <span className={styles.group} data-model-chip-group="">
      <ChipButton
        model={name ? { ...model, name } : model}
        agent={null}
        isWaiting={isWaiting}
        isUnconnected={false}
        onClick={open}
      />
      {options.length > 1 && (
        <EffortPill
          shown={effort}
          options={options}
          onChange={chooseEffort}
          shortcut={keys.shown}
          ariaShortcut={keys.all}
        />
      )}
      {isOpen !== null && (
        <ModelPicker
          open={isOpen}
          onOpenChange={setOpen}
          catalog={catalog}
          loading={isLoading}
          failed={catalog?.failed ?? false}
          onRefresh={load}
          current={model}
          currentEffort={wished ?? null}
          defaultKey={catalog && defaultKeyOf(catalog)}
          activeProvider={model?.provider.key ?? catalog?.activeProvider ?? null}
          onApply={async (next, level) => apply(next, next.key === model?.key ? level : null)}
          recents={recents}
          pinned={none}
          hiddenModels={noneHidden}
          hiddenProviders={noneHidden}
        />
      )}
    </span>
  )
}

/**
 * Kept outside the component so that the picker gets the same objects at each render.
 */
const none: readonly string[] = []
const noneHidden: ReadonlySet<string> = new Set()

/** What the person's account has to offer; null until it is read. */
function useAccountProviders() {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const incarnation = useHost(({ state }) => state.account.incarnation ?? null)
  // One string for both parts, so that the effect and the comparison below go by value. Signed out
  // it is '[null,null]'.
  const owner = JSON.stringify([person, incarnation])
  // Each `begin()` hands out a check that holds until the next `begin()`, so of several
  // overlapping reads only the last may set state.
  const [begin] = useState(latest)
  const [isLoading, setLoading] = useState(false)
  const [read, setRead] = useState<{ owner: string; providers: PlatformModelProviders } | null>(null)

  async function load() {
    if (person === null) return
    const isLatest = begin()
    setLoading(true)
    // A read that throws becomes an empty result marked as failed, so `providers` isn't null and
    // the chip stops waiting.
    const failed = { rows: [], defaultRoute: null, failed: true }
    const providers = await loadPlatformModelProviders(api, person, incarnation).catch(() => failed)
    if (!isLatest()) return
    setLoading(false)
    setRead({ owner, providers })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account has others
  useEffect(() => {
    void load()
    // Starting a new turn without reading outdates the read under way, both when the account
    // changes and when the chip goes away.
    return () => void begin()
  }, [owner])
  // Right after a change of account `read` still holds the other one's list. Comparing `owner`
  // gives null for it already in that first render.
  return { providers: read?.owner === owner ? read.providers : null, isLoading, load: () => void load() }
}

function useAccountCatalog(providers: PlatformModelProviders | null): PlatformCatalog | null {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const scope = useHost(({ state }) => catalogScope(state))
  // The catalog of the Engine in this window, handed on below together with the account's rows.
  const { catalog: own } = useModelCatalog(api, isReady, false, scope)
  return useMemo(() => {
    if (!providers) return null
    return catalogFromPlatformProviders(providers.rows, providers.defaultRoute, providers.failed, own)
  }, [providers, own])
}

/**
 * Builds the key the same way as `shownModel` looks entries up, so the two can be compared.
 */
function defaultKeyOf({ defaults: { model, providerKind, providerRoute } }: PlatformCatalog): string | null {
  return model && providerKind ? modelKey(providerKey(providerKind, providerRoute), model) : null
}

/** Who answers the next message: as chosen here, as the conversation says, or as the account has it. */
function shownModel(catalog: PlatformCatalog | null, chosen: CloudRoute | null, current: string | null) {
  // Without a catalog `byKey` is undefined, and a chosen route still gets an entry made from its
  // own words.
  const { providers = [], models = [], byKey, defaults } = catalog ?? {}
  const entry = (id: string, kind: string, routeId: string | null) =>
    byKey?.get(modelKey(providerKey(kind, routeId), id)) ?? unlistedModelEntry(id, kind, routeId, providers, true)
  if (chosen) return entry(chosen.model, chosen.model_provider, chosen.model_provider_id ?? null)
  if (current) {
    // A conversation names only an id, without a provider. If exactly one model has it, that is
    // the one; with two of the same id the provider can't be told, so it is shown as 'unknown'.
    const named = models.filter(({ id }) => id === current)
    return named.length === 1 ? named[0]! : unlistedModelEntry(current, 'unknown', null, providers)
  }
  const { model, providerKind, providerRoute } = defaults ?? {}
  return model && providerKind ? entry(model, providerKind, providerRoute ?? null) : null
}
