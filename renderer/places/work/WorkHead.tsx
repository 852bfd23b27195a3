/** What the page of all work can do as a whole, beside its name. */
import type { ReactNode } from 'react'
import { HOST_CAN, isPlaceAvailable } from '#renderer/foundation/page/host.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { chosenFolder } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ForkIcon, PlusIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { PlaceActions } from '#renderer/places/frame/PlaceFrame.tsx'
import { pullRequests } from '#renderer/review/pulls/load.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { openNewWorkspaceDialog } from '#renderer/sidebar/workspace/dialogs.ts'
import type { WorkPreferences } from './preferences.ts'
import type { Work } from './useWork.ts'
import styles from './work.module.css'

/**
 * Everything here is owned by `WorkPlace`: this component keeps no state of its own and hands each
 * press back through the callbacks or through `preferences`.
 */
interface HeadProps {
  work: Work
  preferences: WorkPreferences
  /** Null where there is nothing to catch up with. */
  catchingUp: boolean | null
  onCatchUp(): void
  onRefresh(): void
}

export function WorkHead({ work, preferences, catchingUp, onCatchUp, onRefresh }: HeadProps): ReactNode {
  // `failures` holds the notices that can be dismissed together, and `index` is a map whose values
  // are the conversations handed on when pull requests are loaded.
  const { failures, notices, index, reload } = work
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => chosenFolder(state))
  const scratchFolder = useHost(({ state }) => state.scratchFolder ?? null)
  const hasPulls = isPlaceAvailable('pulls')

  // Looks again at three sources at once: the page through `onRefresh`, the list of work through
  // `reload`, and the pull requests where that place is available. None waits for another, so a
  // slow one doesn't hold back the rest.
  function refresh() {
    onRefresh()
    void reload()
    // The map's values are copied into an array at the moment of the press, so the load works on
    // the conversations known then and not on what `reload` brings later.
    const threads = [...index.values()]
    if (hasPulls) void pullRequests.load({ api, scratchFolder, folder, threads, folders: [], force: true })
  }
  return (
    <PlaceActions>
      {failures.length > 0 && (
        <Button variant="ghost" onClick={() => notices.dismiss(failures)}>
          {translate('sessions.clear_failure_notices')}
        </Button>
      )}
      <Button
        variant="ghost"
        aria-pressed={preferences.coordinates}
        data-work-coordinator-toggle=""
        className={styles.toggle}
        onClick={preferences.toggleCoordinator}
      >
        {translate('customize.fleets')}
      </Button>
      {catchingUp !== null && (
        <Button variant="ghost" aria-expanded={catchingUp} className={styles.toggle} onClick={onCatchUp}>
          {translate(catchingUp ? 'work.catch_up_hide' : 'work.catch_up')}
        </Button>
      )}
      {hasPulls && (
        <Button variant="ghost" onClick={() => openPlace({ kind: 'pulls' })}>
          {translate('pulls.title')}
        </Button>
      )}
      <NewWork preferences={preferences} />
      <IconButton label={translate('pulls.refresh')} icon={<RefreshIcon />} onClick={refresh} />
    </PlaceActions>
  )
}

/** Begins a session in the folder, or in a copy of it where that can be made and the person wants it. Null without a folder. */
export function useStart({ isolates }: WorkPreferences) {
  // These hooks run on each draw, also where no session can be started: the null is decided in the
  // returned value, not by leaving early.
  const folder = useHost(({ state }) => chosenFolder(state))
  const createIn = useApp(({ createIn }) => createIn)
  // A repository or a branch is enough to count as something that can be copied; without a
  // workspace this is false, and the choice isn't offered.
  const canIsolate = useApp(({ workspace }) => Boolean(workspace?.repo || workspace?.branch))
  // The `!` on `folder` holds because `start` is handed out in the next line solely where `folder`
  // isn't null. Keep the two lines together: a caller who got this function without that check
  // could pass null to `createIn`.
  const start = () => (canIsolate && isolates ? openNewWorkspaceDialog() : void createIn(folder!))
  // `canIsolate` is told even where `start` is null, so callers must test `start` before they
  // offer anything. `WorkPlace` turns the null into undefined for the coordinator's section.
  return { canIsolate, start: HOST_CAN.thisComputer && folder !== null ? start : null }
}

function NewWork({ preferences }: { preferences: WorkPreferences }) {
  const { start, canIsolate } = useStart(preferences)
  // A kept wish for isolation counts as off where no copy can be made. With the wish on but no
  // repository or branch, the button reads as a plain start, which matches what `start` does then.
  const isolates = canIsolate && preferences.isolates
  if (!start) return null
  return (
    <span className={styles.duo}>
      {canIsolate && (
        <IconButton
          label={translate('work.worktree_isolation')}
          icon={<ForkIcon />}
          aria-pressed={isolates}
          onClick={preferences.toggleIsolation}
        />
      )}
      <Button icon={isolates ? undefined : <PlusIcon />} onClick={start}>
        {translate(isolates ? 'workspace.new' : 'work.start_session')}
      </Button>
    </span>
  )
}
