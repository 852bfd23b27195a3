/** What the dialog asks of the Engine, and in which order. One thing at a time: each makes a conversation. */
import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react'
import { REWIND_EVENT, type RewindRequest } from '#renderer/composer/view/rewind.ts'
import { z } from '#core/schema.ts'
import { focusComposerAfterAction } from '#renderer/foundation/kept/composer.ts'
import { AppContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { leaveAsDraft } from '#renderer/foundation/threadActions/fillComposer.ts'
import { editFrom } from '#renderer/foundation/threadActions/newThreads.ts'
import { type FileRewindOutcome, previewFileRewind, rewindFiles } from '#renderer/foundation/threadActions/rewind.ts'

export type RewindMode = 'files' | 'conversation'

const Request = z.object({
  threadId: z.string().min(1),
  turnId: z.string().min(1),
  text: z.string(),
  mode: z.enum(['files', 'conversation']).optional(),
})

/** The files can't return, but the conversation can. */
const RESTORE_FALLBACK_CODES = new Set([
  'restore_point_unavailable',
  'restore_point_pruned',
  'path_not_snapshotted',
  'workspace_changed_since_turn',
])

interface Rewinding {
  request: RewindRequest
  /** Who has asked, and of what. */
  owner: string
  /** It still shows what it said while it leaves. */
  isClosed: boolean
  mode: RewindMode
  /** Null while it is looked up. */
  preview: FileRewindOutcome | null
  /** Of what was tried last in this mode. */
  result: FileRewindOutcome | null
  /** Nothing is tried twice: nobody may know how it has ended. */
  tried: readonly RewindMode[]
}

export function useRewind({ threadId, running }: { threadId: string; running: boolean }) {
  const api = useHost(({ api }) => api)
  const owner = useHost(({ state: { account, workspace, engine } }) =>
    JSON.stringify([threadId, account.person?.id ?? null, workspace, engine.source, engine.commit]),
  )
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const { refresh, open } = useContext(AppContext)!.getState()
  const [asked, setAsked] = useState<Rewinding | null>(null)
  const [busy, setBusy] = useState(false)
  const isOpen = asked?.owner === owner && !asked.isClosed
  const request = isOpen ? asked.request : undefined
  const current = useRef(request)
  useEffect(() => {
    current.current = request
    return () => {
      current.current = undefined
    }
  }, [request])

  const hear = useEffectEvent((event: Event) => {
    const { data } = Request.safeParse((event as CustomEvent).detail)
    if (!data || data.threadId !== threadId || running || busy) return
    const mode = data.mode ?? 'files'
    setAsked({ request: data as RewindRequest, owner, isClosed: false, mode, preview: null, result: null, tried: [] })
  })
  useEffect(() => {
    const listen = (event: Event) => hear(event)
    addEventListener(REWIND_EVENT, listen)
    return () => removeEventListener(REWIND_EVENT, listen)
  }, [])

  /** Changes what shows, if that is still the same request. */
  const change = (to: RewindRequest, next: (now: Rewinding) => Partial<Rewinding>) =>
    setAsked((now) => (now?.request === to ? { ...now, ...next(now) } : now))

  useEffect(() => {
    if (!request) return
    void previewFileRewind(api, request.threadId, request.turnId).then((preview) =>
      setAsked((now) => (now?.request === request ? { ...now, preview } : now)),
    )
  }, [api, request])

  async function alone(work: () => Promise<void>) {
    setBusy(true)
    try {
      await work()
    } finally {
      setBusy(false)
    }
  }

  const { mode = 'files', preview = null, result = null, tried = [] } = asked ?? {}
  const done = result?.kind === 'done' ? result : null
  /** The files that were put back: just those that were shown. */
  const restored = done && mode === 'files' && preview?.kind === 'ready' ? preview.preview.paths : []
  const isReady = mode === 'conversation' || preview?.kind === 'ready'
  const canConfirm = isOpen && !running && !busy && !done && isReady && !tried.includes(mode)

  async function goBack({ threadId, turnId }: RewindRequest, isWanted: () => boolean): Promise<FileRewindOutcome> {
    const files = mode === 'files' && preview?.kind === 'ready' ? preview.preview : null
    const told = await rewindFiles(api, threadId, turnId, files, isWanted)
    if (files || told.kind !== 'unavailable' || !isWanted()) return told
    // Without the files every Engine can do it.
    const forked = await editFrom(api, threadId, turnId)
    return forked ? { kind: 'done', forked, summary: null } : { kind: 'refused', message: null, code: null }
  }

  return {
    asked,
    isOpen,
    busy,
    done,
    restored,
    canConfirm,
    failure: failureOf(asked),

    confirm() {
      if (!request || !canConfirm) return
      void alone(async () => {
        change(request, ({ tried }) => ({ tried: [...tried, mode] }))
        const result = await goBack(request, () => current.current === request)
        if (result.kind === 'done') {
          leaveAsDraft(person, result.forked)
          // Whoever doesn't open it now finds it in the list.
          refresh().catch(() => {})
        }
        change(request, () => ({ result }))
      })
    },

    openCopy() {
      if (!request || !done || busy) return
      void alone(async () => {
        await refresh().catch(() => {})
        if (current.current !== request) return
        open(done.forked.id)
        focusComposerAfterAction()
      })
    },

    choose(mode: RewindMode) {
      if (request && !busy) change(request, () => ({ mode, result: null }))
    },

    close() {
      if (request && !busy) change(request, () => ({ isClosed: true }))
    },
  }
}

/** Why the files can't be looked at is of no matter to whoever leaves them as they are. */
function failureOf(asked: Rewinding | null) {
  const { mode, preview, result } = asked ?? {}
  const last = result ?? (mode === 'files' ? preview : null)
  if (!last || last.kind === 'done' || last.kind === 'ready') return null
  return { ...last, canLeaveFiles: last.kind === 'refused' && RESTORE_FALLBACK_CODES.has(last.code ?? '') }
}
