/** The settings: a rail beside a page, or beside all pages on which a search has found something. */
import { type ReactNode, type RefObject, useCallback, useEffect, useMemo, useRef } from 'react'
import { HOST_CAN, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { navigateTo } from '#renderer/foundation/routes/navigation.ts'
import { isOrganizationPage } from '#renderer/foundation/routes/settingsPages.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { RenderErrorBoundary } from '#renderer/kit/errors/RenderErrorBoundary.tsx'
import { settingsCapabilities } from '#renderer/settings/catalogue/needs.ts'
import { findSettingsRow, SettingsCatalog } from '#renderer/settings/catalogue/pages.ts'
import { isPageVisible, isRowVisible, type SettingsPage } from '#renderer/settings/catalogue/settingsPage.ts'
import { SettingsPageSkeleton } from '#renderer/settings/catalogue/SettingsPageSkeleton.tsx'
import {
  type OrganizationContext,
  OrganizationProvider,
  useFoundOrganization,
} from '#renderer/settings/organization/context.ts'
import { useFindKey } from '#renderer/settings/rail/findKey.ts'
import { SettingsRail } from '#renderer/settings/rail/SettingsRail.tsx'
import { SettingsPageHeader } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { pageOfSetting } from '#renderer/shell/pieces/settings/rows.tsx'
import {
  countMatchesPerPage,
  matchOrganizationPages,
  matchSettingsEntries,
  matchSettingsRows,
  type SettingsSearchEntry,
  settingsSearchEntries,
} from '#renderer/shell/pieces/settings/search.ts'
import { useArrival } from './arrival.ts'
import { SettingsContext, type SettingsGoal, type SettingsWindow } from './context.ts'
import { useEngineData } from './engineData.ts'
import { OtherMatches } from './OtherMatches.tsx'
import { useSettingsPlace } from './place.ts'
import { useProjectsInSearch, useSettingsProjects } from './projects.ts'
import { useSearchVoice } from './searchVoice.ts'
import styles from './window.module.css'

const OrganizationPage = lazyPart(
  async () => (await import('#renderer/settings/organization/OrganizationPage.tsx')).OrganizationPage,
  SettingsPageSkeleton,
)

// Runs once when this module loads. It lets code in the shell find the page of a row without
// importing the catalogue; an unknown row gives null.
fill(pageOfSetting, (row) => findSettingsRow(row)?.page.id ?? null)

interface SettingsAppProps {
  query: string
  onQueryChange(query: string): void
  searchRef: RefObject<HTMLInputElement | null>
  /** Of the element that names what is shown. */
  titleId: string
}

/**
 * The place in the route and the query together decide what shows. While `matches` is null there
 * is no search, and one page is shown: that of the catalogue or of the organization. Otherwise
 * every page with a matching row is shown, followed by the other matches.
 */
export function SettingsApp({ query, onQueryChange, searchRef, titleId }: SettingsAppProps): ReactNode {
  const locale = useLocale()
  const main = useRef<HTMLDivElement>(null)
  const { state: host, api } = useHost()
  const { reload, ...engine } = useEngineData(api, host.engine, host.workspace)
  const layout = useInterfaceLayout()
  // Keeps its identity between renders, as `go` depends on it.
  const endSearch = useCallback(() => onQueryChange(''), [onQueryChange])
  const place = useSettingsPlace(endSearch)
  const organization = useFoundOrganization(api, host, place.organization)
  // Organization pages are rendered apart from the catalogue. While one is open, `current` is
  // undefined and the search leaves out the catalogue's rows.
  const orgPage = place.page && isOrganizationPage(place.page) ? place.page : null

  // Taken out singly for the dependencies below: `engine` is a rest object and therefore new on
  // every render, which would defeat the memo.
  const { schema, config } = engine
  // Kept between renders because the search depends on it; new facts each time would mean a new
  // search on every render.
  const facts = useMemo(
    () => settingsCapabilities({ api, host, layout, schema, config }),
    [api, host, layout, schema, config],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  const matches = useMemo(
    () =>
      matchSettingsRows(
        query,
        SettingsCatalog,
        // Whoever looks at a project or an organization seeks there; elsewhere no project is meant.
        (row, page) =>
          !orgPage && (page.id === 'project') === (place.project !== null) && isRowVisible(row, page, facts),
        translate,
      ),
    [query, facts, place.project, orgPage, locale],
  )
  const projects = useSettingsProjects(true)
  useProjectsInSearch(projects)
  // Inside a project only rows are searched, so this is empty. Inside an organization only its
  // pages are added, and elsewhere both kinds are.
  const others =
    matches && !place.project
      ? [
          ...(orgPage ? [] : matchSettingsEntries(query, settingsSearchEntries(), translate)),
          ...matchingOrganizationPages(query, organization.context),
        ]
      : []
  const pages = SettingsCatalog.filter((page) => isPageVisible(page, facts))
  // A page that is unknown or not visible falls back to the first visible one. The result is still
  // undefined if no page is visible.
  const current = orgPage ? undefined : (pages.find(({ id }) => id === place.page) ?? pages[0])
  const counts = countMatchesPerPage(matches, pages)
  // On an organization page without a search `current` is undefined, so nothing from the catalogue
  // is left and only the organization's page is rendered.
  const shown = matches ? pages.filter(({ id }) => counts.has(id)) : pages.filter((page) => page === current)

  useArrival(main, place, matches !== null)
  useFindKey(searchRef)
  // Rows and other matches are counted together; undefined means that there is no search, which is
  // not the same as 0 results.
  useSearchVoice(main, query, matches ? matches.size + others.length : undefined)
  // The effect depends on this boolean and not on the query, so the pages are loaded when typing
  // begins, not at every key: from "t" to "th" it stays true.
  const isWriting = query.trim() !== ''
  useEffect(() => {
    // What can't be fetched now says so where it is shown.
    if (isWriting) for (const { Component } of SettingsCatalog) Component?.load().catch(() => {})
  }, [isWriting])

  const go = useCallback(
    (goal: SettingsGoal) => {
      // Without this the matches would go on covering the page that is navigated to.
      endSearch()
      // A goal may be just a page's id: 'unassigned' becomes `{ kind: 'settings', page:
      // 'unassigned' }`, while an object is spread as it is.
      navigateTo({ kind: 'settings', ...(typeof goal === 'string' ? { page: goal } : goal) }, HOST_CAN.desktop)
    },
    [endSearch],
  )

  // Pages ask this for each of their rows. An id that the catalogue doesn't have is never visible,
  // so a new row must be entered there first. During a search the row must also be among the
  // matches; without one, the missing set counts as a yes.
  const visible = (id: string) => {
    const found = findSettingsRow(id)
    return found !== undefined && isRowVisible(found.row, found.page, facts) && (matches?.has(id) ?? true)
  }
  const where = { targetRow: place.row, activeProjectKey: place.project }
  // `reload` was split from the Engine's data above and is put back here, so pages get both from
  // the context.
  const settings: SettingsWindow = { ...engine, api, host, reload, visible, matches, go, ...where }

  function reset() {
    endSearch()
    // The button that calls this goes away together with the empty result, so the focus is moved
    // to the search field.
    searchRef.current?.focus()
  }

  const shownPage = orgPage ?? current?.id
  // Then the page's visible header carries `titleId`, and the unseen title is left out. Rendering
  // both would give two elements the same id.
  const isNamedByPage = !matches && current?.ownHeader === false
  return (
    <SettingsContext value={settings}>
      <OrganizationProvider value={organization}>
        <div className={styles.window} data-settings-window="">
          <SettingsRail
            {...{ query, onQueryChange, searchRef, pages, projects }}
            project={place.project}
            current={matches ? null : (shownPage ?? null)}
            counts={matches && counts}
            onGo={go}
          />
          <div ref={main} className={`${styles.main} scroll`} data-settings-page={matches ? 'search' : shownPage}>
            {!isNamedByPage && (
              <span id={titleId} className="unseen">
                {translate('settings.title')}
              </span>
            )}
            {shown.map((page) => (
              <Page
                key={page.id}
                page={page}
                titleId={isNamedByPage ? titleId : `page-${page.id}`}
                onTitleClick={
                  matches ? () => go({ page: page.id, ...(place.project && { project: place.project }) }) : undefined
                }
              />
            ))}
            {orgPage && !matches && (
              <RenderErrorBoundary
                key={orgPage}
                name={`settings ${orgPage}`}
                title={translate('settings.page_problem')}
                compact
              >
                <OrganizationPage page={orgPage} selected={place.organization} />
              </RenderErrorBoundary>
            )}
            <OtherMatches entries={others} onGo={go} />
            {matches?.size === 0 && others.length === 0 && (
              <div className={styles.empty}>
                <p>{translate('settings.no_results')}</p>
                <Button variant="ghost" data-settings-search-reset="" onClick={reset}>
                  {translate('settings.reset')}
                </Button>
              </div>
            )}
          </div>
        </div>
      </OrganizationProvider>
    </SettingsContext>
  )
}

/**
 * Gives the organization's pages the shape of search entries, so that `OtherMatches` can show them
 * under the organization's name. The label is a text key that is translated there. Without an
 * organization nothing is found.
 */
function matchingOrganizationPages(query: string, context: OrganizationContext | null): SettingsSearchEntry[] {
  if (!context) return []
  const { id: organization, displayName: groupLabel } = context.organization
  return matchOrganizationPages(query, translate).map((page) => ({
    ...{ id: page, group: 'organization', groupLabel, label: `org.page.${page}`, line: null, terms: [] },
    target: { page, organization },
  }))
}

function Page({ page, titleId, onTitleClick }: { page: SettingsPage; titleId: string; onTitleClick?: () => void }) {
  const { id, ownHeader, Component } = page
  // During a search `onTitleClick` is set, and then even a page with its own header gets this one,
  // as the way to open it. Without the header there is no element with `titleId`, which is why the
  // article drops its label too.
  const hasHeader = !ownHeader || onTitleClick !== undefined
  return (
    <article aria-labelledby={hasHeader ? titleId : undefined}>
      {hasHeader && (
        <SettingsPageHeader
          title={translate(`settings.page.${id}`)}
          line={translate(`settings.page.${id}.line`)}
          {...{ titleId, onTitleClick }}
        />
      )}
      <RenderErrorBoundary name={`settings ${id}`} title={translate('settings.page_problem')} compact>
        {Component && <Component />}
      </RenderErrorBoundary>
    </article>
  )
}
