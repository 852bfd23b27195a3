/** The one line, file or passage that the person wants to say something about at once. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from '#renderer/shell/stores/hook.ts'

export interface ReviewFeedbackRequest {
  path: string
  /** Null for the whole file. */
  line: number | null
  text: string
  /** What of it is selected; empty when nothing is. */
  selection: string
}

const Request = createStore(() => ({ request: null as ReviewFeedbackRequest | null }))

/** The dialog opens for the conversation that is open. */
export const openReviewFeedback = (request: ReviewFeedbackRequest): void =>
  Request.setState({ request: { ...request } })
export const closeReviewFeedback = (): void => Request.setState({ request: null })
export const isReviewFeedbackOpen = (request: ReviewFeedbackRequest): boolean => Request.getState().request === request

const useRequest = hookOf(Request)
export const useReviewFeedbackRequest = (): ReviewFeedbackRequest | null => useRequest(({ request }) => request)
