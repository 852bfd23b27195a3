/** Everything that the agent has made, in whichever conversation and however long ago. */
import { type ReactNode, useDeferredValue, useEffect, useEffectEvent, useRef, useState } from 'react'
import { beginInComposer } from '#renderer/foundation/kept/composer.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useApp, useHost, useOpenPane, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { ChatIcon, CloseIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Menu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import {
  ArtifactCard,
  ArtifactCardSkeleton,
  ArtifactKindGlyph,
  type ArtifactLayout,
  MakeTile,
} from '#renderer/kit/styled/references/ArtifactCard.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { ArtifactPreview } from '#renderer/panes/artifacts/preview/ArtifactPreview.tsx'
import { SignInNotice } from '#renderer/settings/account/SignInNotice.tsx'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { closePlace, openPlace, usePlaceOverlay } from '#renderer/shell/stores/place.ts'
import { openArtifactsPanel } from '#renderer/shell/stores/workPane.ts'
import { ArtifactControls } from './ArtifactControls.tsx'
import styles from './artifacts.module.css'
import { type ArtifactFilter, filterArtifactItems, type PlacedItem } from './items.ts'
import { useMadeItems } from './useMadeItems.ts'

/**
 * Both the start and what clearing goes back to. Without a scope the filter means 'all'.
 */
const everything: ArtifactFilter = { query: '', kinds: new Set() }
const isLayout = (text: string): text is ArtifactLayout => text === 'grid' || text === 'list'

/**
 * The first of each pair goes into the text keys, the second names the glyph; they differ for pull
 * requests, by underscore and hyphen.
 */
const intents = [
  ['document', 'document'],
  ['report', 'report'],
  ['preview', 'preview'],
  ['pull_request', 'pull-request'],
] as const

/**
 * A time of 0 means that none is known: the line stays empty then instead of telling of 1970.
 */
function timeLine({ at, atWhat }: PlacedItem): string {
  const when = at > 0 && formatRelativeTime(at)
  return when ? translate(`artifacts.${atWhat}`, { when }) : ''
}

/**
 * Marks the ids of what the platform keeps. The list's `kept:x` is plain `x` in the address.
 */
const keptItem = 'kept:'

/**
 * Anything that narrows the list goes first: 'shared' with the query 'tides' gives the filtered
 * text, and with only spaces as the query the one for shared. Scope 'yours' counts as narrowing,
 * since others' items may be hidden.
 */
function emptyText({ query, kinds, scope = 'all' }: ArtifactFilter) {
  if (query.trim() !== '' || kinds.size > 0 || scope === 'yours') return 'artifacts.empty_filtered'
  return scope === 'shared' ? 'artifacts.empty_shared' : 'artifacts.empty'
}

/**
 * The filter is used twice: `useMadeItems` gets it to look for items, and what comes back is
 * filtered here once more. The selection is only an id, from the address or from `own`, and is
 * looked up afresh in the filtered list on each render.
 */
