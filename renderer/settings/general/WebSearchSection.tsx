/** Whether agents may search the web through another company, and through which. */
import { type ReactNode, useState } from 'react'
import { searchProvidersOf, thirdPartySearchMode } from '#renderer/foundation/thread/commands/searchConsent.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { SetElsewhereChip } from '#renderer/settings/schemaRows/SchemaRows.tsx'
import { useConfigWriter } from '#renderer/settings/schemaRows/schema.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SelectSettingRow, SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

/**
 * The keys of `rows` are the ids under which the page's catalogue lists these two rows, so a
 * rename has to be made in both places.
 */
export const WebSearchSection = (): ReactNode => (
  <RowsSection
    title="settings.section.web_search"
    ofEngine="values"
    rows={{ search_third_party: <ThirdPartySearchRow />, search_provider: <SearchProviderRow /> }}
  />
)

/**
 * Each row calls this for itself, so a write from one disables that row's control and leaves the
 * other usable. The flag goes up before the write and comes down once it has been awaited, which
 * keeps a second pick from starting in the meantime.
 */
function useOneWrite() {
  const write = useConfigWriter()
  const [isWriting, setWriting] = useState(false)
  async function change(key: string, value: string) {
    setWriting(true)
    await write(key, value)
    setWriting(false)
  }
  return { isWriting, change }
}

function ThirdPartySearchRow() {
  const { config } = useSettingsWindow()
  const { isWriting, change } = useOneWrite()
  const mode = thirdPartySearchMode(config?.search_third_party)
  // Stands after the hooks, which have to run in the same order at each render.
  if (!mode) return null

  const source = config?.search_third_party_source
  const isSaved = source === 'config'
  // An implied value counts as a default as well: nobody saved it, even where it turns the search
  // on.
  const isDefault = source === 'default' || source === 'implied'
  // Tells where the value comes from before what it is. With mode 'on' and source 'implied' the
  // select shows 'default', while the hint gives the implied wording; with mode 'on' and source
  // 'config' it shows 'on'.
  const shown = isDefault ? 'default' : mode
  const now = translate(`settings.search_third_party.${mode === 'on' && source === 'implied' ? 'implied' : mode}`)
  // For a source that is neither saved nor default this is null: the hint then gives the mode
  // alone, and the select offers no way back to the default.
  const whose = isSaved ? translate('editor.saved') : isDefault ? translate('settings.default') : null
  const scope = {
    a: translate('settings.search_third_party.scope'),
    b: translate('settings.search_third_party.next_search'),
  }
  // The shown value needs an option of its own, so 'ask' is listed only while it is shown, and
  // disabled, because the way to ask again is to pick 'default'. A saved 'ask' thus lists default,
  // ask, on and off. Picking what is already shown writes nothing.
  return (
    <SelectSettingRow
      id="search_third_party"
      label={translate('search_consent.title')}
      line={translate('settings.row.search_third_party.line')}
      origin={translate('common.pair', scope)}
      extra={
        <>
          <p className={styles.hint}>{whose ? translate('common.pair', { a: now, b: whose }) : now}</p>
          {isSaved && <p className={styles.hint}>{translate('settings.search_third_party.reset_hint')}</p>}
        </>
      }
      value={shown}
      disabled={isWriting}
      // To be asked again is the default.
      onValueChange={(next) => next !== shown && void change('search_third_party', next === 'default' ? 'ask' : next)}
      options={[
        ...(isSaved || isDefault ? [{ value: 'default' as const, label: translate('settings.default') }] : []),
        ...(shown === 'ask'
          ? [{ value: 'ask' as const, label: translate('settings.search_third_party.ask'), disabled: true }]
          : []),
        { value: 'on', label: translate('settings.search_third_party.on') },
        { value: 'off', label: translate('settings.search_third_party.off') },
      ]}
    />
  )
}

function SearchProviderRow() {
  const { config } = useSettingsWindow()
  const { isWriting, change } = useOneWrite()
  const { search_provider: provider, search_provider_source: source, search_providers: offered } = config ?? {}
  // A provider set by the environment is shown but can't be changed here: the chip appears and the
  // select is disabled.
  const isFixed = source === 'env override'
  // A provider counts only when it was fixed or saved. One reported from another source, or a
  // source without a provider, is shown as 'any'.
  const chosen = ((isFixed || source === 'config') && provider) || 'any'
  const known = searchProvidersOf(offered ?? []).map(({ id, label }) => ({
    value: id,
    label: id === 'any' ? translate('search_consent.any') : label,
  }))
  // The select must have an option for the value it shows. If 'own' is chosen and the known
  // providers lack it, an option with 'own' as both value and label is added at the end.
  const options = known.some(({ value }) => value === chosen) ? known : [...known, { value: chosen, label: chosen }]
  return (
    <SettingRow
      id="search_provider"
      label={translate('search_consent.provider')}
      line={translate('search_consent.body')}
      control={
        <>
          {isFixed && <SetElsewhereChip />}
          <Select
            className={styles.value}
            label={translate('search_consent.provider')}
            value={chosen}
            options={options}
            disabled={isFixed || isWriting}
            onValueChange={(next) => next !== chosen && void change('search_provider', next)}
          />
        </>
      }
    />
  )
}
