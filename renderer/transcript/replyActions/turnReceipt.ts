export const RECEIPT_EVENT = 'ridavuz:show-receipt'

export interface ReceiptRequest {
  threadId: string
  /** Null: of the whole conversation. */
  turnId: string | null
}

/** Opens the dialog that says what the agent did. */
export const showTurnReceipt = (threadId: string, turnId: string | null): void =>
  void dispatchEvent(new CustomEvent<ReceiptRequest>(RECEIPT_EVENT, { detail: { threadId, turnId } }))
