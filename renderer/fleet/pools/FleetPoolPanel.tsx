/** Which models of a provider the workers of missions may use. */
import { type ReactNode, useEffect, useState } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import {
  type FleetModelSelection,
  fleetModelSelectionKey,
  fleetModelsChanged,
  readFleetModelSelection,
  saveWorkerModelPool,
  writeFleetModelSelection,
} from '#renderer/foundation/fleet/pools.ts'
import { followPref } from '#renderer/foundation/kept/prefs.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { handsFocusTo } from '#renderer/shell/stores/focus.ts'
import styles from './pools.module.css'
import { type LoadedPool, type PoolPlace, usePool } from './usePool.ts'

/**
 * Draws nothing without a workspace or while the engine isn't ready. The list itself is loaded by
 * `Pool`, which is there only while the section is open.
 */
export function FleetPoolPanel({ provider, open }: { provider: EngineProvider; open: boolean }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const owner = useHost(({ state }) => ownerOf(state))
  // `open` counts for the first render. After that the section goes by what the person does.
  const [isOpen, setOpen] = useState(open)
  // After the hooks, so their order stays the same whether or not there is something to show.
  if (workspace === null || !isReady) return null
  const { id: kind, model_provider_id: routeId } = provider
  // A provider without a route of its own goes by its id, so `kind` and `routeId` are then the
  // same.
  const place = { api, workspace, kind, routeId: routeId ?? kind }
  // Another owner, provider or route makes another `Pool`, so no warning or draft passes from one
  // to the other.
  return (
    <div className={styles.panel} data-fleet-pool="">
      <CollapsibleSection flush title={translate('fleet.pool.title')} open={isOpen} onOpenChange={setOpen}>
        {isOpen && <Pool key={`${owner} ${kind} ${place.routeId}`} place={place} />}
      </CollapsibleSection>
    </div>
  )
}

/**
 * Shows one of four things: loading, failed, a pool kept by the engine, or, where the loaded state
 * has no pool, a choice kept here.
 */
function Pool({ place }: { place: PoolPlace }) {
  const { state, reload, isKeptByEngine } = usePool(place)
  // Held above `KeptByEngine`, because a reload after a failed save can bring another revision and
  // draw that one anew. The warning would be lost with it.
  const [warning, setWarning] = useState<string | null>(null)
  if (state === 'loading') {
    return (
      <p role="status" className={styles.note}>
        {translate('composer.menu_loading')}
      </p>
    )
  }
  return (
    <>
      {state === 'failed' ? (
        <div className={styles.note}>
          <p role="status">{translate(isKeptByEngine() ? 'fleet.pool.read_failed' : 'fleet.pool.unavailable')}</p>
          <Button data-size="compact" onClick={() => void reload(true)}>
            {translate('action.try_again')}
          </Button>
        </div>
      ) : state.pool ? (
        <KeptByEngine
          // What was chosen for other models counts no more.
          key={`${state.candidates.binding} ${state.pool.revision} ${state.pool.needsReselection}`}
          {...{ place, reload, onWarn: setWarning }}
          loaded={{ ...state, pool: state.pool }}
        />
      ) : (
        <KeptHere {...{ place, onWarn: setWarning }} loaded={state} />
      )}
      {warning && (
        <p role="alert" className={styles.warning}>
          {warning}
        </p>
      )}
    </>
  )
}

interface KeptProps<Loaded = LoadedPool> {
  place: PoolPlace
  loaded: Loaded
  onWarn(text: string | null): void
}

/**
 * Turns each part of `LoadedPool` into one that is there, so `KeptByEngine` can use `pool` without
 * asking. `Pool` builds such a value once it has seen that the pool isn't null.
 */
interface KeptByEngineProps extends KeptProps<Required<{ [Key in keyof LoadedPool]: NonNullable<LoadedPool[Key]> }>> {
  reload(refresh?: boolean): Promise<void>
}

/**
 * Made once for the module. As a ref it is then the same function at each render, and React
 * doesn't detach and attach it again.
 */
const handsFocusToChoice = handsFocusTo('[data-fleet-pool]', '[role="combobox"]')

