/** All projects of the person: folders that belong together. */
import { type ReactNode, useDeferredValue, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useRecentFolders } from '#renderer/composer/home/useRecentFolders.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { type AccountProject, useAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { useLocalProjects, useProjectFolders } from '#renderer/foundation/projects/useLocalProjects.ts'
import { pathBaseName, plainPath, shortPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { PlaceActions } from '#renderer/places/frame/PlaceFrame.tsx'
import { RoomNotifications } from '#renderer/places/project/room/RoomNotifications.tsx'
import { useAccount } from '#renderer/foundation/cloud/useAccount.ts'
import { setPlaceCreating } from '#renderer/shell/stores/place.ts'
import { AccountProjects } from './AccountProjects.tsx'
import { filterProjects } from './filterProjects.ts'
import { handsFocusToProjects } from './handFocus.ts'
import { ProjectRow } from './ProjectRow.tsx'
import styles from './projects.module.css'
import { SignedOut } from './SignedOut.tsx'
import { type ProjectWays, useProjectWays } from './useProjectWays.ts'

/** More than these one looks through by a filter. */
const fewProjects = 3

/**
 * Puts two lists on one page: the projects of this computer and those of the account. Both pass
 * through the same filter, and the notes for "nothing found" and "nothing there yet" look at the
 * two together.
 */
export function ProjectsPage(): ReactNode {
  useLocale()
  const all = useLocalProjects()
  // On a host that can't reach folders the local projects count as none, for the list as well as
  // for `count`.
  const projects = HOST_CAN.folders ? all : []
  const [filter, setFilter] = useState('')
  // A long list follows the letters in its own time.
  const asked = useDeferredValue(filter)
  // Searches by the deferred text, so typing stays quick while the list may lag a moment behind
  // the field.
  const found = useMemo(() => filterProjects(projects, asked), [projects, asked])
  const account = useAccountProjects()
  const linked = useProjectFolders()
  // Gives each account project the folders linked to it on this computer, or an empty list. The
  // filter looks at folders too, so a project linked to `/w/docs` is found by "docs" whatever its
  // name is.
  const ofAccount = useMemo(
    () => (account.projects ?? []).map((one) => ({ ...one, folders: linked[one.id] ?? [] })),
    [account.projects, linked],
  )
  const foundInAccount = useMemo(() => filterProjects(ofAccount, asked), [ofAccount, asked])
  // `projects` is null until the account's list has come. The two notes wait for this, or they
  // would claim that there is nothing while the list is still on its way. Signed out, there is no
  // list to wait for.
  const isAccountKnown = account.isSignedOut || account.projects !== null
  // Counted before filtering, so the search field does not vanish as matches grow fewer. Three
  // projects show no field, four do.
  const count = projects.length + ofAccount.length
  // A new object at each render, which is why the rows get `rowWays` instead.
  const ways = useProjectWays()
  const latest = useRef(ways)
  // Runs after each render is committed and before the person can act on it, so a row's click
  // finds the ways that belong to what is on screen.
  useLayoutEffect(() => {
    latest.current = ways
  })
  /** The same ones for good: no row is drawn again for them. */
  const [rowWays] = useState(() => ({
    // Each one looks up `latest.current` when it is called, not when it is made. Handing over
    // `ways.open` itself would tie the rows to the person and workspace of the first render.
    open: (...given: Parameters<ProjectWays['open']>) => latest.current.open(...given),
    remove: (...given: Parameters<ProjectWays['remove']>) => latest.current.remove(...given),
    link: (...given: Parameters<ProjectWays['link']>) => latest.current.link(...given),
    unlink: (...given: Parameters<ProjectWays['unlink']>) => latest.current.unlink(...given),
  }))

  // The search field also stays while it has text, even if projects are removed meanwhile;
  // otherwise a filter could be in force with no field to clear it. The note for no matches asks
  // `asked` and not `filter`, because the lists shown were made from `asked`. It is trimmed since
  // blanks alone filter nothing out.
  return (
    <div className={styles.projects}>
      <PlaceActions>
        {HOST_CAN.folders && (
          <Button data-project-add-local="" onClick={() => void ways.pick()}>
            {translate('projects.local.add')}
          </Button>
        )}
        {(HOST_CAN.folders || !account.isSignedOut) && (
          <Button variant="primary" data-project-new="" onClick={() => setPlaceCreating(true)}>
            {translate('projects.new')}
          </Button>
        )}
      </PlaceActions>
      <p className={styles.lead}>{translate('projects.create.description')}</p>
      <WaitedFor projects={ofAccount} />
      {(count > fewProjects || filter !== '') && (
        <div data-projects-filter="">
          <SearchField
            size="small"
            className={styles.search}
            label={translate('nav.search')}
            placeholder={translate('nav.search')}
            value={filter}
            onValueChange={setFilter}
          />
        </div>
      )}
      {found.length > 0 && (
        <section>
          <h2>
            {translate('projects.local.heading')}
            <CountTicker value={found.length} max={999} />
          </h2>
          <ul data-local-projects="">
            {found.map((project) => (
              <ProjectRow key={project.id} project={project} ways={rowWays} />
            ))}
          </ul>
        </section>
      )}
      {!account.isSignedOut && (
        <AccountProjects list={account} found={foundInAccount} folders={linked} ways={rowWays} />
      )}
      {found.length + foundInAccount.length === 0 && isAccountKnown && asked.trim() !== '' && (
        <div className={styles.nothing} data-projects-no-matches="">
          <p role="status">{translate('sessions.no_matches')}</p>
          <Button ref={handsFocusToProjects} data-projects-reset-filter="" onClick={() => setFilter('')}>
            {translate('sessions.reset_filters')}
          </Button>
        </div>
      )}
      {count === 0 && isAccountKnown && <FirstProject onAdd={ways.add} />}
      {account.isSignedOut && HOST_CAN.platform && <SignedOut />}
    </div>
  )
}

/**
 * Draws nothing without an account. The key makes React build the notifications anew when the
 * account's incarnation changes, so no state passes from one to the next.
 */
function WaitedFor({ projects }: { projects: readonly AccountProject[] }) {
  const account = useAccount()
  return account && <RoomNotifications key={account.accountIncarnation} account={account} projects={projects} />
}

/** The folders that one has worked in lately are near at hand. */
function FirstProject({ onAdd }: { onAdd(folder: string): void }) {
  const { folders } = useRecentFolders()
  // Where the host has folders, nothing is shown until the recent ones are known, so the text does
  // not come first and the list after it. A host without folders gets the text at once.
  if (!folders && HOST_CAN.folders) return null
  // Offers eight recent folders at most. Choosing one makes a project of it, `count` is no longer
  // 0 and this whole part goes away; the ref on the section then hands the focus on to the
  // projects.
  return (
    <>
      <p className={styles.nothing} data-projects-empty="">
        {translate('projects.empty')}
      </p>
      {folders && folders.length > 0 && (
        <section ref={handsFocusToProjects}>
          <h2>{translate('projects.local.recent')}</h2>
          <ul data-projects-recent="">
            {folders.slice(0, 8).map((folder) => (
              <li key={folder} className={styles.row}>
                <PlusIcon />
                <button type="button" className={`cut ${styles.open}`} onClick={() => onAdd(folder)}>
                  <bdi>{plainPath(pathBaseName(folder))}</bdi>
                </button>
                <span className={`cut ${styles.detail}`}>
                  <bdi dir="ltr">{shortPath(folder)}</bdi>
                </span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  )
}