export function ArtifactsPlace(): ReactNode {
  useLocale()
  const linked = usePlaceOverlay(({ place }) => (place?.kind === 'artifacts' ? (place.id ?? null) : null))
  const [filter, setFilter] = useState(everything)
  const { items, kinds, isSearching, hasFailed, retry, markOpened } = useMadeItems(filter)
  const isSignedOut = useHost(({ state }) => !state.account.signedIn) && HOST_CAN.platform
  const [layout, setLayout] = usePref('artifacts-view', isLayout, 'grid')
  const [own, setOwn] = useState<string | null>(null)
  // The address wins over `own`, so a choice made here has to clear the address before it can
  // show.
  const selectedId = linked === null ? own : `${keptItem}${linked}`
  /** What the platform keeps has an address. */
  function select(id: string | null) {
    const isKept = id?.startsWith(keptItem)
    // Cleared for a kept item too, or an older choice would come back once the address loses its
    // id.
    setOwn(isKept ? null : id)
    // Choosing a local item or closing takes the id out of the address, if there is one. Without
    // that `linked` would go on deciding, and the preview could not be closed.
    if (isKept) openPlace({ kind: 'artifacts', id: id!.slice(keptItem.length) })
    else if (linked !== null) openPlace({ kind: 'artifacts' })
  }
  const ways = useItemWays(markOpened)
  const shown = items && filterArtifactItems(items, filter)
  // Looked up in what is shown and not in all items: a choice that the filter hides closes the
  // preview. Its id is kept, so it opens again when the filter lets it through.
  const selected = shown?.find(({ id }) => id === selectedId) ?? null
  const { scope = 'all' } = filter
  // Also keeps the controls on the page when no items are left, so the filter can be taken back.
  const isFiltered = filter.query.trim() !== '' || filter.kinds.size > 0 || scope !== 'all'
  // While a scope is chosen its control must stay, even if no shared item is among those that came
  // back.
  const hasShared = scope !== 'all' || (items?.some(({ isShared }) => isShared) ?? false)
  useSelectionKeys(shown, selected, select)
  const isEmpty = shown?.length === 0
  // An empty result isn't final while a search still runs. Items that are there already are shown
  // meanwhile.
  const isComing = !shown || (isEmpty && isSearching)
  // Undefined means not known. After a failure 0 would be a claim nobody can make, while 3 found
  // items are still counted as 3.
  const count = isComing || (isEmpty && hasFailed) ? undefined : shown.length

  // That a linked item wasn't found is said only when the items are there, nothing has failed and
  // no search runs, as it could still turn up before that. An open preview forces the cards into a
  // list whatever layout is chosen. The preview is keyed by the item's id, so nothing of one
  // item's state carries over to the next.
  return (
    <div className={styles.artifacts}>
      <p className={styles.lead}>{translate('artifacts.subtitle')}</p>
      {linked !== null && items && !hasFailed && !isSearching && !items.some(({ id }) => id === selectedId) && (
        <div className={styles.notice}>
          {isSignedOut ? (
            // It may be kept in their account.
            <SignInNotice title={translate('web.not_found')} />
          ) : (
            <Notice tone="warning">{translate('web.not_found')}</Notice>
          )}
        </div>
      )}
      {hasFailed && (
        <Notice
          tone="warning"
          className={styles.notice}
          action={retry ? { label: translate('projects.retry'), onPress: retry } : undefined}
        >
          {translate('artifacts.kept_unavailable')}
        </Notice>
      )}
      <MakeSomething />
      <section aria-label={translate('artifacts.results')}>
        {(!items || items.length > 0 || isFiltered) && (
          <ArtifactControls {...{ offered: kinds, hasShared, count, filter, layout, setLayout }} onFilter={setFilter} />
        )}
        <p className="unseen" aria-live="polite">
          {count === undefined ? isComing && translate('artifacts.loading') : translatePlural('artifacts.count', count)}
        </p>
        {isComing && (
          <div aria-busy className={styles.items} data-layout={layout}>
            {Array.from({ length: layout === 'grid' ? 6 : 4 }, (_, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they are alike
              <ArtifactCardSkeleton key={at} layout={layout} />
            ))}
          </div>
        )}
        {isEmpty && !isComing && (isFiltered || !hasFailed) && (
          <div className={styles.nothing}>
            {!hasFailed && <p>{translate(emptyText(filter))}</p>}
            {isFiltered && (
              <Button data-artifacts-clear-filter="" onClick={() => setFilter(everything)}>
                {translate('artifacts.filter.clear')}
              </Button>
            )}
          </div>
        )}
        {shown && shown.length > 0 && (
          <div className={styles.results} data-open={selected ? '' : undefined}>
            <Cards items={shown} {...{ selected, select, ways }} layout={selected ? 'list' : layout} />
            {selected && (
              <div className={styles.preview} data-artifact-preview={selected.id}>
                <ArtifactPreview key={selected.id} artifact={selected} from={selected.thread}>
                  <IconButton
                    data-size="compact"
                    label={translate('artifacts.open_conversation')}
                    icon={<ChatIcon size={16} />}
                    onClick={() => ways.openSession(selected)}
                  />
                  <IconButton
                    data-size="compact"
                    label={translate('action.close')}
                    icon={<CloseIcon size={16} />}
                    onClick={() => select(null)}
                  />
                </ArtifactPreview>
              </div>
            )}
          </div>
        )}
      </section>
    </div>
  )
}

interface CardsProps {
  items: readonly PlacedItem[]
  selected: PlacedItem | null
  select(id: string): void
  layout: ArtifactLayout
  ways: ItemWays
}

/** As many as fill a screen come first, and the others right after them. */
function Cards({ items, selected, select, layout, ways }: CardsProps) {
  // The second value counts for the first render only: of 60 items 24 are drawn, then all 60 in a
  // deferred render. When the items change later, the former list stands until the new one is
  // ready, and it doesn't shrink to 24 again.
  const shown = useDeferredValue(items, items.slice(0, 24))
  return (
    <ul className={styles.items} data-layout={layout}>
      {shown.map((item) => (
        <li key={item.id} data-artifact={item.id} aria-current={item.id === selected?.id || undefined}>
          <ArtifactCard
            kind={item.kind}
            kindWord={translate(`artifacts.kind.${item.kind}`)}
            title={item.title}
            meta={timeLine(item)}
            layout={layout}
            onOpen={() => select(item.id)}
            menu={<ItemMenu item={item} ways={ways} />}
          />
        </li>
      ))}
    </ul>
  )
}

function MakeSomething() {
  const startNew = useApp(({ startNew }) => startNew)
  return (
    <section>
      <h2>{translate('artifacts.make')}</h2>
      <div className={styles.tiles}>
        {intents.map(([intent, kind]) => {
          // Serves as the tile's title and as the first words in the composer.
          const title = translate(`artifacts.make.${intent}`)
          return (
            <MakeTile
              key={intent}
              title={title}
              description={translate(`artifacts.make.${intent}_line`)}
              icon={<ArtifactKindGlyph kind={kind} />}
              onStart={() => {
                // The new conversation is begun before the text is put in, so that the words are
                // meant for it and not for the one being left. The space after the title lets the
                // person type on.
                closePlace()
                startNew()
                beginInComposer(`${title} `)
              }}
            />
          )
        })}
      </div>
    </section>
  )
}

