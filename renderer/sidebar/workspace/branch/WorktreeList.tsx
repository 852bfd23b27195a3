/*
 * Draws the worktrees of the repository as buttons, each with a mark for its agent, its branch, a
 * sign at the end and a line of facts. A row says what the worktree is, the target with the same
 * path says how its conversation is doing. The git status describes the open folder, so its finer
 * counts go to the current row and the others make do with what the row itself knows.
 */
import type { ReactNode } from 'react'
import type { GitStatus } from '#core/engine/git.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CheckIcon, GitBranchIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { hasStateGlyph, StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import styles from './branch.module.css'
import { agentName, type WorktreeRow, type WorktreeSessionTarget } from './worktreeRows.ts'

interface WorktreeListProps {
  rows: readonly WorktreeRow[]
  targets: readonly WorktreeSessionTarget[]
  status: GitStatus
  disabled: boolean
  /**
   * The whole row is passed on, the current one included, since the caller needs its path where
   * there is no conversation to open.
   */
  onChoose(row: WorktreeRow): void
}

/**
 * Leads from the state of a conversation to the name of its glyph, which can differ: failed is
 * drawn as blocked. A new state needs an entry here.
 */
const glyphs = { needs_you: 'needs-you', running: 'running', failed: 'blocked', ready: 'ready', idle: '' }

export function WorktreeList({ rows, targets, status, disabled, onChoose }: WorktreeListProps): ReactNode {
  return (
    <section aria-label={translate('branch_pill.worktree')}>
      <h3>
        {translate('branch_pill.worktree')}
        {targets.length > 1 && <span className={styles.keys}>{isMac ? '⌥[ · ⌥]' : 'Alt+[ · Alt+]'}</span>}
      </h3>
      <ul className={styles.trees}>
        {rows.map((row) => {
          // Paths are compared as plain strings, so rows and targets must spell them alike. A row
          // without a target stays in the list but shows no state.
          const target = targets.find(({ path }) => path === row.path)
          return (
            <li key={row.path}>
              <button
                type="button"
                className={styles.tree}
                disabled={disabled}
                aria-current={row.current || undefined}
                data-worktree={row.path}
                onClick={() => onChoose(row)}
              >
                <WorktreeMark agent={row.agent} />
                <bdi className="cut">{row.branch}</bdi>
                <End row={row} target={target} />
                <small className="cut">{factsOf(row, status).join(' · ')}</small>
              </button>
            </li>
          )
        })}
      </ul>
    </section>
  )
}

/** Whose work it is, where that isn't the Engine's. */
export const WorktreeMark = ({ agent }: Pick<WorktreeRow, 'agent'>): ReactNode =>
  agent.kind === 'acp' ? (
    <BrandMark name={agent.name} service={brandKeyFor(agent.id, agent.name)} kind="agent" size={16} />
  ) : (
    <GitBranchIcon />
  )

/**
 * The order of the checks decides: the current row gets its check mark whatever its state, a row
 * without a conversation offers to open one, and only then does the state count. An empty span
 * still fills the place when there is no state to show.
 */
function End({ row, target }: { row: WorktreeRow; target: WorktreeSessionTarget | undefined }) {
  if (row.current) return <CheckIcon size={14} />
  if (!row.sessionId) return <span className={styles.end}>{translate('branch_pill.open_worktree')}</span>
  if (!target || !hasStateGlyph(glyphs[target.state])) return <span />
  return (
    <span className={styles.end}>
      <StateGlyph state={glyphs[target.state]} size={14} />
      {target.stateWord}
    </span>
  )
}

/** Git is asked of the open folder alone. */
function factsOf(row: WorktreeRow, { branch, detached, files, ahead, behind }: GitStatus): string[] {
  // Rows and status are read separately and can disagree for a moment. If the row says main while
  // the status already says audit-index, the status isn't used for it.
  const isRead = row.current && (row.detached ? detached : row.branch === branch)
  // With a matching status, two changed files give a count of 2 and none give nothing, even if the
  // row still says dirty. Otherwise the row's flag yields a word without a number.
  const dirty = isRead
    ? files.length > 0 && translate('branch_pill.dirty_count', { count: files.length })
    : row.dirty && translate('branch_pill.dirty')
  // Two ahead and one behind give "↑2 ↓1"; a zero side is left out, and two zeros give an empty
  // text that the filter below removes.
  const sync = isRead && [ahead ? `↑${ahead}` : '', behind ? `↓${behind}` : ''].filter(Boolean).join(' ')
  // The order here is the order on screen. Facts that don't apply come out as false, empty or
  // missing, and the filter keeps only real texts.
  return [
    row.detached && translate(row.rebasing ? 'review.git.rebasing' : 'branch_pill.detached'),
    row.main && translate('branch_pill.main'),
    row.sessionId && agentName(row.agent),
    dirty,
    sync,
  ].filter((fact) => typeof fact === 'string' && fact !== '') as string[]
}
