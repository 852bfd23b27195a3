/** The file by which a repository has its pull requests reviewed. */
import { version } from '#core/version.ts'
import { checkReviewWorkflow } from './contract.ts'
import { checkReviewModel, isTriggerPhrase, type ModelProblem, type ReviewProvider } from './providers.ts'

/**
 * What the builder needs, as the person typed it: model and mention are trimmed and checked during
 * the build, not before.
 */
export interface ReviewWorkflowConfig {
  /** "owner/name" of the action that reviews. */
  action: string
  provider: ReviewProvider
  /**
   * May be empty if the provider has a default model.
   */
  model: string
  triggerPhrase: string
}

export interface BuiltWorkflow {
  /**
   * The whole file, ready to be written.
   */
  yaml: string
  /**
   * The name of the secret, never its value. It is handed back so that the person can be told what
   * to add to the repository.
   */
  secret: string
}

export type WorkflowProblem = ModelProblem | 'invalid_trigger_phrase' | 'contract_violation'

/**
 * False for a pull request from a fork. It decides both whether a pull_request event starts a
 * review and whether a comment on the diff gets the key.
 */
const sameRepository = 'github.event.pull_request.head.repo.full_name == github.repository'
/** Each review is paid by the repository's key, so not everybody may ask for one. */
const mayAsk = 'contains(fromJSON(\'["OWNER","MEMBER","COLLABORATOR"]\'), github.event.comment.author_association)'
/**
 * Pasted into the steps of both jobs. The spaces at the start are part of the YAML and must match
 * the depth of the steps.
 */
const setup = `      - uses: actions/setup-node@949feb2413d6458794dcd2491c4babbbce0c15c1
        with:
          node-version: '22'`
/**
 * The backslashes keep JavaScript from filling these in, so GitHub does it when the workflow runs.
 * Upload and download use the same text, which is how publish finds the findings of its own run.
 */
const run = `\${{ github.run_id }}-\${{ github.run_attempt }}`
/**
 * Starts with a line break and ends without one, so it has to be attached directly to the end of
 * the step before it. The path is given as a bare expression and gets its braces here.
 */
const upload = (condition: string, name: string, path: string, days: number) => `
      - uses: actions/upload-artifact@cf430e030ddbb5b0abf93d22962f4752f3646cd9
        if: ${condition}
        with:
          name: ridavuz-${name}-${run}
          path: \${{ ${path} }}
          retention-days: ${days}
          if-no-files-found: error`

/**
 * Checks the model, then the mention, and returns the first problem found. Only values that passed
 * are placed between the single quotes of the YAML: a quote in either would end the string early
 * and change the file's structure.
 */
export function buildReviewWorkflow(config: ReviewWorkflowConfig): BuiltWorkflow | { error: WorkflowProblem } {
  const { action, provider } = config
  const checked = checkReviewModel(provider, config.model)
  if ('error' in checked) return checked
  const phrase = config.triggerPhrase.trim()
  if (!isTriggerPhrase(phrase)) return { error: 'invalid_trigger_phrase' }
  const { secret } = provider
  // Both uses of the action and its version input share this tag, so review and publish run from
  // the same release: version 1.2.0 would give v1.2.0.
  const tag = `v${version}`

  // Splits the work so that no job has both the provider's key and the right to write. The review
  // job holds the key, may only read and leaves its findings as an artifact; publish downloads
  // them and may write to pull requests, but gets no key. Runs for one pull request share a
  // concurrency group and don't cancel the one in progress. The key's expression gives an empty
  // text when its condition fails, for instance for a comment on the diff of a fork's pull
  // request.
  const yaml = `name: Ridavuz PR Review
on:
  pull_request:
    types: [opened, synchronize, reopened, ready_for_review]
  issue_comment:
    types: [created]
  pull_request_review_comment:
    types: [created]
  workflow_dispatch:
    inputs:
      pr-number:
        description: Pull request number
        required: true
        type: string
permissions: {}
concurrency:
  group: ridavuz-review-\${{ github.event.pull_request.number || github.event.issue.number || inputs.pr-number }}
  cancel-in-progress: false
jobs:
  review:
    if: >-
      (github.event_name == 'workflow_dispatch') ||
      (github.event_name == 'pull_request' && !github.event.pull_request.draft && ${sameRepository}) ||
      ((github.event_name == 'issue_comment' || github.event_name == 'pull_request_review_comment') &&
       (github.event.issue.pull_request || github.event.pull_request) &&
       github.event.comment.user.type == 'User' && ${mayAsk} &&
       contains(github.event.comment.body, '${phrase}'))
    runs-on: ubuntu-latest
    timeout-minutes: 25
    permissions:
      contents: read
      pull-requests: read
    outputs:
      findings: \${{ steps.review.outputs.findings }}
    steps:
${setup}
      - uses: ${action}@${tag}
        id: review
        with:
          version: '${tag}'
          provider: '${provider.id}'
          model: '${checked.model}'
          reasoning-effort: 'off'
          max-output-tokens: '16384'
          pr-number: \${{ inputs.pr-number }}
          trigger-phrase: '${phrase}'
          allow-forks: 'true'
          post: 'false'
        env:
          ${secret}: \${{ (github.event_name == 'workflow_dispatch' || github.event_name == 'issue_comment' || ${sameRepository}) && secrets.${secret} || '' }}${upload("steps.review.outputs.findings != ''", 'findings', 'steps.review.outputs.findings', 1)}${upload("always() && steps.review.outputs.receipt != ''", 'review-receipt', 'steps.review.outputs.receipt', 14)}
  publish:
    needs: review
    if: needs.review.outputs.findings != ''
    runs-on: ubuntu-latest
    timeout-minutes: 10
    permissions:
      contents: read
      pull-requests: write
    steps:
${setup}
      - uses: actions/download-artifact@37930b1c2abaa49bbe596cd826c3c89aef350131
        with:
          name: ridavuz-findings-${run}
          path: findings
      - uses: ${action}/scripts/github-action/publish@${tag}
        id: publish
        with:
          findings: findings/findings.json
          pr-number: \${{ inputs.pr-number }}
          trigger-phrase: '${phrase}'
          allow-forks: 'true'${upload("always() && steps.publish.outputs.receipt != ''", 'publication-receipt', 'steps.publish.outputs.receipt', 14)}
`
  // The finished text is checked once more as a whole, since values that are fine alone can still
  // break the contract, as the model 'auto-approve' does.
  return checkReviewWorkflow(yaml, action).length > 0 ? { error: 'contract_violation' } : { yaml, secret }
}
