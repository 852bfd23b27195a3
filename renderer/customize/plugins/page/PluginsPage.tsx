/** Plugins, what is there and what could be: the list with a plugin beside it, the catalogs, and the program's own features. */
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { PluginCatalogEntry } from '#core/engine/plugins.ts'
import { setCatalogEntryEnabled } from '#renderer/apps/features/requests.ts'
import { usePluginCatalog } from '#renderer/apps/features/usePluginCatalog.ts'
import { usePlugins } from '#renderer/apps/plugins/installed.ts'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { InstallFromSourceDialog } from '#renderer/customize/browse/InstallFromSourceDialog.tsx'
import { MarketplaceBrowse } from '#renderer/customize/browse/MarketplaceBrowse.tsx'
import { PluginDetailPage } from '#renderer/customize/plugins/detail/PluginDetailPage.tsx'
import { FeatureSettingsPage } from '#renderer/customize/plugins/features/FeatureSettingsPage.tsx'
import { isComputerUse, withComputerUse } from '#renderer/customize/plugins/features/computerUse.ts'
import { findFeatures, hasSettings } from '#renderer/customize/plugins/features/feature.ts'
import { openFeatureSettings } from '#renderer/customize/plugins/features/openFeatureSettings.ts'
import type { IndexFilter } from '#renderer/customize/plugins/index/items.ts'
import { usePluginIndex } from '#renderer/customize/plugins/index/usePluginIndex.ts'
import { PluginReviewDialog } from '#renderer/customize/plugins/review/PluginReviewDialog.tsx'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import { writeWithAgent } from '#renderer/customize/shared/writeWithAgent.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import {
  browsePlugins,
  clearPluginIntent,
  selectPlugin,
  setPluginBrowseQuery,
  usePluginSelection,
} from '#renderer/foundation/state/shared/customize.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useMeantPresses } from '#renderer/kit/button/useMeantPresses.ts'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { BuildPluginDialog } from './BuildPluginDialog.tsx'
import { createPluginDeeds } from './deeds.tsx'
import { ExperimentsPage } from './ExperimentsPage.tsx'
import { PluginIndexList } from './PluginIndexList.tsx'
import { type AddWay, PluginsHeader } from './PluginsHeader.tsx'
import styles from './page.module.css'
import { useRefresh } from './useRefresh.ts'

/**
 * The question now lying over the page. A single value holds it, so a review and a removal are
 * never asked at the same time. It carries a name and not a record, because the question can come
 * before the plugins are loaded.
 */
type Asked = { kind: 'review'; name: string; justInstalled: boolean } | { kind: 'remove'; name: string }

/**
 * Brings together the installed plugins, the catalog and the index, and chooses what fills the
 * page. Feature settings come first, then the experiments, then the catalogs or the list. The
 * hooks stand above the early returns, since React needs them in the same order on each render.
 */
