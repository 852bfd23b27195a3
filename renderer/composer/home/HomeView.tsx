/** The page on which conversations begin. Whatever must be settled first stands above a composer that never moves. */
import { type ReactNode, type Ref, type RefObject, useMemo, useRef } from 'react'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { Composer } from '#renderer/composer/box/Composer.tsx'
import type { ComposerApi } from '#renderer/composer/box/types.ts'
import { useModeMenu } from '#renderer/composer/modes/useModeMenu.tsx'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp, useVuzezStatus, useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { mergeRefs } from '#renderer/kit/core/react/elementProps.ts'
import { useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import { BlockedActions } from './BlockedActions.tsx'
import { RecentFolderChips } from './RecentFolderChips.tsx'
import styles from './home.module.css'
import { EnvironmentsButton, ProjectComposer } from './ProjectComposer.tsx'
import { homeHeading, homeObjection, isFolderToBlame, isPlaceGone } from './pageState.ts'
import { RecentSessions } from './RecentSessions.tsx'
import { useRunsInRow } from './runsIn.tsx'
import { StarterTasks } from './StarterTaskList.tsx'
import { CompanionHero, type HomeProject, useStartPlace } from './slots.ts'
import { TrustBlock } from './TrustBlock.tsx'
import { useFoundAgents } from './useFoundAgents.ts'
import { useHomeFocus } from './useHomeFocus.ts'
import { type HomePage, useHomePage } from './useHomePage.ts'

/**
 * Both parts are loaded through a dynamic import, so their code need not come with the page. The
 * setup is wanted in one state only, the usage card on a first run only.
 */
const QuickModelSetup = lazyPart(async () => (await import('./QuickModelSetup.tsx')).QuickModelSetup)
const UsageCard = lazyPart(async () => (await import('./UsageCard.tsx')).UsageCard)

export interface HomeViewProps {
  /** Gets the handle of the page's composer. */
  composerRef?: Ref<ComposerApi>
  /** With one, the page is only that project's composer. */
  project?: HomeProject
  /** What stands below the composer of a project. */
  renderRecent?(hasEnvironment: boolean): ReactNode
}

/**
 * Hooks feed one another in a fixed order: the start place decides whether the mode menu is
 * blocked, the chosen mode goes into the page's facts, and page and menu together make the row
 * under the composer. The split between the two layouts comes after all of them, so the same hooks
 * run in the same order with or without a project.
 */
export function HomeView({ composerRef, project, renderRecent }: HomeViewProps) {
  useLocale()
  const start = useStartPlace(project)
  // A project counts as cloud even before one of its environments is chosen. Its mode chip is
  // therefore blocked from the start, not only once `start.environment` is filled.
  const isCloud = Boolean(project || start.environment)
  const modes = useModeMenu({ size: 'chip', blocked: isCloud ? translate('mode.cloud_unavailable') : null })
  const page = useHomePage(start, modes.mode, project)
  const row = useRunsInRow(page, modes.menu, project)
  if (!project) return <Home page={page} row={row} composerRef={composerRef} />
  return (
    <ProjectComposer page={page} project={project} row={row} composerRef={composerRef}>
      {renderRecent?.(start.environment !== null)}
    </ProjectComposer>
  )
}

interface HomeProps {
  page: HomePage
  row: ReactNode
  composerRef: Ref<ComposerApi> | undefined
}

/**
 * Lays out the page without a project: hero, heading and state block above, the composer below,
 * and the usage card last. The composer stays mounted through all states and is merely disabled,
 * so a change of state swaps what stands above it and leaves the composer itself in place.
 */
function Home({ page, row, composerRef }: HomeProps) {
  const { facts, state } = page
  const root = useRef<HTMLDivElement>(null)
  const composer = useRef<ComposerApi>(null)
  // Two parties want the handle: this page, for focus and for inserting text, and the caller. The
  // memo keeps the merged ref the same between renders until `composerRef` changes; without it the
  // composer would get a new ref on each render.
  const apiRef = useMemo(() => mergeRefs(composer, composerRef), [composerRef])
  useHomeFocus(state, root, composer)

  const vuzezName = useVuzezStatus(({ name }) => name)
  // The flag limits the search to the state in which agents are offered. As soon as one is found,
  // the heading asks for a choice of connection instead of giving the state's own words.
  const agents = useFoundAgents(state === 'no_model')
  // Both must be empty: a person with threads but no listed conversations is no newcomer, and
  // neither is the reverse. The flag hides the recent list and lets the hint and the usage card
  // through.
  const isFirstRun = useApp(({ threads, conversations }) => threads === 0 && conversations.length === 0)
  const hasSidebar = useLayout(({ leftOpen, wide }) => leftOpen && wide)
  const isUnderFullView = useVuzezView(({ full }) => full)
  // The two flags are not opposites. `no_folder` and `trust` are in neither: there the composer is
  // not disabled on account of the state, yet no recent rows and no usage card are shown.
  const isAway = state === 'loading' || state === 'blocked'
  const isSettled = state === 'ready' || state === 'no_model'

  return (
    <div ref={root} className={joinClasses('scroll', styles.page)} data-empty="" data-empty-state={state}>
      <div className={styles.above} inert={isUnderFullView}>
        {isFilled(CompanionHero) && (
          <div data-hero="">
            <CompanionHero name={vuzezName} size={64} />
          </div>
        )}
        <h2 className={styles.heading} aria-live="polite">
          {agents.length > 0 ? translate('connect.choose_connection') : homeHeading(state, facts)}
        </h2>
        <div className={styles.block}>
          {!HOST_CAN.thisComputer && isFirstRun && <p className={styles.hint}>{translate('web.first_conversation')}</p>}
          <StateBlock page={page} composer={composer} agents={agents} />
        </div>
        {!hasSidebar && !isFirstRun && (
          <div className={styles.recent}>
            <RecentSessions showsRows={isSettled} />
          </div>
        )}
      </div>
      <div className={styles.composer}>
        <Composer
          apiRef={apiRef}
          draftKey={page.draftKey}
          placeholder={translate('composer.placeholder_new')}
          send={page.send}
          disabled={isAway || isPlaceGone(facts.start)}
          objection={homeObjection(state, facts)}
          allowDraftWhileDisabled
          model={facts.config}
          // Without a folder there is no Engine that could tell the models.
          showModel={!isAway && state !== 'no_folder'}
          attach
          agents={!facts.start.environment}
          cloudTarget={facts.start.environment !== null}
          row={row}
          rowLabel={translate('where.runs_in')}
          rowCalm={!facts.start.environment}
        />
      </div>
      {isFirstRun && isSettled && <UsageCard />}
    </div>
  )
}

interface StateBlockProps {
  page: HomePage
  composer: RefObject<ComposerApi | null>
  agents: readonly ExternalAgent[]
}

/** What the state asks of the person, or offers them. */
function StateBlock({ page, composer, agents }: StateBlockProps): ReactNode {
  const { host, start } = page.facts
  const refresh = useApp(({ refresh }) => refresh)
  // Each state has its own block and `loading` has none. The switch has no default, so a new page
  // state needs a case here.
  switch (page.state) {
    case 'loading':
      return null
    case 'no_folder':
      // Folder chips need a host that can open folders and a start place that still exists.
      // Otherwise the way on is an environment, and that button draws nothing where there is no
      // sheet to open.
      return HOST_CAN.folders && !isPlaceGone(start) ? <RecentFolderChips /> : <EnvironmentsButton variant="primary" />
    case 'blocked':
      return <BlockedActions engine={host.engine} offersFolders={isFolderToBlame(page.facts)} />
    case 'trust':
      // The key gives each folder its own question, so a failed answer for one does not show under
      // the next. The composer's handle is read at the moment of typing, not while rendering.
      return <TrustBlock key={host.workspace} folder={host.workspace ?? ''} onType={() => composer.current?.focus()} />
    case 'no_model': {
      // Another folder, person or account incarnation gives another key and mounts the setup
      // afresh, dropping what it held. Writing the parts as a JSON list keeps them apart: "a" with
      // "bc" cannot be mistaken for "ab" with "c", and a missing person becomes null.
      const whose = JSON.stringify([host.workspace, host.account.person?.id, host.account.incarnation])
      return <QuickModelSetup key={whose} agents={agents} onConnected={() => void refresh()} />
    }
    case 'ready':
      return <StarterTasks page={page} onWrite={(text) => composer.current?.insert(text)} />
  }
}
