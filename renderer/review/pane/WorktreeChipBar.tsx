/** The folders of the repository in which somebody works, each a step away. */
import type { ReactNode } from 'react'
import { closeFocusRequest } from '#renderer/composer/focus/focusReturn.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { PreferredStopButton, PreferredStopToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { useWorktrees } from '#renderer/sidebar/workspace/branch/useCheckout.ts'
import { WorktreeMark } from '#renderer/sidebar/workspace/branch/WorktreeList.tsx'
import {
  type WorktreeRow,
  worktreeRows,
  worktreeSessionState,
} from '#renderer/sidebar/workspace/branch/worktreeRows.ts'
import styles from './pane.module.css'

/** Empty where there is nothing to go to, and where the open conversation works in another repository. */
function worktreeSwitcherRows(rows: readonly WorktreeRow[]): readonly WorktreeRow[] {
  // The current folder stays even without a session, as it is the one that the others are switched
  // from.
  const taken = rows.filter(({ sessionId, current }) => sessionId !== null || current)
  // Three things must hold: more than one row, one of them current, and one that isn't the main
  // folder. The main folder, current, and one worktree with a session give two chips; the same two
  // with neither current give none.
  const isWorthIt = taken.length > 1 && taken.some(({ current }) => current) && taken.some(({ main }) => !main)
  return isWorthIt ? taken : []
}

/**
 * Joins the worktrees of the open conversation's folder with the known conversations and their
 * summaries, and draws one chip for each row that is left. A press opens the session of that row.
 */
export function WorktreeChipBar(): ReactNode {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [conversations, homeId] = [useApp(({ conversations }) => conversations), useApp(({ homeId }) => homeId)]
  const [activeId, readThread] = [useApp(({ activeId }) => activeId), useApp(({ readThread }) => readThread)]
  const open = useApp(({ open }) => open)
  const folder = useThreadFolder()
  const { rows: summaries } = useThreadSummaries(api, isReady)
  const { worktrees } = useWorktrees(readThread, folder)
  const rows = worktreeSwitcherRows(worktreeRows(worktrees, folder, { conversations, summaries, homeId, activeId }))
  // This may only come after the hooks above, since React needs the same hooks in the same order
  // on each render, with rows or without.
  if (rows.length === 0) return null

  // A session can be missing from the conversations, and then find gives undefined; the state is
  // worked out from that row and the summary together.
  const isRunning = (id: string) =>
    worktreeSessionState(
      conversations.find((row) => row.id === id),
      summaries.get(id),
    ).state === 'running'
  return (
    <PreferredStopToolbar
      hasPreferredStop
      aria-label={translate('branch_pill.worktree')}
      className={`${classes.leaves} ${styles.worktrees}`}
    >
      {rows.map(({ path, branch, agent, current, sessionId }) => {
        // Only an agent of the kind acp is named in words. For others the label is null, which
        // React draws as nothing, and the title is the branch alone.
        const label = agent.kind === 'acp' ? agent.name : null
        return (
          <PreferredStopButton
            key={path}
            initialFocus={current}
            className={classes.leaf}
            data-ring="inside"
            title={label ? translate('common.pair', { a: label, b: branch }) : branch}
            aria-pressed={current}
            data-review-worktree-session={sessionId ?? undefined}
            onClick={() => {
              // Among these rows one without a session can only be the current one, as the filter
              // above kept it for that reason. Either way there is nowhere to go.
              if (current || !sessionId) return
              open(sessionId)
              // Who goes from one to the next stays among them.
              closeFocusRequest()
            }}
          >
            <WorktreeMark agent={agent} />
            {label}
            <bdi className="cut">{branch}</bdi>
            {sessionId && isRunning(sessionId) && <StateGlyph state="running" size={12} />}
          </PreferredStopButton>
        )
      })}
    </PreferredStopToolbar>
  )
}