/** Nothing is saved before the person says so. */
function KeptByEngine({ place, loaded, reload, onWarn }: KeptByEngineProps) {
  const { candidates, pool } = loaded
  // Starts empty where the engine asks for a new selection, so the old one can't be saved again by
  // mistake. Later loads reach this through the key in `Pool`, not through this line.
  const [chosen, setChoice] = useState(pool.needsReselection ? null : pool.selection)
  // One that the provider no longer has can't be taken out by hand, and would keep the others from being saved.
  const isThere = (id: string) => candidates.ids.includes(id)
  // With a and `gone` chosen and a and b on offer, this is a alone. `chosen` itself stays as it
  // was.
  const choice = chosen?.mode === 'selected' ? { ...chosen, ids: chosen.ids.filter(isThere) } : chosen
  // Brings up the save button, and stays true even if the person goes back to the first choice.
  const [isChanged, setChanged] = useState(false)
  const [isSaving, setSaving] = useState(false)
  // `all` and `none` are complete as they are; `selected` needs at least one model. If the
  // provider has none of the chosen ones left, there is nothing to save until another is marked.
  const isWhole = choice !== null && (choice.mode !== 'selected' || choice.ids.length > 0)

  async function save() {
    // Also tells the compiler that `choice` isn't null below.
    if (!choice || isSaving) return
    setSaving(true)
    onWarn(null)
    // `loaded` goes along, so the save is made against what the person was looking at.
    const told = await saveWorkerModelPool(place.api, place.workspace, loaded, choice)
    // All of this is drawn anew then, with what is kept now.
    if (told.kind === 'done') return fleetModelsChanged.tell()
    // Reached only when the save didn't succeed. Otherwise `isSaving` stays true until the new
    // drawing.
    setSaving(false)
    // Two outcomes have words of their own; any other kind is told as a failed save.
    const words = { conflict: 'fleet.pool.changed', changed: 'fleet.pool.reselect' } as const
    onWarn(translate(told.kind in words ? words[told.kind as keyof typeof words] : 'fleet.pool.save_failed'))
    // The warning is set before this wait, so it doesn't hang on how long the reload takes. A
    // refresh is asked for only after `changed`.
    await reload(told.kind === 'changed')
  }
  return (
    <>
      {pool.needsReselection && (
        <p role="status" className={styles.note}>
          {translate('fleet.pool.reselect')}
        </p>
      )}
      <Choice
        ids={candidates.ids}
        choice={choice}
        none={translate(pool.needsReselection ? 'fleet.pool.selected' : 'settings.default')}
        disabled={isSaving}
        onChange={(next) => {
          // A warning about the last save no longer fits the new choice.
          onWarn(null)
          setChoice(next)
          setChanged(true)
        }}
      />
      {isChanged && (
        <Button
          ref={handsFocusToChoice}
          data-size="compact"
          loading={isSaving}
          disabled={!isWhole}
          onClick={() => void save()}
        >
          {translate('routines.save_changes')}
        </Button>
      )}
    </>
  )
}

/** Saved as it is chosen, for all windows of this computer. */
function KeptHere({ place, loaded: { candidates }, onWarn }: KeptProps) {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // Made from the workspace, the person and the candidates, so each combination has its own
  // choice.
  const key = fleetModelSelectionKey(place.workspace, person, candidates)
  const [kept, setKept] = useState(() => readFleetModelSelection(key))
  // Reads again whenever a change under this key is told. What `followPref` returns is the cleanup
  // of the effect, run when the key changes or this goes away.
  useEffect(() => followPref(key, () => setKept(readFleetModelSelection(key))), [key])
  // Only writes. `kept` isn't set here but by the reading above, so a failed write doesn't show as
  // chosen.
  const change = (next: FleetModelSelection) =>
    onWarn(writeFleetModelSelection(key, next) ? null : translate('fleet.pool.save_failed'))
  // With nothing kept, all models count. The choice is therefore never null here, and `none` isn't
  // needed.
  return <Choice ids={candidates.ids} choice={kept ?? { mode: 'all' }} onChange={change} />
}

/**
 * With 8 models there is no search field, with 9 there is.
 */
const mostWithoutSearch = 8

interface ChoiceProps {
  ids: readonly string[]
  /** Null where nobody has chosen. */
  choice: FleetModelSelection | null
  /** What stands there then. */
  none?: string
  disabled?: boolean
  onChange(choice: FleetModelSelection): void
}

/**
 * Keeps nothing but the search words. The choice comes from outside, and each change is handed out
 * whole.
 */
function Choice({ ids, choice, none, disabled = false, onChange }: ChoiceProps) {
  const [search, setSearch] = useState('')
  const words = search.trim().toLowerCase()
  const chosen = choice?.mode === 'selected' ? choice.ids : []
  // Changing to `selected` begins with no marks, and marks made before aren't remembered after
  // `all` or `none`.
  const change = (mode: FleetModelSelection['mode']) => onChange(mode === 'selected' ? { mode, ids: [] } : { mode })
  // Works on all chosen ids, not just on those the search shows, so hidden marks stay. Marking b
  // after a gives a, b; unmarking a then leaves b.
  const mark = (id: string, isChosen: boolean) =>
    onChange({ mode: 'selected', ids: isChosen ? [...chosen, id] : chosen.filter((one) => one !== id) })
  // `value` is left out while nothing is chosen, so the placeholder can stand there. `selected`
  // can't be picked where there are no models, as nothing could be marked.
  return (
    <>
      <Select
        label={translate('fleet.pool.title')}
        {...(choice && { value: choice.mode })}
        {...(none && { placeholder: none })}
        disabled={disabled}
        options={[
          { value: 'all', label: translate('fleet.pool.all') },
          { value: 'selected', label: translate('fleet.pool.selected'), disabled: ids.length === 0 },
          { value: 'none', label: translate('sessions.none') },
        ]}
        onValueChange={(mode) => change(mode as FleetModelSelection['mode'])}
      />
      {choice?.mode === 'selected' && (
        <>
          {ids.length > mostWithoutSearch && (
            <SearchField
              size="small"
              label={translate('model.search')}
              placeholder={translate('model.search')}
              value={search}
              onValueChange={setSearch}
            />
          )}
          <ul className={styles.models}>
            {ids
              .filter((id) => id.toLowerCase().includes(words))
              .map((id) => (
                <li key={id}>
                  <Checkbox
                    label={id}
                    checked={chosen.includes(id)}
                    disabled={disabled}
                    onCheckedChange={(isChosen) => mark(id, isChosen)}
                  />
                </li>
              ))}
          </ul>
        </>
      )}
    </>
  )
}
