/** The way through the settings: a search, and their pages. */
import { type ReactNode, type RefObject, useState } from 'react'
import { formatKeyBinding, keyBindingKeyNames } from '#core/keys/chords.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import type { OrganizationPageId } from '#renderer/foundation/routes/settingsPages.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { Input, InputClear, InputGroup } from '#renderer/kit/field/Input.tsx'
import {
  ChevronDownIcon,
  ChevronUpIcon,
  CloseIcon,
  DomainsIcon,
  FolderIcon,
  type Icon,
  LogIcon,
  OrganizationIcon,
  PeopleIcon,
  PoliciesIcon,
  SearchIcon,
  UsageIcon,
} from '#renderer/kit/icons/icons.ts'
import { CountTicker, formatCount } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import type { SettingsPage } from '#renderer/settings/catalogue/settingsPage.ts'
import { useOrganization } from '#renderer/settings/organization/context.ts'
import type { SettingsGoal } from '#renderer/settings/window/context.ts'
import type { SettingsProject } from '#renderer/settings/window/projects.ts'
import { FeedbackTrigger } from '#renderer/shell/feedback/FeedbackTrigger.tsx'
import { sessionRowStyles as rows } from '#renderer/sidebar/styles.ts'
import { AccountFooter } from './AccountFooter.tsx'
import { FIND } from './findKey.ts'
import styles from './rail.module.css'

/**
 * The rail holds no query, page or project of its own: it shows what it is given and reports each
 * choice through onGo or onQueryChange.
 */
interface SettingsRailProps {
  query: string
  onQueryChange(query: string): void
  /**
   * Made by the rail's owner, so the field can be reached from outside, as useFindKey does with
   * such a ref.
   */
  searchRef: RefObject<HTMLInputElement | null>
  pages: readonly SettingsPage[]
  /**
   * Settings pages and organization pages share this one value; null marks no row as current.
   */
  current: SettingsPage['id'] | OrganizationPageId | null
  /** How many rows of each page the search has found; null without a search. */
  counts: ReadonlyMap<string, number> | null
  projects: readonly SettingsProject[]
  /** The key of the one whose settings show. */
  project: string | null
  onGo(goal: SettingsGoal): void
}

/**
 * In the order shown. The const assertion keeps the exact ids for the translated names, while
 * satisfies checks each pair against the types.
 */
const organizationPages = [
  ['org-overview', OrganizationIcon],
  ['org-members', PeopleIcon],
  ['org-sign-in', DomainsIcon],
  ['org-policies', PoliciesIcon],
  ['org-audit', LogIcon],
  ['org-usage', UsageIcon],
] as const satisfies [OrganizationPageId, Icon][]

/** So many are listed before the others are asked for. */
const fewProjects = 3

/**
 * Lays out the rail: settings pages, projects, sessions in no project and the organization, with
 * feedback and the account at the foot. Past the first group, one with nothing to show is left out
 * together with its heading. The props not named here, which are query, onQueryChange and
 * searchRef, go on to the search field untouched.
 */
