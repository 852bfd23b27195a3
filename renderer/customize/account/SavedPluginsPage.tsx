/** Plugins that the person's account keeps. Each computer installs and reviews them by itself. */
import { type ReactNode, useState } from 'react'
import type { AccountCatalogEntry, SavedPlugin } from '#core/records/savedPlugins.ts'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import { matchesEveryWord } from '#renderer/customize/shared/texts.ts'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import styles from './account.module.css'
import { Coming, RefreshButton } from './parts.tsx'
import { type SavedPlugins, useSavedPlugins } from './useSavedPlugins.ts'

/**
 * `saved` is undefined for a plugin that is in the index but not kept by the account; that alone
 * decides which list the row goes to.
 */
interface Row {
  entry: AccountCatalogEntry
  saved: SavedPlugin | undefined
}

/**
 * The answer of the account, the running action and its outcome come from one hook, while this
 * component keeps only the search and the question before a removal. With no answer, `loading`
 * picks the placeholder or the warning. An answer that is there stays on screen during a refresh.
 */
export function SavedPluginsPage({ accountId }: { accountId: string }): ReactNode {
  useLocale()
  const plugins = useSavedPlugins(
    useHost(({ api }) => api),
    accountId,
  )
  const { answer, loading, acting, uncertain, refresh } = plugins
  const [search, setSearch] = useState('')
  // Kept apart from `isAsking` on purpose: closing the question changes only the flag, so the
  // dialog stays mounted and its title keeps the plugin's name.
  const [leaving, setLeaving] = useState<AccountCatalogEntry | null>(null)
  const [isAsking, setAsking] = useState(false)
  return (
    <div className={styles.page} data-saved-plugins="">
      <CustomizePageHeader
        title={translate('customize.plugins')}
        subtitle={translate('account_plugins.intro')}
        action={
          <RefreshButton loading={loading} failed={!answer && !loading} disabled={acting !== null} onPress={refresh} />
        }
      />
      {uncertain && <Notice tone="error">{translate('integrate.uncertain')}</Notice>}
      {answer && (
        <>
          <SearchField
            className={styles.search}
            label={translate('plugins.search')}
            placeholder={translate('plugins.search')}
            value={search}
            onValueChange={setSearch}
          />
          <Groups
            {...{ plugins, search }}
            onRemove={(entry) => {
              // Both are set in the same event, so the dialog first appears open and with the
              // right name.
              setLeaving(entry)
              setAsking(true)
            }}
          />
        </>
      )}
      {!answer && loading && <Coming height={72} count={2} />}
      {!answer && !loading && (
        <Notice tone="warning" action={{ label: translate('action.try_again'), onPress: refresh }}>
          {translate('plugins.blocked')}
        </Notice>
      )}
      {leaving && (
        <RemovalDialog
          open={isAsking}
          title={translate('account_plugins.remove', { name: leaving.displayName })}
          onClose={() => setAsking(false)}
          onRemove={() => {
            // The question closes without waiting for the removal. What comes of it reaches the
            // page through `plugins`, such as the notice for an uncertain outcome.
            setAsking(false)
            void plugins.remove(leaving.id)
          }}
        />
      )}
    </div>
  )
}

interface GroupsProps {
  plugins: SavedPlugins
  search: string
  onRemove(entry: AccountCatalogEntry): void
}

/**
 * Needs an answer, which the `!` takes for granted and the page checks before rendering. Index
 * entries and kept plugins are merged into one set of rows, searched together, and then split into
 * saved and others.
 */
