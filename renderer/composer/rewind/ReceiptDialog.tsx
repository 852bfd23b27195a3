/** What the agent did, in a turn or in the whole conversation, as the Engine puts it. */
import { type ReactNode, useEffect, useState } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { useThreadInfo } from '#renderer/transcript/threadInfo/threadInfo.ts'
import { z } from '#core/schema.ts'
import styles from './dialog.module.css'
import { RECEIPT_EVENT, type ReceiptRequest } from '#renderer/transcript/replyActions/turnReceipt.ts'

/**
 * An event's detail can hold anything, so its shape is checked before use. A turnId of null stands
 * for the whole conversation; an empty one is refused.
 */
const Request = z.object({ threadId: z.string().min(1), turnId: z.string().min(1).nullable() })

/**
 * Either the words or the key of the text that says why there are none, which Body hands straight
 * to translate.
 */
type Receipt = { text: string } | { problem: 'receipts.unavailable' | 'receipts.not_loaded' }

/**
 * Tells two troubles apart: a request that didn't end in 'done' is 'not_loaded', while one that
 * did but brought no words is 'unavailable'.
 */
async function loadReceipt(api: EngineHost, { threadId: id, turnId: turn }: ReceiptRequest): Promise<Receipt> {
  const query = { format: 'md' }
  const told =
    turn === null
      ? await ask(api, 'GET /v1/threads/{id}/receipt', { params: { id }, query })
      : await ask(api, 'GET /v1/threads/{id}/turns/{turn}/receipt', { params: { id, turn }, query })
  if (told.kind !== 'done') return { problem: 'receipts.not_loaded' }
  const text = told.answer.body
  // Only the test trims: a body of '  \n' counts as no receipt, but a real one keeps its spaces
  // and line breaks as they came.
  return typeof text === 'string' && text.trim() ? { text } : { problem: 'receipts.unavailable' }
}

export function ReceiptDialog({ threadId }: { threadId: string }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const [request, setRequest] = useState<ReceiptRequest | null>(null)
  // Kept together with the request it answers. While the dialog is open it is shown only if that
  // is the very same object as the current request; otherwise the dialog shows that it is loading.
  const [loaded, setLoaded] = useState<{ request: ReceiptRequest; receipt: Receipt } | null>(null)

  useEffect(() => {
    function hear(event: Event) {
      const { data } = Request.safeParse((event as CustomEvent).detail)
      // Detail of the wrong shape leaves data undefined and is passed over, as is a request for
      // another conversation.
      if (data?.threadId === threadId) setRequest(data)
    }
    addEventListener(RECEIPT_EVENT, hear)
    return () => removeEventListener(RECEIPT_EVENT, hear)
  }, [threadId])

  // Closing, a new request or unmounting runs the cleanup, and an answer that comes after that is
  // not stored. The call itself isn't stopped.
  useEffect(() => {
    if (!request) return
    let isOver = false
    void loadReceipt(api, request).then((receipt) => !isOver && setLoaded({ request, receipt }))
    return () => {
      isOver = true
    }
  }, [api, request])

  // What closes goes on showing what it showed.
  const shown = request ? (loaded?.request === request ? loaded : { request, receipt: null }) : loaded
  return (
    <ModalDialog
      wide
      open={request !== null}
      onOpenChange={(open) => open || setRequest(null)}
      title={translate('actions.what_it_did')}
      closeLabel={translate('action.close')}
    >
      {shown && <Body {...shown} onRetry={() => setRequest({ ...shown.request })} />}
    </ModalDialog>
  )
}

interface BodyProps {
  request: ReceiptRequest
  /** Null while it is on its way. */
  receipt: Receipt | null
  /**
   * The dialog sets a copy of the same request. The new identity makes the effect run again and
   * puts the skeleton in place of the old problem.
   */
  onRetry(): void
}

function Body({ request: { turnId }, receipt, onRetry }: BodyProps) {
  const { turns } = useThreadInfo()
  // A receipt for the whole conversation has no single model, and a turn may be unknown here; in
  // both cases the line about the model is left out.
  const model = turnId === null ? null : turns.get(turnId)?.model
  // Null has to be tested first, as `in` throws on it.
  const state = !receipt ? 'loading' : 'text' in receipt ? 'ready' : 'failed'
  return (
    <div aria-live="polite" aria-busy={!receipt} className={styles.receipt} data-audit-receipt={state}>
      {!receipt && (
        <>
          <span className="unseen">{translate('receipts.loading')}</span>
          <Skeleton shape="text" lines={3} />
        </>
      )}
      {receipt && 'problem' in receipt && (
        <>
          <p>{translate(receipt.problem)}</p>
          <Button onClick={onRetry}>{translate('action.try_again')}</Button>
        </>
      )}
      {receipt && 'text' in receipt && (
        <>
          <div>
            {model && <p data-receipt-turn-model="">{translate('receipts.turn_model', { model })}</p>}
            <small>{translate('receipts.model_source')}</small>
          </div>
          <MarkdownView text={receipt.text} />
        </>
      )}
    </div>
  )
}
