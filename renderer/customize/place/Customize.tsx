/** The place over the conversation in which the person manages what the agent can use. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { NeedsEngine } from '#renderer/connect/gate/NeedsEngine.tsx'
import type { HostState } from '#core/records/hostState.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import { useHost, useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { Tabs } from '#renderer/kit/layout/tabs/Tabs.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { CollapsedSidebarRail } from '#renderer/shell/slots.ts'
import {
  closeCustomize,
  isPluginsGroupPage,
  showCustomizePage,
  useCustomizeOverlay,
} from '#renderer/shell/stores/customize.ts'
import { escapeToClose, focusedElement, isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { vuzezViewState } from '#renderer/shell/stores/vuzezView.ts'
import { CustomizePageHeader } from './CustomizePageHeader.tsx'
import { DetailHostContext } from './DetailSheet.tsx'
import { customizePageHere, groupsHere, type PageGroup } from './groups.ts'
import { NeedsYouButton } from './NeedsYouButton.tsx'
import styles from './place.module.css'
import { customizePages } from './pages.ts'
import { ScopeSwitch, useScopeAccount, useScopeUpkeep } from './scope.tsx'
import { TitleFocusContext, useTitleFocus } from './titleFocus.ts'

export function Customize(): ReactNode {
  // The page asked for and the page drawn can differ: customizePageHere turns the first into one
  // that can be shown here, and everything below works with that one. The group is then looked up
  // by the page. If no group holds it, the bar still stands but no page is drawn under it.
  useLocale()
  const place = useRef<HTMLElement>(null)
  // Kept in state and not in a ref, because the side element exists only after the first commit.
  // Setting it renders the place again, and the context then hands the element to DetailSheet,
  // which draws into it through a portal. A ref would cause no new render, so a sheet would go on
  // seeing null and be drawn where the page stands.
  const [detailHost, setDetailHost] = useState<HTMLElement | null>(null)
  const asked = useCustomizeOverlay(({ page }) => page)
  const page = customizePageHere(asked)
  const groups = groupsHere()
  const group = groups.find(({ pages }) => pages.includes(page))

  // Brings the store in line with what is drawn, after the render and not during it. Once both
  // agree the condition is false, so the write doesn't set off another one.
  useEffect(() => {
    if (page !== asked) showCustomizePage(page, true)
  }, [page, asked])
  // One listener serves as long as the place is mounted. isKeyTaken() is called inside the
  // handler, at each key press, so it judges the focus and the open overlays of that moment and
  // not those of the first render.
  useEffect(() => listen(window, 'keydown', (event) => escapeToClose(event, isKeyTaken(), closeCustomize)), [])
  useScopeUpkeep()
  const takeFocus = useTitleFocus(place, group?.id ?? '')

  return (
    <main
      ref={place}
      className={styles.place}
      aria-label={translate('customize.title')}
      data-customize={page}
      data-vuzez-center=""
    >
      <TitleFocusContext value={takeFocus}>
        <DetailHostContext value={detailHost}>
          <div className={styles.sheet}>
            <NarrowBar groups={groups} current={group} />
            {group && <GroupPages group={group} page={page} />}
          </div>
        </DetailHostContext>
      </TitleFocusContext>
      <div ref={setDetailHost} className={styles.side} />
    </main>
  )
}

/** Somebody else's Escape: of what lies over the place or beside it, or of a search, which it empties. */
function isKeyTaken(): boolean {
  // Read once, so that the two questions about the focus below are asked of the same element.
  const focused = focusedElement()
  // Only a search field with text in it keeps the key. With "abc" in the field this is true and
  // Escape is left to the field; once it is empty this is false, and a further Escape can close
  // the place.
  const isSearching = focused instanceof HTMLInputElement && focused.type === 'search' && focused.value !== ''
  // With nothing focused, closest isn't called and the last part is false. closest also matches
  // the focused element itself, not just what surrounds it.
  return isOverlayOpen() || isSearching || vuzezViewState().sheet !== null || !!focused?.closest('[data-vuzez-about]')
}