export function PluginsPage(): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const startNew = useApp(({ startNew }) => startNew)
  const toasts = useToastManager()
  const { plugins: installed, blocked, refresh } = usePlugins(api)
  // Computer use is taken out of the plugins, so the list, the index and the detail page below do
  // not get it as one. Null is kept, because it means not loaded and not empty. The memo gives the
  // same array until the installed ones change.
  const plugins = useMemo(() => installed?.filter((plugin) => !isComputerUse(plugin)) ?? null, [installed])
  const { catalog: engineCatalog, refresh: refreshCatalog } = usePluginCatalog(api)
  // The entry for computer use is added only where the host offers it.
  const catalog = api.computerUse ? withComputerUse(engineCatalog) : engineCatalog
  const { round, refreshing, refreshAll } = useRefresh(refresh, refreshCatalog)
  // The index rests while the plugin list is blocked. A new round makes it read again even if no
  // plugin has changed.
  const { index, load } = usePluginIndex(api, plugins, { rests: blocked, round })
  const { selected, browse, browseQuery, intent } = usePluginSelection()
  const [search, setSearch] = useState('')
  const [filter, setFilter] = useState<IndexFilter>('all')
  const [adding, setAdding] = useState<AddWay | null>(null)
  const [asked, setAsked] = useState<Asked | null>(null)
  const presses = useMeantPresses()
  // Takes the first of the three that is not null, and a change to another truthy value closes the
  // feature views. A feature opened while a plugin is still selected stays open, because the value
  // has not changed.
  const features = useFeatureViews(intent ?? selected ?? browse)

  /** In the list, whatever the person last looked for there. */
  const show = useCallback((name: string) => {
    // Search and filter are reset because either could hide the row of the plugin that is selected
    // next.
    setSearch('')
    setFilter('all')
    selectPlugin(name)
  }, [])
  // Kept over renders so that the callbacks passed down stay the same. The deeds get review and
  // show as functions, which lets them open the dialog or select a plugin without knowing this
  // page's state.
  const deeds = useMemo(() => {
    const review = (name: string, justInstalled: boolean) => setAsked({ kind: 'review', name, justInstalled })
    return createPluginDeeds({ api, toasts, review, show })
  }, [api, toasts, show])

  // What the person has chosen from a menu elsewhere. It is meant once.
  useEffect(() => {
    // An intent belongs to the selected plugin, so without a selection it is left standing.
    if (!selected) return
    if (intent === 'review') setAsked({ kind: 'review', name: selected, justInstalled: false })
    else if (intent === 'remove') setAsked({ kind: 'remove', name: selected })
    // Its sheet does the rest.
    else return
    // Left in place, the intent would ask the same question again as soon as another plugin was
    // selected.
    clearPluginIntent()
  }, [intent, selected])

  async function switchFeature(entry: PluginCatalogEntry, enabled: boolean) {
    // The reason given with the result is shown if there is one, and a general text otherwise.
    const { ok, problem } = await setCatalogEntryEnabled(api, entry, enabled, catalog?.source)
    if (!ok) toasts.add({ title: problem ?? translateLive('plugins.not_done') })
    // Read again after a failure too, so that the switch shows what the engine holds.
    void refreshCatalog()
  }

  // The empty search keeps what was typed in the list from narrowing the experiments page or
  // hiding an open feature.
  const { experimental } = findFeatures(catalog, '')
  const onSwitchFeature = (entry: PluginCatalogEntry, enabled: boolean) => void switchFeature(entry, enabled)
  // Looked up anew on each render, so the settings page gets the current entry. If a refresh takes
  // the entry away, nothing is found and the page goes on to the views below.
  const entry = [...(catalog?.builtin ?? []), ...experimental].find(({ id }) => id === features.open)
  // Only an experimental entry gets a switch on its settings page. A builtin one is passed
  // undefined.
  if (entry) {
    return (
      <FeatureSettingsPage
        key={entry.id}
        api={api}
        entry={entry}
        onSwitch={experimental.includes(entry) ? onSwitchFeature : undefined}
        onClose={features.close}
        onSaved={() => {
          // The view closes at once and does not wait for the catalog to be read again.
          features.close()
          void refreshCatalog()
        }}
      />
    )
  }
  // Comes after the settings, so a feature opened from the experiments leads back to them when it
  // closes: showsAll is still true. Without any experiments the list is shown instead of an empty
  // page.
  if (features.showsAll && experimental.length > 0) {
    return (
      <ExperimentsPage
        rows={experimental}
        onOpen={({ id }) => features.show(id)}
        onSwitch={onSwitchFeature}
        onBack={() => features.showAll(false)}
      />
    )
  }

  // Joins catalog entries and builtin plugins into one list of strings. Whatever has a name is
  // known by it, and the rest by id: a record with id 'a1' and name 'notes' gives 'notes'.
  // Something present in both sources appears twice.
  const builtinPluginIds = [
    ...(catalog?.builtin ?? []),
    ...(plugins ?? []).filter(({ scope }) => scope === 'builtin'),
  ].map((one) => ('name' in one ? one.name : one.id))
  // Undefined while nothing is selected or the plugins are not loaded, and then no detail page is
  // rendered.
  const plugin = plugins?.find(({ name }) => name === selected)
  // The id given here is a plugin's name. One that is not in the list still gets a label, made
  // readable from that name.
  const labelOf = (id: string) => {
    const known = plugins?.find(({ name }) => name === id)
    return known ? pluginDisplayName(known) : readableId(id)
  }
  // Where its sheet lies over the window, a question that came first would lie below that.
  const isSheetComing = !browse && !plugin && !blocked && asked?.name === selected
  // A question held back by isSheetComing is not lost: asked keeps it, and it appears once the
  // plugin is found and its sheet is there. With a blocked list no sheet is awaited, so the
  // question is shown straight away.
  return (
    <div className={styles.page} data-plugins-page="" {...presses}>
      <PluginsHeader
        // Another page for whoever has pressed what is gone now: they begin at its title.
        key={browse ? 'browse' : 'installed'}
        browses={browse}
        {...{ refreshing }}
        onRefresh={() => void refreshAll()}
        onAdd={setAdding}
      />
      {browse ? (
        <>
          <div className={styles.sift}>
            <Button variant="ghost" icon={<ArrowLeftIcon />} onClick={() => browsePlugins(false)}>
              {translate('plugins.installed_title')}
            </Button>
            <SearchField
              label={translate('plugins.search')}
              placeholder={translate('plugins.search')}
              value={browseQuery}
              onValueChange={setPluginBrowseQuery}
            />
          </div>
          <MarketplaceBrowse
            {...{ api, plugins, builtinPluginIds }}
            query={browseQuery}
            onClearQuery={() => setPluginBrowseQuery('')}
            onOpenInstalled={show}
            onReviewInstalled={(name) => setAsked({ kind: 'review', name, justInstalled: false })}
            onInstalled={(name, result, outcome) => deeds.followUp(name, result, 'install', outcome)}
            onUpdated={(name, result) => deeds.followUp(name, result, 'update', null)}
          />
        </>
      ) : (
        <PluginIndexList
          {...{ plugins, blocked, index, catalog, selected, search, filter, onSwitchFeature }}
          onSearch={setSearch}
          onFilter={setFilter}
          onRefresh={() => void refresh()}
          onReadIndex={() => void load()}
          onSwitch={deeds.togglePlugin}
          onFromSource={() => setAdding('source')}
          onOpenFeature={(feature) => {
            // A feature opens in this page if it has settings and the catalog's source is
            // 'catalog', or if it is experimental. An experimental feature without settings
            // therefore still opens here, while a builtin one without them goes to
            // openFeatureSettings.
            const isOwn = hasSettings(feature) && catalog?.source === 'catalog'
            if (isOwn || experimental.includes(feature)) features.show(feature.id)
            else openFeatureSettings(feature.id)
          }}
          onMoreFeatures={() => features.showAll(true)}
        />
      )}
      {plugin && !browse && (
        <PluginDetailPage
          key={`detail ${plugin.name}`}
          {...{ api, plugin }}
          onReload={() => void refresh()}
          onBack={() => selectPlugin(null)}
          onReview={() => setAsked({ kind: 'review', name: plugin.name, justInstalled: false })}
          onSwitch={(enabled) => void deeds.togglePlugin(plugin, enabled)}
          onRemove={() => setAsked({ kind: 'remove', name: plugin.name })}
        />
      )}
      {(adding === 'source' || adding === 'off') && (
        <InstallFromSourceDialog
          api={api}
          turnedOff={adding === 'off'}
          onClose={() => setAdding(null)}
          onInstalled={(name, result, outcome) => {
            // The install dialog goes first, since the follow-up has the means to open the review
            // dialog.
            setAdding(null)
            deeds.followUp(name, result, 'install', outcome)
          }}
          onInstalledOff={(name) => {
            // A plugin installed turned off takes its own path and does not go through followUp.
            setAdding(null)
            deeds.installedOff(name)
          }}
        />
      )}
      {adding === 'agent' && (
        <BuildPluginDialog onClose={() => setAdding(null)} onStart={() => writeWithAgent(startNew, 'plugin-creator')} />
      )}
      {asked?.kind === 'review' && !isSheetComing && (
        <PluginReviewDialog
          key={`review ${asked.name}`}
          api={api}
          name={asked.name}
          justInstalled={asked.justInstalled}
          onClose={() => setAsked(null)}
          onDone={(detail) => {
            // Clearing the state does not touch the asked of this render, so justInstalled can
            // still be read on the next line.
            setAsked(null)
            deeds.reviewed(detail, asked.justInstalled)
          }}
        />
      )}
      {asked?.kind === 'remove' && !isSheetComing && (
        <RemovalDialog
          title={translate('plugins.remove_title', { name: labelOf(asked.name) })}
          line={translate('plugins.remove_line')}
          onClose={() => setAsked(null)}
          onRemove={() => {
            // The dialog closes before the removal has finished. Name and label come from the
            // question as it was when the dialog was rendered.
            setAsked(null)
            void deeds.removePluginWithNotice(asked.name, labelOf(asked.name))
          }}
        />
      )}
    </div>
  )
}

