/** The first pane: what needs the person, what is under way, what has changed, and where. */
import type { ReactNode } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useApp, useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import { openInSideBrowser } from '#renderer/shell/stores/workPane.ts'
import styles from './overview.module.css'
import { AgentsSection, ReadySection } from './sections/AgentSections.tsx'
import { ApprovalsSection } from './sections/ApprovalsSection.tsx'
import { ReportedChangesSection, WorkspaceChangesSection } from './sections/ChangesSection.tsx'
import { CloudEnvironmentSection, EnvironmentSection } from './sections/EnvironmentSection.tsx'
import { GitSection, ReportedGitSection, ThreadGitSection, useGitSummary } from './sections/GitSection.tsx'
import { ActivitySection, AnsweredSection } from './sections/HistorySections.tsx'
import { OverviewSections } from './sections/OverviewSection.tsx'
import { PeopleSection } from './sections/PeopleSection.tsx'
import { UsageSection } from './sections/UsageSection.tsx'
import { AttentionSection, BackgroundSection, TasksSection } from './sections/WorkSections.tsx'

/**
 * Loaded through a dynamic import, so the ports code isn't pulled in together with this pane.
 */
const PortsSection = lazyPart(async () => (await import('#renderer/panes/ports/PortsSection.tsx')).PortsSection)

export default function OverviewPane({ visible }: PaneProps): ReactNode {
  useLocale()
  // Null means that no conversation is open, which picks the overview of the place. The id is also
  // the section's key: going to another conversation builds the section anew, so scroll position
  // and local state don't carry over.
  const id = useConversationPart(({ id }) => id)
  return (
    <RestingPane visible={visible}>
      <section
        key={id}
        aria-label={translate('overview.title')}
        data-pane="overview"
        className={`scroll ${styles.pane}`}
      >
        <OverviewSections>{id === null ? <PlaceOverview /> : <ConversationOverview id={id} />}</OverviewSections>
      </section>
    </RestingPane>
  )
}

/**
 * Lays out the sections of one conversation, in the order they stand on the page. Shared and local
 * ones differ in where changes, environment and git come from; people are shown for shared ones
 * only, ports for local ones only.
 */
function ConversationOverview({ id }: { id: string }) {
  // A conversation counts as shared as soon as its meta has a `conversationId`.
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null)
  // May be null. The local git section is then left out, while the environment section is drawn
  // all the same and gets the null.
  const threadId = useConversationPart(({ state }) => state.threadId)
  return (
    <>
      <ApprovalsSection id={id} />
      <AttentionSection />
      <ReadySection />
      {isShared ? <ReportedChangesSection /> : <WorkspaceChangesSection />}
      <AgentsSection />
      <TasksSection />
      <BackgroundSection />
      <UsageSection />
      {isShared ? <CloudEnvironmentSection /> : <EnvironmentSection threadId={threadId} />}
      {isShared && <PeopleSection />}
      <ActivitySection id={id} />
      <AnsweredSection />
      {isShared ? <ReportedGitSection /> : threadId && <ThreadGitSection threadId={threadId} />}
      {!isShared && <Ports />}
    </>
  )
}

/** The window's folder, where no conversation is open. */
function PlaceOverview() {
  // Read once here and used twice: to decide whether there is anything to show, and as the content
  // of the git section.
  const git = useGitSummary(null)
  // Changes that aren't there yet count as none, just like an empty list.
  const hasChanges = useApp(({ changes }) => Boolean(changes?.files.length))
  const hasFolder = useHost(({ state }) => state.workspace !== null)
  // The text for an empty overview needs all three to be missing: changes, a folder and git. The
  // sections below it are drawn either way.
  return (
    <>
      {!hasChanges && !hasFolder && !git && <p className={styles.empty}>{translate('overview.empty')}</p>}
      <WorkspaceChangesSection />
      <EnvironmentSection />
      <GitSection summary={git} />
      <Ports />
    </>
  )
}

/**
 * Used by both overviews, so that a port opens in the side browser from either.
 */
function Ports() {
  const openPane = useOpenPane()
  return <PortsSection onOpen={(url) => openInSideBrowser(openPane, url)} />
}