interface ItemWays {
  /** Where it was made, with it in view. */
  openSession(item: PlacedItem): void
  /**
   * Counts as opened only when the page did open; otherwise a toast says that it wasn't done.
   */
  openPage(item: PlacedItem, url: string): void
  copyLink(url: string): void
}

/**
 * The menus of the cards and the preview's button share these, so opening a conversation marks the
 * item as opened from either.
 */
function useItemWays(markOpened: (id: string) => void): ItemWays {
  const api = useHost(({ api }) => api)
  const open = useApp(({ open }) => open)
  const openPane = useOpenPane()
  const toasts = useToastManager()
  const registry = useRegistry()
  return {
    // An item that the platform keeps and whose conversation the registry lacks gets a toast and
    // nothing else: it isn't marked as opened, and the view stays where it is.
    openSession({ id, thread, target }) {
      // No Engine here knows it.
      if ('kept' in target && !registry.has(thread)) {
        toasts.add({ title: translate('artifacts.source_missing') })
        return
      }
      markOpened(id)
      open(thread)
      // Comes after `open`, because the panel is to show the item within the conversation that
      // made it.
      openArtifactsPanel(openPane, id)
    },
    async openPage({ id }, url) {
      // A rejected call is turned into false. Only false itself counts as failure, so a host that
      // answers with nothing is taken to have opened the page.
      const isOpen = await api.openExternal(url).catch(() => false)
      if (isOpen === false) toasts.add({ title: translate('actions.not_done') })
      else markOpened(id)
    },
    copyLink(url) {
      if (copyText(url)) toasts.add({ title: translate('action.copied') })
    },
  }
}

function ItemMenu({ item, ways }: { item: PlacedItem; ways: ItemWays }) {
  const { title, target } = item
  // Not every target has a page. Without one the menu is left with the way to the conversation
  // alone.
  const url = 'url' in target ? target.url : null
  return (
    <Menu
      align="end"
      trigger={
        <IconButton label={translate('artifacts.more', { title })} icon={<MoreIcon size={16} />} data-size="compact" />
      }
    >
      {url && <MenuItem label={translate('artifacts.open')} onClick={() => ways.openPage(item, url)} />}
      <MenuItem label={translate('artifacts.open_conversation')} onClick={() => ways.openSession(item)} />
      {url && (
        <>
          <MenuDivider />
          <MenuItem label={translate('artifacts.copy_link')} onClick={() => ways.copyLink(url)} />
        </>
      )}
    </Menu>
  )
}

/** While one is open, the arrows go on through the list, and Escape closes it before the place. */
function useSelectionKeys(
  shown: readonly PlacedItem[] | null,
  selected: PlacedItem | null,
  select: (id: string | null) => void,
) {
  // An effect event sees the latest list and selection, so the listener needn't be put on anew
  // with each change.
  const hear = useEffectEvent((event: KeyboardEvent) => {
    // In a text field the arrows move the caret and Escape belongs to the field; an open overlay
    // takes its keys first as well.
    if (!selected || !shown || event.defaultPrevented || isOverlayOpen() || isEditableTarget(event.target)) return
    // Escape is 0 and other keys are undefined, hence the comparison with undefined below: a test
    // for falsy would drop Escape.
    const step = { ArrowDown: 1, ArrowUp: -1, Escape: 0 }[event.key]
    // With a modifier the keys mean something else, and while text is being composed they belong
    // to the input method.
    if (step === undefined || event.metaKey || event.ctrlKey || event.altKey || isComposing(event)) return
    // Keeps the page from scrolling, and tells listeners that look at `defaultPrevented` that the
    // key has been used.
    event.preventDefault()
    if (step === 0) return select(null)
    const at = shown.indexOf(selected)
    // Goes round at both ends. Of 5 items, down from the last is (4 + 1 + 5) % 5 = 0, and up from
    // the first is (0 - 1 + 5) % 5 = 4. Without the added length the latter would be -1, and there
    // is no such item.
    select(shown[(at + step + shown.length) % shown.length]!.id)
  })
  const isOn = selected !== null
  // Listens only while something is selected. Capturing on the window hears the key before the
  // elements inside do.
  useEffect(() => (isOn ? listen(window, 'keydown', (event) => hear(event), { capture: true }) : undefined), [isOn])
  const id = selected?.id
  const first = useRef(true)
  // The run at mount only lowers the flag; scrolling begins with a later change of the selection.
  // The id is escaped because a quote in it would break the selector, and 'nearest' leaves a card
  // alone that is already in view.
  useEffect(() => {
    if (first.current) first.current = false
    else if (id) document.querySelector(`[data-artifact="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'nearest' })
  }, [id])
}
