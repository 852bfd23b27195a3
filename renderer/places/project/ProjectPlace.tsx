/** One project of the account: the next conversation first, beside it what every one of them is given. */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { isRecord } from '#core/records/open.ts'
import { HomeView } from '#renderer/composer/home/HomeView.tsx'
import { useComposerHandle } from '#renderer/composer/view/useComposerHandle.ts'
import type { ProjectDetail } from '#renderer/foundation/cloud/projects.ts'
import { useAccount } from '#renderer/foundation/cloud/useAccount.ts'
import { ComposerContext } from '#renderer/foundation/kept/composer.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { type AccountProject, useAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { useProjectFolders } from '#renderer/foundation/projects/useLocalProjects.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { readOwnedGroupThread } from '#renderer/foundation/state/list/listings.ts'
import { pathBaseName, plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { FolderIcon, ProjectsIcon } from '#renderer/kit/icons/icons.ts'
import { Breadcrumbs } from '#renderer/kit/layout/breadcrumbs/Breadcrumbs.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { MenuDivider, MenuItem, MenuSection } from '#renderer/kit/menu/Menu.tsx'
import { PlaceLead } from '#renderer/places/frame/PlaceFrame.tsx'
import { SignedOut } from '#renderer/places/projects/SignedOut.tsx'
import { useProjectWays } from '#renderer/places/projects/useProjectWays.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import {
  closePlace,
  isPlaceAwaited,
  openPlace,
  setPlaceCreating,
  usePlaceOverlay,
} from '#renderer/shell/stores/place.ts'
import { ChannelWorkSection } from './channels/ChannelWorkSection.tsx'
import styles from './project.module.css'
import { MemberComposer } from './MemberComposer.tsx'
import { ProjectRecents } from './ProjectRecents.tsx'
import { ProjectRail } from './rail/ProjectRail.tsx'
import { ProjectRoom } from './room/ProjectRoom.tsx'
import { useProjectDetail } from './useProjectDetail.ts'

const handsFocusToFolder = handsFocusWithin('[data-project-local-folder]')

const useRoomThread = () =>
  usePlaceOverlay(({ place }) => (place?.kind === 'project' ? (place.roomThread ?? null) : null))

export function ProjectPlace(): ReactNode {
  useLocale()
  const id = usePlaceOverlay(({ place }) => (place?.kind === 'project' ? place.id : null))
  const person = useHost(({ state: { account } }) => (account.signedIn && account.person?.id) || null)
  const list = useAccountProjects()
  if (id === null) return null
  if (person === null) {
    return (
      <>
        <Trail id={id} name={translate('signin.sign_in')} projects={null} isHeading />
        <SignedOut isOpening />
      </>
    )
  }
  return <OneProject key={id} id={id} person={person} projects={list.projects ?? []} />
}

interface OneProjectProps {
  id: string
  person: string
  projects: readonly AccountProject[]
}

function OneProject({ id, person, projects }: OneProjectProps) {
  const { state, replace, reload } = useProjectDetail(id, person)
  const known = state.kind === 'ready' ? state.detail.project.name : projects.find((one) => one.id === id)?.name
  const name = known ?? translate(state.kind === 'blocked' ? 'web.not_found' : 'projects.loading')
  // Whoever reads a thread came for that.
  const isThread = useRoomThread() !== null
  const wayOn = useRef<HTMLDivElement>(null)
  const isBlocked = state.kind === 'blocked'
  // Before the window looks for another place for the focus.
  useLayoutEffect(() => {
    if (isBlocked && !focusedElement()) giveFocus(wayOn.current?.querySelector('button') ?? null)
  }, [isBlocked])
  return (
    <>
      <Trail {...{ id, name, projects }} isHeading={isThread || state.kind !== 'ready'} />
      {state.kind === 'blocked' && (
        <div ref={wayOn}>
          <Notice
            tone="warning"
            className={styles.blocked}
            action={{ label: translate('projects.retry'), onPress: () => void reload() }}
          >
            {translate(
              state.refusal.status === 404 || state.refusal.status === 403
                ? 'projects.unavailable'
                : 'projects.create.offline',
            )}
          </Notice>
        </div>
      )}
      {state.kind === 'loading' && (
        <div role="status" aria-busy aria-label={translate('projects.loading')} className={styles.coming}>
          <Skeleton width="40%" height={28} />
          <Skeleton height={112} />
          <Skeleton shape="text" lines={3} />
        </div>
      )}
      {state.kind === 'ready' && (
        <div className={styles.project}>
          <Main detail={state.detail} person={person} onShut={reload} />
          <ProjectRail data={state} person={person} onDetail={replace} />
        </div>
      )}
    </>
  )
}

interface TrailProps {
  id: string
  name: string
  /** Null while nobody is signed in. */
  projects: readonly AccountProject[] | null
  /** The page has no other one. */
  isHeading: boolean
}