function Groups({ plugins, search, onRemove }: GroupsProps) {
  const { limit, index, plugins: kept } = plugins.answer!
  // An unlisted plugin gets a bare entry made from its id, so the person can still see and remove
  // it. The id doubles as the name, and the empty version and description show nothing. This
  // counts on the index not having the same id, as the row would otherwise appear twice with one
  // key.
  const gone = kept
    .filter(({ status }) => status === 'unlisted')
    .map(({ marketplaceEntryId: id }) => ({ id, displayName: id, version: '', description: '' }))
  // Counts everything kept, whatever the search shows, and unlisted plugins too: with a limit of
  // 5, four listed and one unlisted make it full. `>=` also covers an account that is already over
  // its limit.
  const isFull = kept.length >= limit
  // The search runs over name, id and description before each entry is paired with its saved
  // record by id.
  const rows = [...index.entries, ...gone]
    .filter(({ id, displayName, description }) => matchesEveryWord(search, [displayName, id, description]))
    .map((entry): Row => ({ entry, saved: kept.find(({ marketplaceEntryId }) => marketplaceEntryId === entry.id) }))
  const saved = rows.filter((row) => row.saved)
  const others = rows.filter((row) => !row.saved)
  // One line replaces both sections only when a real search finds nothing. Spaces alone do not
  // count as a search here.
  if (rows.length === 0 && search.trim()) return <p role="status">{translate('plugins.no_matches')}</p>
  // Draws either section; `none` is the sentence for an empty one.
  const list = (shown: readonly Row[], none: string) =>
    shown.length === 0 ? (
      <p>{none}</p>
    ) : (
      <ul>
        {shown.map((row) => (
          <PluginRow key={row.entry.id} {...row} {...{ plugins, isFull }} onRemove={() => onRemove(row.entry)} />
        ))}
      </ul>
    )
  // During a search a section without matches is left out; without one both stay, each with its
  // own empty line. The counts are of matching rows: a search that hits two saved plugins and no
  // others shows just the saved section, with a 2.
  return (
    <>
      {(saved.length > 0 || !search.trim()) && (
        <ListSection title={translate('editor.saved')} count={saved.length}>
          {list(saved, translate('account_plugins.none'))}
        </ListSection>
      )}
      {(others.length > 0 || !search.trim()) && (
        <ListSection
          title={translate('plugins.discover')}
          count={others.length}
          line={isFull && others.length > 0 ? translate('account_plugins.limit', { limit }) : undefined}
        >
          {list(others, translate('account_plugins.no_more'))}
        </ListSection>
      )}
    </>
  )
}

/**
 * `onRemove` takes no entry here, as the list has already bound it to this row's own.
 */
interface PluginRowProps extends Row {
  plugins: SavedPlugins
  isFull: boolean
  onRemove(): void
}

function PluginRow({ entry, saved, plugins, isFull, onRemove }: PluginRowProps) {
  const { id, displayName, version, description } = entry
  const { acting, loading, save, update } = plugins
  // Any running action or refresh disables the buttons of every row, so two changes can't overlap.
  // The loading mark is narrower: it shows only where `acting` equals this row's id.
  const rests = acting !== null || loading
  // What is saved or removed goes to the other list, and the focus with it.
  const [handsFocus] = useState(() => handsFocusWithin('[data-saved-plugins]', `[data-saved-plugin="${id}"] button`))
  // Shared by all buttons of the row. They remain focusable when disabled, so a press that
  // disables them does not lose the keyboard's place. A row that changes lists is mounted anew,
  // and the initializer above runs again for it.
  const small = { 'data-size': 'compact', focusableWhenDisabled: true, ref: handsFocus } as const
  // The same labels recur in each row, so the accessible name adds the plugin: a button that reads
  // "Save" is announced as "Save: Notes" for a plugin called Notes.
  const named = (label: string) => ({ 'aria-label': `${label}: ${displayName}`, children: label })
  // Ten characters are enough to tell revisions apart at a glance; the full one is in the title.
  // For a plugin that is not saved this is undefined and no code is drawn.
  const revision = saved?.pinnedRevision.slice(0, 10)
  // The version comes from the index entry, so it is held back when the saved plugin is unlisted
  // or pinned to a superseded revision, where it need not describe what is kept. A superseded
  // plugin offers both remove and update. A full account blocks only saving, since an update
  // concerns a plugin that is already counted.
  return (
    <ThingRow
      data-saved-plugin={id}
      mark={<BrandMark kind="plugin" name={displayName} size={48} />}
      name={displayName}
      line={description}
      facts={
        <span className={styles.facts}>
          {version && (!saved || saved.status === 'current') && translate('update.version', { version })}
          {saved?.status === 'unlisted' && <Chip tone="muted">{translate('account_plugins.unlisted')}</Chip>}
          {saved?.status === 'revision_superseded' && (
            <Chip tone="muted">{translate('account_plugins.new_revision')}</Chip>
          )}
          {revision && (
            <code title={saved?.pinnedRevision} data-later="">
              {revision}
            </code>
          )}
        </span>
      }
    >
      <span className={styles.deeds}>
        {saved && (
          <Button
            {...small}
            {...named(translate('plugins.remove'))}
            variant="ghost"
            disabled={rests}
            onClick={onRemove}
            data-later=""
          />
        )}
        {!saved && (
          <Button
            {...small}
            {...named(translate('account_plugins.save'))}
            variant="ghost"
            disabled={rests || isFull}
            loading={acting === id}
            onClick={() => void save(id)}
          />
        )}
        {saved?.status === 'revision_superseded' && (
          <Button
            {...small}
            {...named(translate('plugins.update'))}
            disabled={rests}
            loading={acting === id}
            onClick={() => void update(id)}
          />
        )}
      </span>
    </ThingRow>
  )
}