/**
 * Features take the place of the list. Back in it, one goes on at the row that one had opened. They make way for what the
 * person wants from elsewhere, from the palette say.
 */
function useFeatureViews(wanted: string | boolean) {
  // The id of the feature whose settings are shown, or null for none.
  const [open, show] = useState<string | null>(null)
  const [showsAll, showAll] = useState(false)
  // Remembers the feature that was closed last. It is a ref because a change to it alone should
  // not render the page again.
  const left = useRef<string | null>(null)
  useEffect(() => {
    // Null, false and an empty string ask for nothing, so clearing a selection leaves the feature
    // views as they are.
    if (!wanted) return
    show(null)
    showAll(false)
  }, [wanted])
  useEffect(() => {
    // The row exists again only after the render in which open became null, so focusing has to
    // wait for this effect.
    if (open || !left.current) return
    // The id is escaped because characters such as quotes would break the selector. If the row is
    // no longer there, focus is not moved.
    document.querySelector<HTMLElement>(`[data-feature="${CSS.escape(left.current)}"] button`)?.focus()
    // Emptied after one use, whether or not the row was found, so that focus is moved once per
    // closing.
    left.current = null
  }, [open])
  return {
    open,
    show,
    showsAll,
    showAll,
    close() {
      // Only a close through here remembers the row. When a feature makes way for something wanted
      // from elsewhere, show(null) is called directly and focus is not pulled back to the list.
      left.current = open
      show(null)
    },
  }
}