/** The way back, and to the other projects. */
function Trail({ id, name, projects, isHeading }: TrailProps) {
  return (
    <PlaceLead>
      <Breadcrumbs
        label={translate('projects.breadcrumb')}
        items={[
          {
            key: 'projects',
            label: translate('projects.title'),
            mark: <ProjectsIcon />,
            onPress: () => openPlace({ kind: 'projects' }),
          },
        ]}
        current={{ label: name, heading: isHeading }}
        switcher={projects && <Others projects={projects.filter((one) => one.id !== id)} />}
      />
    </PlaceLead>
  )
}

function Others({ projects }: { projects: readonly AccountProject[] }) {
  return (
    <>
      {projects.length > 0 && (
        <>
          <MenuSection label={translate('projects.switch')}>
            {projects.map((one) => (
              <MenuItem
                key={one.id}
                label={<bdi>{one.name}</bdi>}
                detail={one.owner === null ? undefined : translate('projects.shared_by', { name: one.owner })}
                onClick={() => openPlace({ kind: 'project', id: one.id })}
              />
            ))}
          </MenuSection>
          <MenuDivider />
        </>
      )}
      <MenuItem label={translate('projects.all')} onClick={() => openPlace({ kind: 'projects' })} />
      <MenuItem label={translate('projects.new')} onClick={() => setPlaceCreating(true)} />
    </>
  )
}

interface MainProps {
  detail: ProjectDetail
  person: string
  /** They aren't let in any more, or a part of it is gone. */
  onShut(): void
}

function Main({ detail, person, onShut }: MainProps) {
  const { project, role } = detail
  const account = useAccount()
  const roomThread = useRoomThread()
  const { open, hasFailed, forget } = useOpenSession(project.id, person)
  return (
    <div className={styles.main}>
      {roomThread === null && <Begin detail={detail} onOpen={open} />}
      {hasFailed && <Notice tone="warning" title={translate('projects.session_unopened')} onDismiss={forget} />}
      {account && (
        <ProjectRoom
          key={account.accountIncarnation}
          project={project.id}
          account={account}
          root={roomThread}
          onShut={onShut}
        />
      )}
      {role === 'owner' && <ChannelWorkSection project={project.id} person={person} onOpenSession={open} />}
    </div>
  )
}

function Begin({ detail, onOpen }: { detail: ProjectDetail; onOpen(id: string): void }) {
  const { project, role, threads } = detail
  const heading = useRef<HTMLHeadingElement>(null)
  const { composer, composerRef } = useComposerHandle()
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      if (isPlaceAwaited() || !focusedElement()) giveFocus(heading.current)
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  const recents = (canStart: boolean) => (
    <ProjectRecents threads={threads} isOwner={role === 'owner'} canStart={canStart} onOpen={onOpen} />
  )
  return (
    <>
      <header className={styles.head}>
        <h1 ref={heading} tabIndex={-1} dir="auto">
          {project.name}
        </h1>
        {project.description && <p dir="auto">{project.description}</p>}
      </header>
      {HOST_CAN.folders && <LinkedFolder project={project} />}
      {role === 'owner' ? (
        <ComposerContext value={composer}>
          <HomeView composerRef={composerRef} project={project} renderRecent={recents} />
        </ComposerContext>
      ) : (
        <>
          <MemberComposer project={project} />
          {recents(false)}
        </>
      )}
    </>
  )
}

/** Opens a conversation that still belongs here. */
function useOpenSession(project: string, person: string) {
  const api = useHost(({ api }) => api)
  const open = useApp(({ open }) => open)
  const adopt = useApp(({ adopt }) => adopt)
  const waiting = useApp(({ waiting }) => waiting)
  const registry = useRegistry()
  const [hasFailed, setFailed] = useState(false)
  const asked = useRef(0)
  useEffect(() => () => void asked.current++, [])
  return {
    hasFailed,
    forget: () => setFailed(false),
    async open(id: string) {
      const own = ++asked.current
      const isWaiting = waiting()
      setFailed(false)
      const thread = await readOwnedGroupThread(api, person, id)
      if (own !== asked.current || !isWaiting()) return
      if (!isRecord(thread) || thread.projectId !== project) return setFailed(true)
      closePlace()
      if (registry.has(id)) open(id)
      else adopt(id)
    },
  }
}

function LinkedFolder({ project }: { project: ProjectDetail['project'] }) {
  const ways = useProjectWays()
  const folders = useProjectFolders()[project.id] ?? []
  const folder = folders[0]
  return (
    <div className={styles.linked} data-project-local-folder="">
      {folder === undefined ? (
        <button
          ref={handsFocusToFolder}
          type="button"
          data-project-attach-local=""
          onClick={() => void ways.link(project.id)}
        >
          <FolderIcon />
          {translate('projects.local.attach')}
        </button>
      ) : (
        <>
          <button
            ref={handsFocusToFolder}
            type="button"
            data-project-open-local=""
            onClick={() => void ways.open(folder)}
          >
            <FolderIcon />
            {translate('common.pair', { a: translate('projects.local.open'), b: plainPath(pathBaseName(folder)) })}
          </button>
          <button
            ref={handsFocusToFolder}
            type="button"
            data-project-unlink-local=""
            onClick={() => ways.unlink(project, folders)}
          >
            {translate('projects.local.unlink')}
          </button>
        </>
      )}
    </div>
  )
}
