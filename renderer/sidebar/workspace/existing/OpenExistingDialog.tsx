/*
 * Lets a person pick a branch, a worktree or a pull request and opens a conversation there. The
 * picks are the central state: openingOf derives from them what the main button would do, and that
 * in turn decides the preview and whether the button can be pressed. Opening and looking up a pull
 * request both run through `during`, which shows the flow as busy and brings the form back with a
 * message when the work fails. Once the flow moves past the form, the setup view and its own
 * buttons take the place of the lists.
 */
import { type ReactNode, useRef, useState } from 'react'
import type { AttachSource } from '#core/records/worktrees.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { folderLabel } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { SetupStepView } from '#renderer/sidebar/workspace/SetupStepView.tsx'
import { setupActions, useWorkspaceFlow } from '#renderer/sidebar/workspace/useWorkspaceFlow.tsx'
import { openingOf, type Picks, type Tab } from './choices.ts'
import styles from './existing.module.css'
import { attachAndOpen, openFolder } from './open.ts'
import { BranchPicks, PickList, WorktreePicks } from './Picks.tsx'
import { Preview } from './Preview.tsx'
import { FoundPull, PullForm } from './PullForm.tsx'
import { useInventory, usePreview } from './useInventory.ts'

/**
 * The order of the segments. Each name is also the end of a text key, `workspace.open.tab_…`, so a
 * new tab needs a text as well.
 */
const tabs = ['branch', 'worktree', 'pull'] as const

