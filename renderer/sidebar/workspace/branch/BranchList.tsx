/*
 * Lists the branches that the open folder can switch to, with a field that narrows them.
 * switchableBranches settles what may be offered and in which order, the component filters that by
 * the search text and reports the chosen name. It doesn't switch anything itself; that is left to
 * the caller.
 */
import { type ReactNode, type Ref, useState } from 'react'
import type { EngineWorktree, GitStatus } from '#core/engine/git.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { CheckIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  QueryCommand,
} from '#renderer/kit/pickers/command/Command.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './branch.module.css'

/** Git checks a branch out in one place at a time. The present one comes first: Enter alone changes nothing. */
export function switchableBranches(
  { branches, branch, detached }: GitStatus,
  worktrees: readonly EngineWorktree[],
  folder: string | null,
): string[] {
  // With a detached head no branch is current, so none is put in front.
  const current = detached ? null : (branch ?? null)
  // The open folder must not count as another worktree, or its own branch would be taken. Prunable
  // worktrees hold no branch back. With a null folder, all that aren't prunable count.
  const others = worktrees.filter(({ path, prunable }) => !prunable && !(folder && samePath(path, folder)))
  const taken = new Set(others.map((tree) => tree.branch))
  // With main current, and sync-names and typed-events checked out elsewhere, the list
  // audit-index, main, sync-names, typed-events becomes main, audit-index. The current branch is
  // put in without looking whether the status lists it.
  return [...(current ? [current] : []), ...branches.filter((name) => name !== current && !taken.has(name))]
}

interface BranchListProps {
  status: GitStatus
  worktrees: readonly EngineWorktree[]
  folder: string | null
  /** The field that narrows the list. */
  ref: Ref<HTMLInputElement>
  /**
   * Is also called for the current branch, so the caller has to deal with a choice that changes
   * nothing.
   */
  onChoose(branch: string): void
}

export function BranchList({ status, worktrees, folder, ref, onChoose }: BranchListProps): ReactNode {
  const [search, setSearch] = useState('')
  const all = switchableBranches(status, worktrees, folder)
  const wanted = search.trim().toLowerCase()
  // Case and outer spaces don't matter: " AUD" finds audit-index. An empty search is part of every
  // name and keeps the whole list, while the counter in the heading stays at the unfiltered
  // number.
  const shown = all.filter((name) => name.toLowerCase().includes(wanted))
  const heading = translate('branch_pill.switch_heading')
  return (
    <QueryCommand query={search} onQueryChange={setSearch}>
      <h3>
        {heading}
        <CountTicker value={all.length} max={999} />
      </h3>
      <div className={joinClasses(fields.box, styles.search)}>
        <SearchIcon size={14} />
        <CommandInput
          ref={ref}
          aria-label={translate('branch_pill.search_branches')}
          placeholder={translate('branch_pill.search_branches')}
          data-branch-search=""
        />
      </div>
      <CommandList className={joinClasses('scroll', styles.list)} aria-label={heading} hidden={shown.length === 0}>
        {shown.map((name) => {
          const isCurrent = !status.detached && name === status.branch
          return (
            <CommandItem
              key={name}
              value={name}
              className={classes.action}
              aria-current={isCurrent || undefined}
              data-branch-option={name}
              onClick={() => onChoose(name)}
            >
              <span className={styles.check}>{isCurrent && <CheckIcon />}</span>
              <bdi className="cut">{name}</bdi>
            </CommandItem>
          )
        })}
      </CommandList>
      <CommandEmpty className={styles.none}>
        {() => shown.length === 0 && translate('branch_pill.no_matches')}
      </CommandEmpty>
    </QueryCommand>
  )
}
