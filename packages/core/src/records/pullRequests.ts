/** Pull requests as the code host tells them. */
import { z } from '#core/schema.ts'
import { text } from './fields.ts'

export const PullRequestCursor = z.string().regex(/^[A-Za-z0-9+/=:_-]{1,512}$/)

const Force = z.boolean().optional()

/** `force` asks the code host again, whatever the host still knows. */
export const PullRequestListOptions = z.strictObject({ after: PullRequestCursor.nullable().optional(), force: Force })
export type PullRequestListOptions = z.infer<typeof PullRequestListOptions>

export const PullRequestDetailOptions = z.strictObject({ force: Force })
export type PullRequestDetailOptions = z.infer<typeof PullRequestDetailOptions>

/** What the person typed: a number or an address. */
export const PullRequestReference = text(1, 512)

export interface CheckSummary {
  state: 'passing' | 'failing' | 'pending' | 'unknown' | 'none'
  passed: number
  failed: number
  pending: number
  unknown: number
  total: number
}

export interface PullRequestSummary {
  /** "owner/name"; in lists of an account. */
  repo?: string
  number: number
  title: string
  url: string | null
  draft: boolean
  author: string | null
  head: string | null
  crossRepository: boolean | null
  headOwner: string | null
  headSha: string | null
  base: string | null
  review: 'approved' | 'changes_requested' | 'review_required' | 'none'
  updatedAt: string | null
  /** Who is asked to review. */
  requested: string[]
  checks: CheckSummary
}

export interface PullRequestPage {
  total: number | null
  hasNextPage: boolean
  endCursor: string | null
}

export interface PullRequestList {
  /** The name under which the person is signed in at the code host. */
  viewer: string | null
  /** "owner/name"; in lists of a repository. */
  repo?: string | null
  pullRequests: PullRequestSummary[]
  page: PullRequestPage
  /** Something is missing: an organization wants its own sign-in, or the answer was cut. */
  warning: 'saml' | 'partial' | null
}

export interface CheckEntry {
  name: string
  workflow: string
  verdict: 'passed' | 'failed' | 'pending' | 'stale' | 'unknown'
  url: string | null
}

export interface PullRequestChecks {
  mergeable: string | null
  mergeState: string | null
  headSha: string | null
  /** Null when the code host reports none at all. */
  checks: CheckEntry[] | null
  summary: CheckSummary
}

/** Why the code host gave no answer. */
export type GhProblem =
  { kind: 'missing' | 'signed_out' | 'not_github' | 'timeout' | 'refused' } | { kind: 'unavailable'; message: string }

export type GhAnswer<Value> = { ok: true; value: Value } | { ok: false; problem: GhProblem }

export type PullRequestLookup =
  | {
      kind: 'found'
      number: number
      title: string
      url: string
      state: string
      /** The head branch. */
      branch: string
      crossRepository: boolean
      /** The path of a worktree that shows it already. */
      worktree: string | null
      /** A local branch of that name exists. */
      local: boolean
      /** It lacks commits of the pull request. */
      isBehind: boolean
      remote: string | null
    }
  | { kind: 'invalid' }
  | { kind: 'unavailable'; message: string }
