/** What the platform tells of the repositories that the Vuzez looks after. */
import {
  amount,
  count,
  flagOrFalse,
  listOfWords,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { z } from '#core/schema.ts'

/** What it can do there, in the order in which it is shown. */
export const MAINTAINER_ACTIVITIES = ['triage', 'reproduce', 'fix', 'review', 'release_prep'] as const
export type MaintainerActivity = (typeof MAINTAINER_ACTIVITIES)[number]

export const maintainerLevels = ['off', 'observe', 'act'] as const
export type MaintainerLevel = (typeof maintainerLevels)[number]

const amountOrZero = orElse(amount, 0)
const countOrNull = orNull(count)
const ownLogin = 'ridavuz-agent[bot]'

const App = record(() => ({ installed: flagOrFalse, login: orElse(words, ownLogin) }))

export const MaintainerRepository = record(() => ({
  id: someWords,
  /** "owner/name" */
  repo: someWords,
  /** Its own account at the code host. */
  app: orElse(App, { installed: false, login: ownLogin }),
  enabled: flagOrFalse,
  /** Until then it only answers requests. */
  observeUntil: wordsOrNull,
  /** Whose requests it takes. */
  allowed: listOfWords,
  levels: orElse(z.record(z.string(), orElse(z.enum(maintainerLevels), 'off')), {}),
  limit: record(() => ({
    perTicketUsd: amountOrZero,
    perDayUsd: amountOrZero,
    changedBy: wordsOrNull,
    changedAt: wordsOrNull,
  })),
  revision: count,
  spentTodayUsd: amountOrZero,
}))
export type MaintainerRepository = z.infer<typeof MaintainerRepository>

const Result = record(() => ({
  kind: z.enum(['draft_pr', 'not_reproduced']),
  number: countOrNull,
  url: wordsOrNull,
}))

const MaintainerTicket = record(() => ({
  id: someWords,
  title: wordsOrEmpty,
  issue: countOrNull,
  url: wordsOrNull,
  requestedBy: wordsOrNull,
  state: orElse(z.enum(['running', 'needs_you', 'ready', 'stopped']), 'running'),
  /** What it does now. */
  step: wordsOrNull,
  spentUsd: amountOrZero,
  limitUsd: amountOrZero,
  result: orNull(Result),
  revision: count,
}))
export type MaintainerTicket = z.infer<typeof MaintainerTicket>

/** What it would have done if it didn't only watch. */
const WouldHaveDone = record(() => ({
  id: words,
  title: wordsOrEmpty,
  why: wordsOrEmpty,
  state: orElse(z.enum(['candidate', 'dropped']), 'candidate'),
  at: wordsOrNull,
}))
export type WouldHaveDone = z.infer<typeof WouldHaveDone>

export const RepositoriesAnswer = record(() => ({
  repositories: orElse(z.array(MaintainerRepository), []),
}))

export const RepositoryAnswer = record(() => ({ repository: MaintainerRepository }))

export const TicketsAnswer = record(() => ({
  tickets: orElse(z.array(MaintainerTicket), []),
  wouldHaveDone: orElse(z.array(WouldHaveDone), []),
  spentTodayUsd: orNull(amount),
}))