export function SettingsRail({ pages, current, counts, projects, project, onGo, ...search }: SettingsRailProps) {
  // Lasts as long as the rail is mounted; the next one starts with the short list again.
  const [showsAll, setShowsAll] = useState(false)
  // Undefined where there is no organization, which leaves its whole group out.
  const organization = useOrganization()?.organization
  // Keeps two cases apart: without a search the count is null and the row looks as usual, while a
  // page missing from the counts gets 0, which dims it.
  const ofPage = ({ id, icon: Icon }: SettingsPage) => (
    <RailRow
      key={id}
      icon={<Icon />}
      name={translate(`settings.page.${id}`)}
      isCurrent={id === current}
      count={counts && (counts.get(id) ?? 0)}
      data-settings-nav={id}
      onClick={() => onGo(id)}
    />
  )
  // Picked out because it has a group of its own further down. The first group also leaves out
  // 'project' and 'account', since the project rows and the footer lead there.
  const unassigned = pages.find(({ id }) => id === 'unassigned')
  // With five projects, three show and a further row offers the rest. With three or fewer all
  // show, and that row is left out.
  const listed = showsAll ? projects : projects.slice(0, fewProjects)
  return (
    <nav aria-label={translate('settings.title')} className={styles.rail}>
      <Find {...search} />
      <div className={`${styles.pages} scroll`}>
        <section data-settings-rail-group="settings">
          <h2>{translate('settings.title')}</h2>
          {pages.filter(({ id }) => !['unassigned', 'project', 'account'].includes(id)).map(ofPage)}
        </section>
        {projects.length > 0 && (
          <section data-settings-rail-group="projects">
            <h2>{translate('projects.title')}</h2>
            {listed.map(({ key, name }) => (
              <RailRow
                key={key}
                icon={<FolderIcon />}
                name={plainPath(name)}
                isCurrent={current === 'project' && key === project}
                data-settings-project={key}
                onClick={() => onGo({ page: 'project', project: key })}
              />
            ))}
            {projects.length > fewProjects && (
              <RailRow
                icon={showsAll ? <ChevronUpIcon /> : <ChevronDownIcon />}
                name={translate(showsAll ? 'settings.show_fewer' : 'settings.show_all')}
                data-settings-projects-more=""
                onClick={() => setShowsAll(!showsAll)}
              />
            )}
          </section>
        )}
        {unassigned && (
          <section data-settings-rail-group="unassigned">
            <h2>{translate('settings.section.not_in_project')}</h2>
            {ofPage(unassigned)}
          </section>
        )}
        {organization && (
          <section data-settings-rail-group="organization">
            <h2 className="cut">{organization.displayName}</h2>
            {organizationPages.map(([page, Icon]) => (
              <RailRow
                key={page}
                icon={<Icon />}
                name={translate(`org.page.${page}`)}
                isCurrent={page === current}
                data-settings-nav={page}
                onClick={() => onGo({ page, organization: organization.id })}
              />
            ))}
          </section>
        )}
      </div>
      <FeedbackTrigger className={`${rows.row} ${styles.feedback}`} />
      {HOST_CAN.platform && <AccountFooter isCurrent={current === 'account'} onOpen={() => onGo('account')} />}
    </nav>
  )
}

/**
 * The data attributes that rows carry needn't be declared here, as TypeScript lets hyphenated
 * names through in JSX; they reach the button with the rest of the props.
 */
interface RailRowProps {
  icon: ReactNode
  name: string
  /**
   * Left out by rows that are no place to be, such as the one that shows all or fewer projects.
   */
  isCurrent?: boolean
  /** What a search has found there; null without one. */
  count?: number | null
  onClick(): void
}

/** Whoever comes by an address sees where they are, too. */
const comeIntoSight = (row: HTMLElement | null) => row?.scrollIntoView({ block: 'nearest' })

/**
 * The button behind pages, projects and the row that shows more. The rest props are spread first,
 * so the fixed attributes after them win. The ref is one constant function, so React calls it when
 * a row becomes current and not at each render; when the row stops being current it gets null. A
 * count of 0 dims the row without a number, and a higher one shows as a ticker with the same count
 * as text beside it.
 */
function RailRow({ icon, name, isCurrent = false, count = null, ...button }: RailRowProps) {
  return (
    <button
      {...button}
      ref={isCurrent ? comeIntoSight : undefined}
      type="button"
      title={name}
      className={rows.row}
      aria-current={isCurrent ? 'page' : undefined}
      data-dim={count === 0 ? 'true' : undefined}
      data-ring="inside"
    >
      {icon}
      <span className="cut">{name}</span>
      {count !== null && count > 0 && (
        <span className={rows.end}>
          <CountTicker value={count} />
          <span className="unseen">{formatCount(count)}</span>
        </span>
      )}
    </button>
  )
}

/**
 * The query comes from outside and each change goes back through onQueryChange, so the field keeps
 * no text of its own. The key hint gives way as soon as something is typed. It is hidden from
 * screen readers, which learn of the keys from aria-keyshortcuts; both are made from FIND, so they
 * agree with the key that works.
 */
function Find({ query, onQueryChange, searchRef }: Pick<SettingsRailProps, 'query' | 'onQueryChange' | 'searchRef'>) {
  return (
    <div className={styles.find}>
      <InputGroup className={fields.box}>
        <SearchIcon size={14} />
        <Input
          ref={searchRef}
          value={query}
          onValueChange={onQueryChange}
          placeholder={translate('settings.search')}
          aria-label={translate('settings.search')}
          aria-keyshortcuts={keyBindingKeyNames(FIND, isMac)}
          autoComplete="off"
          spellCheck={false}
          data-settings-search=""
        />
        {query === '' && (
          <span aria-hidden className="key">
            {formatKeyBinding(FIND, isMac)}
          </span>
        )}
        <InputClear aria-label={translate('ui.search.clear')} className={fields.clear} data-settings-search-clear="">
          <CloseIcon size={14} />
        </InputClear>
      </InputGroup>
    </div>
  )
}
