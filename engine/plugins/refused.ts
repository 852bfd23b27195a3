import type { Answer } from '#engine/http/route.ts'

/** Ends work that has many steps, with what the caller gets. */
export class Refused extends Error {
  readonly answer: Answer<never>
  constructor(answer: Answer<never>) {
    super('refused')
    this.answer = answer
  }
}

/** What was thrown, if it is an answer. */
export const answered = (error: unknown): Answer<never> => {
  if (error instanceof Refused) return error.answer
  throw error
}
