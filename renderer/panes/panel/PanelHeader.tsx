/*
 * Draws the row above the panes: a tab for each entry of the view, the editor, a pinned app and
 * plugins, then the menu for the rest and the buttons to follow the agent and to hide the panel.
 * Which tab is pressed comes from the view; counts and the live dot come from small hooks further
 * down. A choice made here by tab or through onChoose first ends following and only then changes
 * the pane, so that the agent's work doesn't replace what the person picked.
 */
import type { ReactNode } from 'react'
import { useApp, useHost, useLayout, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ToolbarButton, ToolbarRoot } from '#renderer/kit/button/toolbarParts.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { useMeantPresses } from '#renderer/kit/button/useMeantPresses.ts'
import { AppWindowIcon, type Icon, PanelRightIcon } from '#renderer/kit/icons/icons.ts'
import { tabAriaLabel } from '#renderer/kit/layout/tabs/Tabs.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { useTextDirection } from '#renderer/foundation/page/direction.ts'
import { useEditorDraftCounts } from '#renderer/panes/drafts/drafts.ts'
import { useSessionChanges } from '#renderer/review/changes/useSessionChanges.ts'
import {
  selectPluginPanel,
  openWorkPane,
  setFollowAgent,
  useSelectedPluginPanel,
  useWorkPane,
} from '#renderer/shell/stores/workPane.ts'
import { dropWaitingPane } from './handsFree.ts'
import { isJobLive, useLiveJobs } from './liveJobs.tsx'
import { MorePanels } from './MorePanels.tsx'
import styles from './panel.module.css'
import { requestPaneFocus } from './paneFocus.ts'
import { tabs } from './paneList.ts'
import type { Pane } from './pane.ts'
import { useEditorScope } from './useEditorScope.ts'
import { PluginTabs } from './slots.ts'
import type { PanelView } from './usePanelView.ts'

/**
 * Has to be drawn inside the provider of live jobs, since the terminal's dot reads them.
 */
export function PanelHeader({ view }: { view: PanelView }): ReactNode {
  useLocale()
  const openPane = useOpenPane()
  const dir = useTextDirection()
  const editor = useEditorCounts()
  const changes = useChangeCount()
  const presses = useMeantPresses()

  /** From here on the person leads. */
  function lead() {
    // Work of the agent may have been handed over already and be waiting to show. It is dropped as
    // well, because turning following off concerns what comes next.
    dropWaitingPane()
    setFollowAgent(false)
  }
  function choosePlugin(plugin: string) {
    lead()
    selectPluginPanel(openPane, plugin)
  }
  // Serves the tabs and the menu alike, so both end following in the same way.
  function choose(pane: Pane) {
    lead()
    openWorkPane(openPane, pane)
    // Whoever calls a terminal wants to type there.
    if (pane === 'terminal') requestPaneFocus(pane)
  }
  // A count of 0 draws no badge, so panes that count nothing can leave it out. What is passed as
  // more lands behind the word and the count.
  const tab = (pane: keyof typeof tabs, count = 0, more?: ReactNode) => {
    const { label, icon } = tabs[pane]
    const shown = { pane, icon, word: translate(label), count, isPressed: view.pressed === pane }
    return (
      <PaneTab key={pane} {...shown} onChoose={() => choose(pane)}>
        {more}
      </PaneTab>
    )
  }
  // The editor's tab needs an open file or has to be the pressed one: with no file open it still
  // stays while the editor is in front, else no tab would be pressed. Its badge counts the drafts,
  // not the open files.
  return (
    <header className={styles.header} {...presses}>
      <ToolbarRoot dir={dir} aria-label={translate('pane.panes')} className={styles.tabs}>
        {view.tabs.map((pane) => tab(pane, pane === 'review' ? changes : 0, pane === 'terminal' && <LiveDot />))}
        {view.hasEditor && (editor.openCount > 0 || view.pressed === 'editor') && tab('editor', editor.dirtyCount)}
        {view.app && (
          <PaneTab
            pane="mcp-app"
            icon={AppWindowIcon}
            word={view.app.binding.title}
            isPressed={view.pressed === 'mcp-app'}
            onChoose={() => choose('mcp-app')}
          >
            <i className={styles.live} />
          </PaneTab>
        )}
        <PluginTabs shown={useSelectedPluginPanel()} onChoose={choosePlugin} />
      </ToolbarRoot>
      <MorePanels view={view} onChoose={choose} />
      <span className="space" />
      <FollowButton />
      <HideButton />
    </header>
  )
}