/** Stands in for the rail while that is away. */
function NarrowBar({ groups, current }: { groups: readonly PageGroup[]; current: PageGroup | undefined }) {
  const medium = useLayout(({ medium }) => medium)
  const leftOpen = useLayout(({ leftOpen }) => leftOpen)
  // Both must hold for the bar to go. With medium but the left side closed, the bar stays without
  // the section picker; without medium it is there whether the left side is open or not, and has
  // the picker if there is more than one group.
  if (medium && leftOpen) return null
  const options = groups.map(({ id, label }) => ({ value: id, label: translate(label) }))
  // A section is entered at its first page. An id that no group has, or a group without pages,
  // gives undefined here and nothing happens.
  const open = (id: string) => {
    const page = groups.find((group) => group.id === id)?.pages[0]
    // Choosing the section one is already in does nothing. Otherwise somebody on its second page
    // would be thrown back to its first.
    if (page && id !== current?.id) showCustomizePage(page)
  }
  return (
    <header className={styles.bar}>
      <CollapsedSidebarRail />
      <IconButton
        label={translate('customize.back')}
        icon={<ArrowLeftIcon />}
        onClick={() => closeCustomize()}
        data-customize-back={leftOpen ? undefined : ''}
      />
      {!medium && options.length > 1 && (
        <Select
          className={styles.section}
          label={translate('customize.section')}
          value={current?.id}
          options={options}
          onValueChange={open}
        />
      )}
      <NeedsYouButton />
    </header>
  )
}

function GroupPages({ group, page }: { group: PageGroup; page: CustomizePage }) {
  // The key makes each page mount anew, so neither state nor scroll position is carried from one
  // page of the group to the next. That includes the folder remembered by useAnsweringEngine.
  const body = <PageBody key={page} page={page} label={translate(group.label)} />
  // A group with a single page needs no tabs, so its body stands alone.
  if (group.pages.length < 2) return body
  // Each page of the group gets a tab, but only the current one gets a panel; for the others the
  // value is false. Choosing a tab goes through the store, and the new page comes back in as a
  // prop. The scope switch is shown only on pages that have an account variant in customizePages.
  return (
    <Tabs
      manual
      className={styles.tabs}
      aria-label={translate(group.label)}
      value={page}
      onValueChange={(next) => showCustomizePage(next as CustomizePage)}
      aside={customizePages.some(({ id, account }) => id === page && account) && <ScopeSwitch />}
      items={group.pages.map((id) => ({
        value: id,
        label: translate(id === 'plugins' ? 'customize.plugins.all' : `customize.${id}`),
        panel: id === page && body,
      }))}
    />
  )
}

function PageBody({ page, label }: { page: CustomizePage; label: string }) {
  const host = useHost(({ state }) => state)
  const api = useHost(({ api }) => api)
  const answers = useAnsweringEngine(host)
  const accountId = useScopeAccount()
  const line = customizePages.find(({ id }) => id === page)
  // A page without an entry in customizePages has no component to draw. This return has to stay
  // below the hooks, which must run in the same order at each render.
  if (!line) return null
  const { title, component: Page, account: AccountPage } = line
  // The order of the cases matters. A chosen account comes first, so an account page is drawn
  // without the engine gate, and its key starts it afresh when another account is chosen. Without
  // an account, or on a page that has no account variant, pages of the plugins group wait behind
  // NeedsEngine and the rest are drawn directly.
  return (
    <ScrollArea className={styles.scroller} viewportLabel={label}>
      <div className={styles.page}>
        {accountId && AccountPage ? (
          <AccountPage key={accountId} accountId={accountId} />
        ) : isPluginsGroupPage(page) ? (
          <NeedsEngine
            {...{ host, api }}
            ready={answers}
            folderNotice={translate('customize.open_session_hint')}
            elsewhereNotice={translate('web.choose_computer')}
            heading={<CustomizePageHeader title={translate(title)} />}
          >
            <Page />
          </NeedsEngine>
        ) : (
          <Page />
        )}
      </div>
    </ScrollArea>
  )
}

/** One that starts anew, for a token say, takes nothing off the page: what is being typed there would go too. */
function useAnsweringEngine({ engine, workspace }: HostState): boolean {
  // The workspace in which the engine was last seen ready. undefined means that it hasn't been
  // ready since this page was mounted, which is kept apart from null, a value the workspace may
  // have.
  const [folder, setFolder] = useState<string | null>()
  const isReady = engine.state === 'ready'
  // Set while rendering, so React renders again at once with the new value instead of showing the
  // old one first. The comparison ends this after one round.
  if (isReady && folder !== workspace) setFolder(workspace)
  // If the engine was ready in "a" and is now starting again in "a", this stays true and the page
  // stays mounted. It turns false if the engine becomes unavailable, or if the workspace changes
  // to "b" before the engine is ready there.
  return isReady || (folder !== undefined && folder === workspace && engine.state !== 'unavailable')
}