/** Begins a conversation where there is work already. */
export function OpenExistingDialog({ onClose }: { onClose(): void }): ReactNode {
  useLocale()
  const flow = useWorkspaceFlow(onClose)
  const { step, needs } = flow
  const state = useHost(({ state }) => state)
  const [error, setError] = useState<string | null>(null)
  const [filter, setFilter] = useState('')
  const [picks, setPicks] = useState<Picks>({ tab: 'branch', row: null, worktree: null, lookup: null })
  const { inventory, isAt, fetch, prune } = useInventory(needs, setError)
  // Shared by the search field and the pull request field. Only one of them is mounted at a time,
  // so the ref points at whichever is shown.
  const field = useRef<HTMLInputElement>(null)

  // Worked out on each render instead of being stored, so it can't lag behind the picks. Null
  // means there is nothing to open, and the button is disabled.
  const opening = openingOf(picks)
  // 'creating' counts as the form too, so the lists and picks stay in view, disabled, while the
  // work runs.
  const hasForm = step.kind === 'form' || step.kind === 'creating'
  // Only a folder that exists already can be looked into. A branch that must first be attached has
  // no path yet, so null is passed.
  const preview = usePreview(needs, hasForm && opening?.kind === 'folder' ? opening.path : null)
  // 'loading' is a plain string and has to be ruled out before `kind` is read. The button stays
  // usable while the preview loads and is blocked only once the folder is known to be missing.
  const isGone = preview !== null && preview !== 'loading' && preview.kind === 'missing'
  const isOpening = step.kind === 'creating'

  // Merges into the latest picks, so an answer that arrives late doesn't undo what was picked
  // meanwhile. The error goes because it was about the earlier choice.
  function pick(more: Partial<Picks>) {
    setPicks((before) => ({ ...before, ...more }))
    setError(null)
  }

  /** `work` answers the next step, null for the end, or why it failed. */
  const during = (work: () => ReturnType<typeof openFolder>) =>
    flow.go(async () => {
      flow.setStep({ kind: 'creating' })
      setError(null)
      // A rejection is turned into a message here, so that it takes the same way as a refusal told
      // by the work itself.
      const told = await work().catch(() => translate('workspace.failed'))
      // The type tells the outcomes apart: a string is a reason for failure, while a step or null
      // goes on to the flow unchanged.
      if (typeof told !== 'string') return told
      // The dialog may have been closed while the work ran; then the message has nowhere to go.
      if (needs.isAlive()) setError(told)
      return { kind: 'form' }
    })

  // The repository is null until the inventory is ready, which can happen on the pull request tab
  // because its lookup doesn't wait for the lists.
  const attach = (source: AttachSource) => {
    const repository = inventory.kind === 'ready' ? inventory.inventory.repository : null
    return during(() => attachAndOpen(needs, source, { repository, isProposal: picks.tab === 'pull' }))
  }

  // An opening of kind no_branch leaves the button enabled, and pressing it only explains why it
  // can't be opened. Without an opening nothing happens.
  function open() {
    if (opening?.kind === 'folder') void during(() => openFolder(needs, opening.path))
    else if (opening?.kind === 'attach') void attach(opening.source)
    else if (opening) setError(translate('workspace.open.refused_no_branch'))
  }

  // Borrows the busy state of `during` but ends on the form again, with the lookup among the
  // picks. Where the host offers no worktrees the lookup is null and no result is drawn.
  const find = (reference: string) =>
    during(async () => {
      const lookup = (await needs.api.worktrees?.pullRequest(reference, null)) ?? null
      if (needs.isAlive()) pick({ lookup })
      return { kind: 'form' }
    })

  const canPrune = inventory.kind === 'ready' && inventory.inventory.worktrees.some(({ prunable }) => prunable)
  // Fetching and pruning wait for each other and for an opening. The lists are freer: they are
  // disabled only while something opens.
  const isHeld = isOpening || isAt !== null
  const list = { inventory, filter, disabled: isOpening }
  return (
    <ModalDialog
      open
      wide
      onOpenChange={flow.change}
      title={translate('workspace.open_existing')}
      description={translate('workspace.open_existing_detail', {
        folder: folderLabel(state.workspace, state.scratchFolder),
      })}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        setupActions(flow) ?? (
          <>
            <Button variant="ghost" disabled={isOpening} onClick={onClose}>
              {translate('action.close')}
            </Button>
            <Button
              variant="primary"
              disabled={!opening || isGone}
              loading={isOpening}
              data-open-existing=""
              onClick={open}
            >
              {translate(isOpening ? 'workspace.open.opening' : 'workspace.open.action')}
            </Button>
          </>
        )
      }
    >
      {!hasForm && (
        <div data-open-existing-setup={step.kind} aria-live="polite">
          <SetupStepView step={step} />
        </div>
      )}
      {hasForm && (
        <div className={styles.dialog} data-open-existing-dialog={inventory.kind}>
          <div className={styles.sift}>
            <SegmentedControl
              aria-label={translate('workspace.open_existing')}
              value={picks.tab}
              options={tabs.map((tab) => ({ value: tab, label: translate(`workspace.open.tab_${tab}`) }))}
              onValueChange={(tab: Tab) => pick({ tab })}
            />
            {picks.tab !== 'pull' && needs.api.worktrees && (
              <span className={styles.ways}>
                {canPrune && (
                  <Button
                    variant="ghost"
                    data-size="compact"
                    disabled={isHeld}
                    loading={isAt === 'prune'}
                    data-open-existing-prune=""
                    onClick={() => {
                      // Picks whose folder is gone are dropped before pruning, since their entries
                      // are what it clears away. The others stay: with a sound row and a prunable
                      // worktree, only the worktree becomes null.
                      pick({
                        row: picks.row?.prunable ? null : picks.row,
                        worktree: picks.worktree?.prunable ? null : picks.worktree,
                      })
                      void prune()
                    }}
                  >
                    {translate('workspace.open.prune')}
                  </Button>
                )}
                <Button
                  variant="ghost"
                  data-size="compact"
                  disabled={isHeld}
                  loading={isAt === 'fetch'}
                  data-open-existing-fetch=""
                  onClick={() => void fetch()}
                >
                  {translate('workspace.open.fetch_refresh')}
                </Button>
              </span>
            )}
          </div>
          {picks.tab !== 'pull' && (
            <SearchField
              ref={field}
              size="small"
              label={translate('workspace.open.search')}
              placeholder={translate('workspace.open.search')}
              value={filter}
              onValueChange={setFilter}
              disabled={isOpening}
              marker="open-existing-search"
            />
          )}
          {picks.tab === 'pull' && (
            <PullForm
              ref={field}
              disabled={isOpening}
              onChange={() => pick({ lookup: null })}
              onFind={(reference) => void find(reference)}
            />
          )}
          <PickList>
            {picks.tab === 'branch' && <BranchPicks {...list} picked={picks.row} onPick={(row) => pick({ row })} />}
            {picks.tab === 'worktree' && (
              <WorktreePicks {...list} picked={picks.worktree} onPick={(worktree) => pick({ worktree })} />
            )}
            {picks.tab === 'pull' && picks.lookup && <FoundPull lookup={picks.lookup} />}
          </PickList>
          {error ? <Notice tone="error">{error}</Notice> : <Preview preview={preview} />}
        </div>
      )}
    </ModalDialog>
  )
}
