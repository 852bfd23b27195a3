/** What a person reports, as one text: for a letter, or for wherever they paste it. */
import { supportAddress } from '#core/support.ts'
import { HOST_KIND } from '#renderer/foundation/page/host.ts'

export const feedbackCategories = ['problem', 'idea', 'question'] as const
export type FeedbackCategory = (typeof feedbackCategories)[number]

export interface Feedback {
  category: FeedbackCategory
  description: string
  /** Of the application. */
  version?: string | null
  diagnostics?: string | null
}

const subjectOf = ({ category }: Feedback) =>
  category === 'problem' ? 'Ridavuz bug report' : `Ridavuz feedback (${category})`

function bodyOf({ description, version, diagnostics }: Feedback): string {
  const client = `Client: ${HOST_KIND}${version ? ` (${version})` : ''}`
  const closing = diagnostics ? `${client}\n\n--- Diagnostics ---\n${diagnostics}` : client
  return description ? `${description}\n\n${closing}` : closing
}

export const feedbackText = (feedback: Feedback): string => `${subjectOf(feedback)}\n\n${bodyOf(feedback)}`

/** Longer links don't reach every mail program whole. */
const longestLink = 4096

function linkTo(feedback: Feedback): string {
  const fields = new URLSearchParams({ subject: subjectOf(feedback), body: bodyOf(feedback) })
  return `mailto:${supportAddress}?${`${fields}`.replaceAll('+', '%20')}`
}

/** A description that is too long ends with "…", as late as it can. */
export function feedbackMailto(feedback: Feedback): string {
  const whole = linkTo(feedback)
  if (whole.length <= longestLink) return whole
  const { description } = feedback
  const startingWith = (length: number) =>
    linkTo({ ...feedback, description: `${description.slice(0, length).replace(/[\ud800-\udbff]$/, '')}…` })
  let [fits, tooLong] = [0, description.length]
  while (tooLong - fits > 1) {
    const middle = (fits + tooLong) >> 1
    if (startingWith(middle).length <= longestLink) fits = middle
    else tooLong = middle
  }
  return fits > 0 ? startingWith(fits) : linkTo({ ...feedback, description: '' })
}
