/** All that is there: plugins, what they and others add, and the features of the program. */
import type { ReactNode } from 'react'
import type { PluginCatalogEntry, PluginRecord } from '#core/engine/plugins.ts'
import type { PluginCatalog } from '#renderer/apps/features/entries.ts'
import { PluginRowsSkeleton } from '#renderer/customize/browse/BrowseSkeleton.tsx'
import {
  BuiltinFeatureSection,
  ExperimentalFeatureSection,
  type FeatureSwitch,
} from '#renderer/customize/plugins/features/FeatureRows.tsx'
import { findFeatures } from '#renderer/customize/plugins/features/feature.ts'
import {
  PLUGIN_INDEX_FILTERS,
  PLUGIN_INDEX_GROUPS,
  type IndexFilter,
  type IndexGroup,
  type IndexRow,
  indexRows,
  isRowFound,
  kindName,
  type PluginIndex,
} from '#renderer/customize/plugins/index/items.ts'
import { PluginIndexRow } from '#renderer/customize/plugins/index/PluginIndexRow.tsx'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { matchesEveryWord } from '#renderer/customize/shared/texts.ts'
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import { browsePlugins, selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { PluginRow } from './PluginRow.tsx'
import styles from './page.module.css'

/**
 * The list owns none of this state. Search, filter and selection come in as values, and changes go
 * back through the callbacks.
 */
export interface PluginIndexListProps {
  plugins: readonly PluginRecord[] | null
  /** The list can't be read now. */
  blocked: boolean
  /** Null until the first answer. */
  index: PluginIndex | null
  /**
   * The program's own features, which are searched along with the plugins but do not come from the
   * index.
   */
  catalog: PluginCatalog | null
  selected: string | null
  search: string
  filter: IndexFilter
  onSearch(search: string): void
  onFilter(filter: IndexFilter): void
  onRefresh(): void
  onReadIndex(): void
  /**
   * Gets the whole record, where the row itself only reports the new position of its switch.
   */
  onSwitch(plugin: PluginRecord, enabled: boolean): Promise<boolean>
  onFromSource(): void
  onOpenFeature(entry: PluginCatalogEntry): void
  onSwitchFeature: FeatureSwitch
  onMoreFeatures(): void
}

/**
 * The one form of the index that has items to show. Narrowing it here lets Groups read items and
 * unavailable without asking for the kind again.
 */
type ReadyIndex = Extract<PluginIndex, { kind: 'ready' }>

/**
 * Shows one of three things below the search field. Without an index and without a block there is
 * a skeleton, with a usable index there are the groups, and otherwise the plugins alone with the
 * features. A failed index adds a notice above that last form, so installed plugins stay within
 * reach.
 */
export function PluginIndexList(props: PluginIndexListProps): ReactNode {
  const { plugins, blocked, index, search, filter, onSearch, onFilter } = props
  // Needs a list that is not blocked, loaded plugins, and an index that could read plugins. An
  // empty plugin array still counts as loaded. An index that is 'ready' but names 'plugin' as
  // unavailable gives null here, and the list falls back to Yours.
  const ready = !blocked && plugins && index?.kind === 'ready' && !index.unavailable.includes('plugin') ? index : null
  return (
    <>
      <div className={styles.sift}>
        <SearchField
          label={translate('nav.search')}
          placeholder={translate('nav.search')}
          value={search}
          onValueChange={onSearch}
        />
        {ready && <FilterSelect {...{ filter, onFilter }} />}
      </div>
      {!blocked && !index && <PluginRowsSkeleton />}
      {!blocked && index?.kind === 'failed' && (
        <Notice
          tone="error"
          announce={false}
          title={translate('composer.menu_failed')}
          action={{ label: translate('action.try_again'), onPress: props.onReadIndex }}
        />
      )}
      {ready && <Groups {...props} plugins={plugins!} index={ready} />}
      {!ready && (blocked || index) && (
        <>
          <Yours {...props} />
          <FeatureSections {...props} />
        </>
      )}
    </>
  )
}

/**
 * Profiles are offered as a filter only where their page exists. The select hands back a plain
 * string, and the cast holds because its values are the keys of PLUGIN_INDEX_FILTERS.
 */
const FilterSelect = ({ filter, onFilter }: Pick<PluginIndexListProps, 'filter' | 'onFilter'>) => (
  <Select
    className={styles.filter}
    label={translate('plugins.index.filter')}
    value={filter}
    options={Object.entries(PLUGIN_INDEX_FILTERS)
      .filter(([value]) => value !== 'profile' || isCustomizePageAvailable('profiles'))
      .map(([value, label]) => ({ value, label: translate(label) }))}
    onValueChange={(next) => onFilter(next as IndexFilter)}
  />
)

/**
 * Plugins and index are narrowed to their loaded forms, so nothing below has to deal with null.
 */
interface GroupsProps extends Omit<PluginIndexListProps, 'index'> {
  plugins: readonly PluginRecord[]
  index: ReadyIndex
}

/**
 * Joins index items with plugin records, sifts them once by filter and search, and then deals the
 * found rows out to their groups.
 */
function Groups(props: GroupsProps) {
  const { plugins, index, filter, search, onSearch } = props
  const found = indexRows(index.items, plugins).filter((row) => isRowFound(row, filter, search))
  const query = search.trim()
  // Nothing is being sifted. A search of two spaces trims to an empty query, so with the filter
  // 'all' it still counts as the whole list.
  const isWhole = filter === 'all' && !query
  const { builtin, shown } = findFeatures(props.catalog, search)
  // Features are shown under 'all' alone. With no rows found but two features matching, this is
  // true and the 'no match' text stays away.
  const hasFeatures = filter === 'all' && builtin.length + shown.length > 0
  return (
    <>
      {index.unavailable.length > 0 && (
        <p role="status" className={styles.remark}>
          {translate('plugins.index.unavailable', { kinds: index.unavailable.map(kindName).join(', ') })}
        </p>
      )}
      {found.length === 0 && !hasFeatures && !isWhole && (
        <Nothing
          text={translate(query ? 'palette.no_match' : 'plugins.index.none')}
          onReset={query ? () => onSearch('') : undefined}
        />
      )}
      {(Object.keys(PLUGIN_INDEX_GROUPS) as IndexGroup[]).map((group) => {
        // Sections follow the key order of PLUGIN_INDEX_GROUPS, whatever order the rows came in.
        const rows = found.filter((row) => row.group === group)
        // An empty group leaves no heading behind. The exception is 'yours' when no plugin is
        // installed and nothing is being sifted: there the invitation to add one takes its place.
        // With a search typed in, the same empty group shows nothing.
        if (rows.length === 0)
          return group === 'yours' && isWhole && plugins.length === 0 && <NoneYet key={group} {...props} />
        return (
          <ListSection key={group} title={translate(PLUGIN_INDEX_GROUPS[group])} count={rows.length}>
            <ul>
              {rows.map((row) => (
                <Row key={row.item.id} {...props} row={row} />
              ))}
            </ul>
          </ListSection>
        )
      })}
      {filter === 'all' && <FeatureSections {...props} />}
    </>
  )
}

/**
 * A row that stands for an installed plugin can be selected and switched. Anything else gets the
 * plain index row, which needs the plugins as well.
 */
function Row({ row, ...props }: GroupsProps & { row: IndexRow }) {
  if (!row.plugin) return <PluginIndexRow row={row} plugins={props.plugins} />
  return <OwnRow {...props} plugin={row.plugin} />
}

/**
 * Selection goes by name, not id, both in the comparison and in what selectPlugin is given.
 */
const OwnRow = ({
  plugin,
  selected,
  onSwitch,
}: Pick<PluginIndexListProps, 'selected' | 'onSwitch'> & { plugin: PluginRecord }) => (
  <PluginRow
    plugin={plugin}
    selected={plugin.name === selected}
    onSelect={() => selectPlugin(plugin.name)}
    onSwitch={(enabled) => onSwitch(plugin, enabled)}
  />
)

/**
 * The status role lets screen readers announce that nothing was found. The button appears only
 * when there is a search to clear, so an empty result from the filter alone comes without it.
 */
const Nothing = ({ text, onReset }: { text: string; onReset?: (() => void) | undefined }) => (
  <div role="status" className={styles.none}>
    {text}
    {onReset && (
      <Button variant="ghost" onClick={onReset}>
        {translate('sessions.reset_filters')}
      </Button>
    )}
  </div>
)

/**
 * Offers two ways to a first plugin: the catalogs, or a source one already has.
 */
const NoneYet = ({ onFromSource }: Pick<PluginIndexListProps, 'onFromSource'>) => (
  <ListSection title={translate('skills.group.yours')}>
    <div className={styles.none}>
      {translate('plugins.empty')}
      <span>
        <Button onClick={() => browsePlugins()}>{translate('plugins.action.browse')}</Button>
        <Button variant="ghost" onClick={onFromSource}>
          {translate('plugins.from_source')}
        </Button>
      </span>
    </div>
  </ListSection>
)

/** The plugins alone, where nothing tells what else there is. */
function Yours(props: PluginIndexListProps) {
  const { plugins, blocked, search, onSearch, onRefresh } = props
  // Stays undefined while the plugins are not loaded, which is different from an empty array. The
  // first shows a skeleton and the second means that no plugin matches. The filter plays no part
  // here, as its select is hidden in this form of the list.
  const found = plugins?.filter(({ id, name, display_name, description, author }) =>
    matchesEveryWord(search, [id, name, display_name, description, author]),
  )
  // Only an unblocked list may say that there are no plugins. While it is blocked, the notice with
  // 'try again' is shown instead.
  if (!blocked && plugins?.length === 0) return <NoneYet {...props} />
  return (
    <ListSection title={translate('skills.group.yours')} count={found?.length ?? 0}>
      {blocked && (
        <Notice
          tone="error"
          announce={false}
          title={translate('plugins.blocked')}
          action={{ label: translate('action.try_again'), onPress: onRefresh }}
        />
      )}
      {!found && !blocked && <PluginRowsSkeleton />}
      {found?.length === 0 && plugins!.length > 0 && (
        <Nothing text={translate('plugins.no_matches')} onReset={() => onSearch('')} />
      )}
      <ul>
        {found?.map((plugin) => (
          <OwnRow key={plugin.id} {...props} plugin={plugin} />
        ))}
      </ul>
    </ListSection>
  )
}

/**
 * Used below both forms of the list, so it leaves out the index it does not need. The search
 * narrows the features too, and a section without matches is not rendered.
 */
function FeatureSections(props: Omit<PluginIndexListProps, 'index'>) {
  const { builtin, shown } = findFeatures(props.catalog, props.search)
  return (
    <>
      {builtin.length > 0 && <BuiltinFeatureSection rows={builtin} onOpen={props.onOpenFeature} />}
      {shown.length > 0 && (
        <ExperimentalFeatureSection
          rows={shown}
          onOpen={props.onOpenFeature}
          onSwitch={props.onSwitchFeature}
          onMore={props.onMoreFeatures}
        />
      )}
    </>
  )
}
