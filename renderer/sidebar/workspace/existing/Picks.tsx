/** The lists that one picks from. */
import type { ReactNode } from 'react'
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { sanitizeBranchName } from '#renderer/foundation/workspace/git.ts'
import { CheckIcon, CloudIcon, GitBranchIcon, type Icon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { type BranchRow, branchRows, filterBranches, filterWorktrees } from './choices.ts'
import styles from './existing.module.css'
import type { Inventory } from './useInventory.ts'

interface ChoiceProps {
  icon: Icon
  name: string
  note: string
  isPicked: boolean
  disabled: boolean
  onPick(): void
}

/**
 * The `marks` are the data attributes that callers add; TypeScript accepts hyphenated attributes
 * in JSX without their being declared in ChoiceProps. They are spread first, so the button's own
 * attributes win over them.
 */
const Choice = ({ icon: Mark, name, note, isPicked, disabled, onPick, ...marks }: ChoiceProps) => (
  <button
    {...marks}
    type="button"
    className={styles.choice}
    aria-pressed={isPicked}
    disabled={disabled}
    onClick={onPick}
  >
    {isPicked ? <CheckIcon /> : <Mark />}
    <bdi className="cut">{name}</bdi>
    <Note text={plainPath(note)} />
  </button>
)

/** Of a path the last name must be seen. */
function Note({ text }: { text: string }) {
  // Looks for both separators, so paths of either style work. In '/home/me/app' the last one is at
  // 8, so the parts are '/home/me/' and 'app'. Without a separator -1 + 1 gives 0, and the whole
  // text lands in the second part.
  const end = Math.max(text.lastIndexOf('/'), text.lastIndexOf('\\')) + 1
  return (
    <small className="path" title={text}>
      <span>{text.slice(0, end)}</span>
      <span>{text.slice(end)}</span>
    </small>
  )
}

function Group({ label, count, children }: { label: string; count: number; children: ReactNode }) {
  // An empty group vanishes with its heading. The count is passed separately because the children
  // arrive already drawn.
  if (count === 0) return null
  return (
    <section aria-label={label}>
      <h3>
        {label}
        <CountTicker value={count} max={999} />
      </h3>
      {children}
    </section>
  )
}

/**
 * `Picked` is the whole entry, not just its name, because openingOf later reads its path, source
 * and prunable from it.
 */
interface PicksProps<Picked> {
  inventory: Inventory
  filter: string
  picked: Picked | null
  disabled: boolean
  onPick(picked: Picked): void
}

/** What stands in the list's place while it can't be there. */
function Missing({ inventory }: { inventory: Exclude<Inventory, { kind: 'ready' }> }) {
  // With the problem dealt with, what remains is loading: three bars of 62%, 44% and 62% width,
  // with words for screen readers only.
  if (inventory.kind === 'problem') return <Notice tone="error">{inventory.message}</Notice>
  return (
    <div role="status" className={styles.coming} data-open-existing-loading="">
      <span className="unseen">{translate('workspace.open.loading')}</span>
      {[0, 1, 2].map((row) => (
        <Skeleton key={row} height={12} width={row % 2 ? '44%' : '62%'} delay={150} />
      ))}
    </div>
  )
}

const noteOf = ({ name, open, prunable }: BranchRow) => {
  // Must come before the test of `open`: a branch whose folder is gone still carries that path and
  // would otherwise be shown as checked out there.
  if (prunable) return translate('workspace.open.worktree_missing')
  return open
    ? translate('workspace.open.checked_out', { path: open })
    : translate('workspace.open.creates', { branch: sanitizeBranchName(name) })
}

export function BranchPicks({ inventory, filter, picked, disabled, onPick }: PicksProps<BranchRow>): ReactNode {
  if (inventory.kind !== 'ready') return <Missing inventory={inventory} />
  const all = branchRows(inventory.inventory)
  const rows = filterBranches(all, filter)
  // Asked before the filtered rows, because an empty repository leaves those empty too and would
  // be reported as a filter without matches.
  if (all.length === 0) return <p>{translate('workspace.open.none')}</p>
  if (rows.length === 0) return <p data-open-existing-no-matches="">{translate('workspace.open.no_matches')}</p>
  // The name serves as key and as mark of the pick. branchRows makes new objects on each render,
  // so comparing the rows themselves would lose the pick. Remote rows have the remote in front,
  // which keeps 'origin/topic' apart from a local 'topic'.
  const draw = (row: BranchRow) => (
    <Choice
      key={row.name}
      icon={row.source.kind === 'local' ? GitBranchIcon : CloudIcon}
      name={row.name}
      note={noteOf(row)}
      isPicked={picked?.name === row.name}
      disabled={disabled}
      onPick={() => onPick(row)}
      data-branch-row={row.name}
    />
  )
  // Mapping over two kinds gives exactly two lists, which is why the `!` below holds even when one
  // is empty. The order within each kind is kept.
  const [local, remote] = (['local', 'remote'] as const).map((kind) =>
    rows.filter(({ source }) => source.kind === kind),
  )
  return (
    <>
      <Group label={translate('workspace.open.local')} count={local!.length}>
        {local!.map(draw)}
      </Group>
      <Group label={translate('workspace.open.remote')} count={remote!.length}>
        {remote!.map(draw)}
      </Group>
    </>
  )
}

const placeOf = ({ prunable, main, path }: WorktreeEntry) => {
  // A missing folder is told even for the main worktree. Otherwise the main one gets its word in
  // front of the path; Note splits at the last separator, so the folder's name still stands in the
  // second part.
  if (prunable) return translate('workspace.open.worktree_missing')
  return main ? `${translate('workspace.open.worktree_main')} · ${path}` : path
}

export function WorktreePicks({ inventory, filter, picked, disabled, onPick }: PicksProps<WorktreeEntry>): ReactNode {
  if (inventory.kind !== 'ready') return <Missing inventory={inventory} />
  const all = inventory.inventory.worktrees
  const trees = filterWorktrees(all, filter)
  if (all.length === 0) return <p>{translate('workspace.open.worktrees_none')}</p>
  if (trees.length === 0) return <p>{translate('workspace.open.no_worktree_matches')}</p>
  // Worktrees are told apart by path and not by branch, because detached ones have no branch.
  // Those are named by the first seven characters of head, or HEAD when there is none.
  return (
    <Group label={translate('workspace.open.tab_worktree')} count={trees.length}>
      {trees.map((tree) => (
        <Choice
          key={tree.path}
          icon={GitBranchIcon}
          name={
            tree.branch ?? translate('workspace.open.worktree_detached', { head: tree.head?.slice(0, 7) || 'HEAD' })
          }
          note={placeOf(tree)}
          isPicked={picked?.path === tree.path}
          disabled={disabled}
          onPick={() => onPick(tree)}
          data-worktree-row={tree.path}
        />
      ))}
    </Group>
  )
}

export const PickList = ({ children }: { children: ReactNode }): ReactNode => (
  <div className={joinClasses('scroll', styles.picks)}>{children}</div>
)
