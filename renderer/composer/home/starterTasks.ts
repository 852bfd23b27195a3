/** First messages that fit the folder. */
import { translate } from '#renderer/foundation/texts/texts.ts'

const inRepository = ['review', 'tests', 'arch'] as const
const elsewhere = ['files', 'plan', 'debug'] as const

export type StarterId = `starter:${(typeof inRepository | typeof elsewhere)[number]}`

export interface StarterTask {
  id: StarterId
  title: string
  description: string
  prompt: string
  /** The branch that it is about. */
  reference?: string
}

/** `folder` is what the person calls the place. */
export function starterTasks(isRepository: boolean, branch: string | null, folder: string): StarterTask[] {
  const values = { branch: branch ?? 'HEAD', folder }
  return (isRepository ? inRepository : elsewhere).map((name) => ({
    id: `starter:${name}`,
    title: translate(`empty.starter.${name}_title`, values),
    description: translate(`empty.starter.${name}_desc`, values),
    prompt: translate(`empty.starter.${name}_prompt`, values),
    ...(name === 'review' && { reference: values.branch }),
  }))
}
