import type { AgentView } from '#renderer/foundation/thread/types.ts'

const trackedIssue = /^https:\/\/linear\.app\/[^/]+\/issue\/([a-z]+-\d+)(?:[/?#]|$)/i

/** The shortest name that people know an issue by. */
export const issueKeyOf = ({ title, url }: NonNullable<AgentView['issue']>): string | null =>
  trackedIssue.exec(url ?? '')?.[1]?.toUpperCase() ?? (title || url)
