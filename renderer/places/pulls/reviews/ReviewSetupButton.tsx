import { type ReactNode, useEffect, useState } from 'react'
import { isRepoName } from '#core/pullRequests/names.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { PullRequestRepository } from '#renderer/review/pulls/types.ts'

const ReviewSetupDialog = lazyPart(async () => (await import('./ReviewSetupDialog.tsx')).ReviewSetupDialog)

/** Only for the repository of the window's folder, where files can be written; and only where an action is known. */
export function ReviewSetupButton({ repositories }: { repositories: readonly PullRequestRepository[] }): ReactNode {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const [action, setAction] = useState<string | null>(null)
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    let isOver = false
    api.appInfo?.().then(
      ({ reviewAction }) => isOver || setAction(isRepoName(reviewAction ?? '') ? reviewAction! : null),
      () => {},
    )
    return () => {
      isOver = true
    }
  }, [api])

  const own = repositories.find(({ local, root, problem }) => local && !problem && folder && samePath(root, folder))
  if (!own || !folder || !action) return null
  return (
    <>
      <Button variant="ghost" data-size="compact" data-review-setup="" onClick={() => setOpen(true)}>
        {translate('pulls.review_init.open')}
      </Button>
      {isOpen && (
        <ReviewSetupDialog
          api={api}
          target={{ folder, name: own.name ?? pathBaseName(folder), action }}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}