export interface PaneTabProps {
  pane: string
  icon: Icon
  word: string
  count?: number
  isPressed: boolean
  onChoose(): void
  children?: ReactNode
}

/**
 * The ref is handed over only while the tab is pressed. When that changes, React calls it with the
 * element, and this scrolls a tab that was out of sight into view.
 */
export function PaneTab({ pane, icon: Icon, word, count = 0, isPressed, onChoose, children }: PaneTabProps) {
  return (
    <ToolbarButton
      aria-label={tabAriaLabel({ value: pane, label: word, count }) ?? word}
      aria-pressed={isPressed}
      title={word}
      data-pane-tab={pane}
      className={`${classes.tab} ${styles.tab}`}
      ref={isPressed ? showTab : undefined}
      onClick={onChoose}
    >
      <Icon size={16} className={styles.icon} />
      <span className={styles.word}>{word}</span>
      {count > 0 && (
        <span data-pane-count={pane} className={styles.count}>
          {formatNumber(count)}
        </span>
      )}
      {children}
    </ToolbarButton>
  )
}

/**
 * Kept outside the component so that it is the same function at each render. An inline one would
 * be called again every time and undo the person's own scrolling of the tabs. React passes null
 * when the ref is let go.
 */
const showTab = (tab: HTMLElement | null) => tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/** A command of the conversation is running. */
function LiveDot() {
  // Read in here rather than in the header, so that a change in the jobs needs to redraw only the
  // dot.
  const { jobs } = useLiveJobs()
  return jobs.some(isJobLive) && <i data-pane-live="terminal" className={styles.live} />
}

/** Those of the open conversation, as the review lists them; of the folder where there is none. */
function useChangeCount() {
  // All three hooks run whatever the case, and the choice comes last. With 5 changed files in the
  // folder and 2 in the open conversation the tab says 2; if the conversation has none it says 0,
  // not 5.
  const hasConversation = useConversationPart(({ id }) => id) !== null
  const inFolder = useApp(({ changes }) => changes?.files.length ?? 0)
  const { files } = useSessionChanges(null)
  return hasConversation ? files.length : inFolder
}

function useEditorCounts() {
  const scope = useEditorScope()
  // The open tabs belong to the scope they were opened in. If that isn't the present one, they
  // count as none.
  const open = useWorkPane(({ editorTabs, editorTarget }) => (editorTarget === scope ? editorTabs : none))
  return useEditorDraftCounts(open, {
    person: useHost(({ state }) => state.account.person?.id ?? null),
    folder: useHost(({ state }) => state.workspace),
    conversationId: useConversationPart(({ meta }) => meta.conversationId),
    readThread: useApp(({ readThread }) => readThread),
  })
}

/**
 * One shared array, because a literal in the selector would be a new reference on each read and
 * look like a change.
 */
const none: readonly string[] = []

function FollowButton() {
  const isOn = useWorkPane(({ followAgent }) => followAgent)
  const isHome = useApp(({ activeId, homeId }) => activeId === null || activeId === homeId)
  const isRunning = useConversationPart(({ state }) => state.activeTurnId !== null) ?? false
  // While following is on the button stays after the turn has ended, so that it can be turned off.
  // At home, or with no conversation active, it isn't drawn at all.
  if (isHome || (!isRunning && !isOn)) return null
  return (
    <Tooltip label={translate('pane.follow_hint')}>
      <button
        type="button"
        aria-label={translate('pane.follow')}
        aria-pressed={isOn}
        data-pane-follow=""
        className={styles.follow}
        onClick={() => setFollowAgent(!isOn)}
      >
        <i className={styles.live} />
        <span className={styles.word}>{translate('pane.follow')}</span>
      </button>
    </Tooltip>
  )
}

function HideButton() {
  const setRight = useLayout(({ setRight }) => setRight)
  function hide() {
    setRight(false)
    // The button that brings the panel back is looked up a frame later, when the new layout can
    // have been drawn. Without this the focus would be lost with the hidden panel; if there is no
    // such button, nothing happens.
    requestAnimationFrame(() => document.querySelector<HTMLElement>('[data-show-panel]')?.focus())
  }
  return (
    <IconButton label={translate('layout.hide_panel')} icon={<PanelRightIcon />} data-close-panel="" onClick={hide} />
  )
}
