/*
 * Leads from the pull request page to the setup of reviews for one repository. The button puts the
 * repository's id into `reviewsOf` in the page's store; `ReviewSetup` listens to it and shows a
 * dialog while the id belongs to a listed repository, and closing sets it back to null. The form
 * comes up just where the repository's root is the window's folder; elsewhere a small dialog
 * offers to open that root first.
 */
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { isRepoName } from '#core/pullRequests/names.ts'
import { useOpenFolder } from '#renderer/composer/home/useRecentFolders.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useAppInfo } from '#renderer/foundation/page/useAppInfo.ts'
import { pathWithin, samePath } from '#renderer/foundation/page/paths.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import type { PullsPage } from '#renderer/places/pulls/pageState.ts'
import type { PullRequestRepository } from '#renderer/review/pulls/types.ts'

/**
 * The import runs when the part is asked for, so the form and the YAML parser behind it need not
 * load with the page.
 */
const ReviewSetupDialog = lazyPart(async () => (await import('./ReviewSetupDialog.tsx')).ReviewSetupDialog)

/** "owner/name" of the action that reviews; null as long as none is known. */
export function useReviewAction(): string | null {
  const { reviewAction = '' } = useAppInfo(useHost(({ api }) => api)) ?? {}
  // The name goes into the workflow that gets written, so anything not shaped like a repository's
  // name counts as none.
  return isRepoName(reviewAction) ? reviewAction : null
}

/** The repository that the window's folder lies in, else the first on this computer. */
export function primaryRepository(
  repositories: readonly PullRequestRepository[],
  folder: string | null,
): PullRequestRepository | undefined {
  const all = repositories.filter(({ local }) => local)
  // Worktrees count as well, since they can lie outside the root: /trees/fix belongs to /work/lib.
  const places = ({ root, worktrees }: PullRequestRepository) => [root, ...worktrees.map(({ path }) => path)]
  // The `!` holds because this runs only behind the check of `folder` below.
  const isAround = (one: PullRequestRepository) => places(one).some((place) => pathWithin(place, folder!))
  // The first match wins. Undefined comes out only when no repository is local.
  return (folder && all.find(isAround)) || all[0]
}

const nameOf = ({ name, root }: PullRequestRepository) => name ?? pathBaseName(root)

interface ReviewSetupButtonProps {
  page: PullsPage
  repository: PullRequestRepository
  /** Others like it stand on the page. */
  isNamed?: boolean
}

export function ReviewSetupButton({ page, repository, isNamed }: ReviewSetupButtonProps): ReactNode {
  const word = translate('pulls.review_init.open')
  // Every such button shows the same word, so `isNamed` adds the repository for screen readers, as
  // in "Set up reviews · ada/other". Otherwise the visible text is the name.
  return (
    <Button
      variant="ghost"
      data-size="compact"
      aria-label={isNamed ? translate('common.pair', { a: word, b: nameOf(repository) }) : undefined}
      onClick={() => page.store.setState({ reviewsOf: repository.id })}
    >
      {word}
    </Button>
  )
}

interface ReviewSetupProps {
  page: PullsPage
  repositories: readonly PullRequestRepository[]
  action: string
}

/** For the repository that was asked for, if any. */
export function ReviewSetup({ page, repositories, action }: ReviewSetupProps): ReactNode {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const id = useStore(page.store, ({ reviewsOf }) => reviewsOf)
  // A repository that has dropped out of the list shows no dialog either, even while its id is
  // still in the store.
  const repository = repositories.find((one) => one.id === id)
  if (!repository) return null
  const { root } = repository
  const name = nameOf(repository)
  const close = () => page.store.setState({ reviewsOf: null })
  // The same folder, not one within it: the files' paths are relative to the window's folder, so a
  // window on a subfolder or another worktree gets the other dialog.
  return folder && samePath(root, folder) ? (
    <ReviewSetupDialog api={api} target={{ folder, name, action }} onClose={close} />
  ) : (
    <OpenFirst root={root} name={name} onClose={close} />
  )
}

/** Files are written in the window's folder alone. */
function OpenFirst({ root, name, onClose }: { root: string; name: string; onClose(): void }) {
  const openFolder = useOpenFolder()
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || onClose()}
      title={translate('pulls.review_init.title')}
      description={translate('pulls.review_init.error_workspace', { repo: name })}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="ghost" onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" onClick={() => void openFolder(root)}>
            {translate('projects.local.open')}
          </Button>
        </>
      }
    />
  )
}
