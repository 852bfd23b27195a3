/** Opens and closes a popup: nobody else writes `open`. Whoever opened it can wait for the way in which it is closed. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { markHandledPromise } from '#renderer/kit/core/state/action.ts'
import { changeSourceOf } from '#renderer/kit/core/state/source.ts'
import type { CloseResult, PopupController, PrimitiveStore, ReturnFocus } from '#renderer/kit/core/types.ts'
import type {
  Commit,
  HideRequest,
  OpenRequest,
  PayloadHook,
  PopupApi,
  PopupControl,
  PopupState,
  ReasonGiven,
} from './types.ts'

interface LifecycleNeeds {
  store: PrimitiveStore<PopupState>
  popup: PopupController
  setOpen(open: boolean, details: ReasonGiven & { returnValue?: string }): boolean
  payload: PayloadHook | undefined
  allows(reason: string, event?: Event | null): boolean
  /** Unless a close says otherwise. */
  returnFocus(): ReturnFocus
  onDestroy(run: () => void): void
  /** What others have to do around each change. */
  opens(request: OpenRequest, commit: Commit): boolean
  reopens(request: OpenRequest, details: ReasonGiven): void
  closes(request: HideRequest, commit: () => boolean): boolean
}

interface Pending {
  promise: Promise<CloseResult>
  resolve(result: CloseResult): void
}

function createPending(): Pending {
  let resolve!: Pending['resolve']
  const promise = new Promise<CloseResult>((done) => (resolve = done))
  return { promise: markHandledPromise(promise), resolve }
}

export interface PopupLifecycle {
  control: PopupControl
  api: Pick<PopupApi, 'isOpen' | 'setOpen' | 'open' | 'close' | 'toggle'>
}

export function PopupLifecycle(needs: LifecycleNeeds): PopupLifecycle {
  const { store, popup, payload } = needs
  const isOpen = () => store.get().open
  let anchor: OpenRequest['anchor']
  /** One for each time that the popup is open, whoever asks. */
  let pending: Pending | null = null
  /** How it is being closed, until the close is through. */
  let closing: CloseResult | undefined
  /** The page is being told of an opening, and may still refuse it. */
  let isAsking = false

  function settle(result: CloseResult) {
    pending?.resolve(result)
    pending = null
  }

  popup.observe((open) => {
    const result = closing ?? { reason: 'imperative', source: 'programmatic' }
    closing = undefined
    if (open) return undefined
    settle(result)
    return result
  })
  needs.onDestroy(() => settle({ reason: 'unmount', source: 'programmatic' }))

  function result(signal?: AbortSignal): Promise<CloseResult> {
    pending ??= createPending()
    const mine = pending
    // The listener goes a moment after the close, and by then the popup may be open for someone else.
    const abort = () => pending === mine && popup.requestClose('imperative')
    if (signal && !signal.aborted) mine.promise.then(listen(signal, 'abort', abort))
    return mine.promise
  }

  const notOpened = (refusal: CloseResult) => ({ opened: false, result: markHandledPromise(Promise.resolve(refusal)) })

  function askToOpen(change: ReasonGiven): boolean {
    isAsking = true
    try {
      return needs.setOpen(true, change)
    } finally {
      isAsking = false
    }
  }

  const attempt: PopupControl['attempt'] = (request, told) => {
    const { event, signal, by = 'imperative' } = request
    if (signal?.aborted) return notOpened({ reason: 'imperative', source: 'programmatic' })
    const reason = request.reason ?? (event ? 'trigger-press' : 'imperative')
    const details = { reason, event }

    if (isOpen()) {
      // A popup that the pointer has opened stays once it is wanted in another way.
      if (popup.opener() === 'hover' && by !== 'hover') popup.opening(by, event)
      const onlyPayload = request.trigger === undefined && 'payload' in request
      if (onlyPayload && payload?.reopening(request, details)) anchor = request.anchor ?? anchor
      needs.reopens(request, details)
      return { opened: false, result: result(signal) }
    }

    // Who opens it in answer to its opening waits with the first caller, for better or worse.
    if (isAsking) return { opened: false, result: result(signal) }

    const change = { reason: told ?? reason, event }
    const refusal = { reason: change.reason, source: changeSourceOf(change.reason, event) }
    let closed: Promise<CloseResult> | undefined
    const opened = needs.opens(request, (opener = by) => {
      closed = result(signal)
      anchor = request.anchor
      const undo = payload?.opening(request.trigger, request.payload, details)
      popup.opening(opener, event)
      const changed = askToOpen(change)
      if (!changed) {
        undo?.()
        popup.opening('imperative')
        settle(refusal)
      }
      return changed
    })
    return closed ? { opened, result: closed } : notOpened(refusal)
  }

  const hide: PopupControl['hide'] = (request = {}) => {
    const { reason = 'imperative', event, returnValue, focus = needs.returnFocus() } = request
    if (!isOpen() || !needs.allows(reason, event)) return false
    return needs.closes({ ...request, reason }, () => {
      const given = returnValue === undefined ? {} : { returnValue }
      closing = { reason, source: changeSourceOf(reason, event), ...given }
      popup.returnFocus(focus)
      const changed = needs.setOpen(false, { reason, event, ...given })
      if (!changed) {
        popup.returnFocus(true)
        closing = undefined
      }
      return changed
    })
  }

  const setOpen: PopupApi['setOpen'] = (open, { reason, event } = {}) =>
    open ? attempt({ reason: 'imperative', event }, reason).opened : hide({ reason, event })

  const control: PopupControl = {
    attempt,
    hide,
    result,
    show: (request, told) => attempt(request, told).result,
    takeOver({ trigger, payload: value, anchor: place, reason = 'imperative', event }) {
      anchor = place
      payload?.handOver(trigger, value, { reason, event })
      popup.place()
    },
    anchor: () => anchor,
  }
  return {
    control,
    api: {
      isOpen,
      setOpen,
      open: (request = {}) => control.show({ reason: 'imperative', ...request }),
      close: hide,
      toggle: (details) => setOpen(!isOpen(), details),
    },
  }
}
