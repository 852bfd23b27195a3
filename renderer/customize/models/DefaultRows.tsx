/** What new conversations begin with: a model, and how hard it thinks. */
import { type ReactNode, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { RouteSelection } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { SettingsSchemaRow } from '#core/engine/settings.ts'
import { useModelNames } from '#renderer/composer/models/catalogStore.ts'
import type { ModelPreferences } from '#renderer/composer/models/list/preferences.ts'
import { modelEffortLevels, providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { OptionMenu, SelectButton } from '#renderer/shell/pieces/OptionMenu.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { currentEffort, effortChoices } from './efforts.ts'
import styles from './models.module.css'
import { keyOf } from './providers.ts'
import { useChoices, visibleModelChoices } from './useChoices.ts'
import type { ModelsRecord } from './useModelsRecord.ts'

interface DefaultModelRowProps {
  api: HostApi
  record: ModelsRecord
  /** Those that are connected, in the order in which they are offered. */
  providers: readonly EngineProvider[]
  preferences: ModelPreferences
  /**
   * The selection is null when the choices hold none for that model.
   */
  onChoose(provider: EngineProvider, model: string, selection: RouteSelection | null): void
}

/**
 * Shows the present default by name at once, but reads the choices only when the menu opens. What
 * is picked goes to onChoose together with its provider, since the menu spans several of them.
 */
export function DefaultModelRow({ api, record, providers, preferences, onChoose }: DefaultModelRowProps): ReactNode {
  const { groups, load } = useChoices(api)
  const { current, model } = record
  // Undefined when the current route belongs to none of the connected providers. The row then has
  // no provider line, and the name is looked up without one.
  const inUse = providers.find((provider) => routeIdOf(provider) === current)
  // Stays empty-handed until groups are there, which the menu shows as loading. An empty list
  // after that means that the preferences filter out everything.
  const shown = groups && visibleModelChoices(groups, preferences)
  const nameOf = useModelNames()
  const word = model ? nameOf(inUse, model) : translate('settings.choose_model')
  return (
    <SettingRow
      id="default_model"
      label={translate('models.default')}
      line={inUse && providerDisplayName(inUse)}
      control={
        <OptionMenu
          label={translate('settings.choose_model')}
          trigger={
            <Button className={styles.choice} data-select="" aria-label={`${translate('models.default')}: ${word}`}>
              <span className="cut">{word}</span>
              <ChevronDownIcon size={14} />
            </Button>
          }
          onOpenChange={(isOpen) => {
            // Hidden providers are left out before loading, so that nothing is asked for choices
            // that wouldn't be shown.
            if (isOpen) load(providers.filter((provider) => !preferences.hiddenProviders.has(keyOf(provider))))
          }}
          groups={(shown ?? []).map(({ provider, models }) => ({
            label: providerDisplayName(provider),
            value: routeIdOf(provider) === current ? model : null,
            options: [...models.keys()].map((id) => ({ value: id, label: nameOf(provider, id) })),
            onChange: (id) => onChoose(provider, id, models.get(id) ?? null),
          }))}
        >
          {!shown?.length && (
            <p role="status" className={styles.none}>
              {translate(shown ? 'models.empty_filter' : 'connect.loading_models')}
            </p>
          )}
        </OptionMenu>
      }
    />
  )
}

interface EffortRowProps {
  api: HostApi
  /**
   * The row must be there already: whoever renders this has to check for it first.
   */
  record: ModelsRecord & { effortRow: SettingsSchemaRow }
  onChoose(value: string): void
}

/** Only for a model that can be told how hard to think, as far as anybody knows. */
export function EffortRow({ api, record, onChoose }: EffortRowProps): ReactNode {
  const { effort, effortRow } = record
  // Called before the early return below, because React needs the same hooks in the same order at
  // each render.
  const levels = useEffortLevels(api, record)
  // An empty list means that the model is known to have no levels. Null means that nobody knows,
  // and then the row stays.
  if (levels?.length === 0) return null
  // Also handed to effortChoices, so the options are built with the present value in view.
  const value = currentEffort(effort, effortRow)
  return (
    <SettingRow
      id="reasoning_effort"
      label={translate('settings.thinking')}
      line={translate('settings.thinking.line')}
      control={
        <SelectButton
          label={translate('settings.thinking')}
          value={value}
          options={effortChoices(levels, effortRow, value)}
          disabled={!effortRow.editable}
          onChange={onChoose}
        />
      }
    />
  )
}

function useEffortLevels(api: HostApi, { providers, current, model }: ModelsRecord): string[] | null {
  // Falls back to the route's own id when no provider in the record has that route.
  const kind = providers.find((provider) => routeIdOf(provider) === current)?.id ?? current
  const [levels, setLevels] = useState<string[] | null>(null)
  useEffect(() => {
    // Nothing is asked without a provider and a model, and the levels stay null, which keeps the
    // row visible.
    if (!kind || !model) return
    // Belongs to this one run of the effect. If the model changes from A to B while A is still
    // being asked, A's run is marked as over and its late answer is ignored.
    let isOver = false
    void modelEffortLevels(api, kind, current, model).then((known) => {
      if (!isOver) setLevels(known)
    })
    return () => {
      isOver = true
      // Without this, the old model's levels would stand beside the new one until its answer
      // arrives.
      setLevels(null)
    }
  }, [api, kind, current, model])
  return levels
}
