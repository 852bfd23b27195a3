/** Under the last reply of a turn that is over: every file that it has changed. */
import { type ReactNode, useMemo } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { isOnlyText } from '#renderer/foundation/state/conversations/pace.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { keepFields } from '#renderer/foundation/thread/identity.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { LocalPreviewButton } from '#renderer/transcript/slots.ts'
import { ChangesCard } from './ChangesCard.tsx'
import styles from './changes.module.css'
import { collectTurnCalls, deniedCallIds, type TurnCalls } from './turnCalls.ts'
import { turnChangesOf } from './turnChanges.ts'
import { useCaptures } from './useCaptures.ts'
import { type ChangedFile, summarizeTurnWrites } from './writes.ts'

interface TurnSlice extends TurnCalls {
  /** As the tools tell it themselves. */
  written: readonly ChangedFile[]
  /** No later turn has done anything. */
  isLatest: boolean
}

/**
 * The start of each reader and the fallback when no state can be read. Being one shared object, it
 * doesn't make the memos below run again.
 */
const nothing: TurnSlice = { calls: [], hasOthers: false, missesWrite: false, written: [], isLatest: false }

/** It stays the same object, whatever else happens in the conversation. */
function createSliceReader(turnId: string, folder: string | null) {
  // The last state read and what came of it. They belong to one reader, so each card needs its own
  // and has to keep it between renders.
  let seen: ThreadState | null = null
  let slice = nothing

  function sliceOf({ entries, approvals, activeTurnId }: ThreadState): TurnSlice {
    // Tools of all turns are gathered first, because `isLatest` asks whether the very last one in
    // the conversation belongs to this turn. Only then are they narrowed down to the turn's own
    // items.
    const tools = entries.all.filter((entry) => entry.kind === 'tool')
    const items = tools.filter((entry) => entry.turnId === turnId).map(({ item }) => item)
    return {
      ...collectTurnCalls(items, turnId, deniedCallIds(approvals)),
      written: summarizeTurnWrites(items, folder),
      isLatest: activeTurnId === null && tools.at(-1)?.turnId === turnId,
    }
  }

  return (state: ThreadState): TurnSlice => {
    // The first state is always read. After that, a state that differs from the one before only by
    // text can't change the slice, so the search through all entries is skipped while a reply
    // streams in. Otherwise the new slice is merged with the old one by `keepFields`.
    if (state !== seen && !(seen && isOnlyText(state, seen))) slice = keepFields(slice, sliceOf(state))
    // Noted even when the slice was kept, so that the next comparison is with the state just
    // before and not with an older one.
    seen = state
    return slice
  }
}

interface TurnChangesCardProps {
  api: HostApi
  threadId: string
  turnId: string
}

/** The computer of a shared conversation keeps its own records. Nobody here can ask for them. */
export function TurnChangesCard(props: TurnChangesCardProps): ReactNode {
  // Decided out here, so that in a shared conversation `LocalChanges` is never mounted and its
  // hooks ask for no captures.
  const isLocal = useConversationPart(({ state }) => state.conversationId === null)
  return isLocal ? <LocalChanges {...props} /> : null
}

/**
 * Joins two sources: what the turn's tools say they wrote, and what was captured for its calls.
 * The card appears if there are files to show or if something is known to be incomplete.
 */
function LocalChanges({ api, threadId, turnId }: TurnChangesCardProps): ReactNode {
  useLocale()
  const folder = useThreadFolder(threadId)
  // A new reader would have forgotten its slice, so one is made only for another turn or folder.
  const read = useMemo(() => createSliceReader(turnId, folder), [turnId, folder])
  const turn = useConversationPart(({ state }) => read(state)) ?? nothing
  // `turn.calls` comes from the kept slice, so unrelated news in the conversation doesn't hand
  // over a new list of calls.
  const { changes, retry } = useCaptures(api, threadId, turn.calls)
  const found = useMemo(() => turnChangesOf(turn, changes, folder), [turn, changes, folder])
  const { pending, incomplete, uncertain, canRetry } = found
  // Captured files go first. Only if there are none do the tools' own accounts stand in, without
  // files that have no path in the workspace.
  const files =
    found.files.length > 0 ? found.files : turn.written.filter(({ workspacePath }) => workspacePath !== null)
  // Most commands change nothing: no card comes and goes while that is being found out.
  if (files.length === 0 && !incomplete) return null

  // A null is a call whose answer isn't there yet. Until all have come the note is held back,
  // though files found so far are shown already.
  const isAsking = changes.includes(null)
  // Pending goes before incomplete if both hold: the note then has a spinner rather than a
  // warning.
  const note = pending ? 'tool.changes_pending' : incomplete ? 'changes.incomplete' : null
  return (
    <ChangesCard
      marker="turn-changes"
      files={files}
      uncertain={uncertain}
      actions={<LocalPreviewButton folder={folder} active={!uncertain && turn.isLatest} />}
    >
      {note && !isAsking && (
        <div className={styles.note} role="status">
          {pending ? <span aria-hidden className={classes.spinner} /> : <WarningIcon size={14} />}
          {translate(note)}
          {canRetry && (
            <Button variant="ghost" data-size="compact" onClick={retry}>
              {translate('action.try_again')}
            </Button>
          )}
        </div>
      )}
    </ChangesCard>
  )
}
