/** How reviews are set up in the window's folder, and how they become so. What is there already is never replaced unseen. */
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { readFolderText } from '#renderer/foundation/workspace/files.ts'

export const WORKFLOW = '.github/workflows/ridavuz-review.yml'
/** People write it so as well. */
const otherWorkflow = '.github/workflows/ridavuz-review.yaml'
export const GUIDELINES = '.ridavuz/REVIEW.md'

export const REVIEW_GUIDELINES_TEMPLATE = `# Ridavuz PR Review Guidelines

This file tells \`ridavuz review\` what matters most in this repository. Reviews are advisory: a summary and comments on lines, never approvals, change requests or merges.

## Focus Areas

- Correctness, data-loss risks and unhandled error paths
- Trust boundaries, authentication, authorization and secret handling
- Concurrency hazards, resource leaks and unbounded allocations
- Breaking API, schema or configuration changes without migration notes

## Out of Scope

- Pure formatting or style preferences already enforced by linters
- Speculative refactors outside the pull request’s diff
`

const longestGuidelines = 65_536

/** As they are written; null where they say nothing or too much. */
export function checkReviewGuidelines(text: string): string | null {
  const whole = text.endsWith('\n') ? text : `${text}\n`
  const isFine = text.trim() && !text.includes('\0') && new TextEncoder().encode(whole).length <= longestGuidelines
  return isFine ? whole : null
}

/** Null: there is none. */
export type WorkflowFile = { path: string; content: string; revision: string | null } | null

/** "unreadable": something may be there, and nobody can say what. */
async function readWorkflowFile(api: EngineHost, folder: string, path: string): Promise<WorkflowFile | 'unreadable'> {
  const file = await readFolderText(api, folder, path)
  if (!file) return null
  return file.content === null ? 'unreadable' : { path, content: file.content, revision: file.revision }
}

export interface ReviewSetup {
  workflow: WorkflowFile | 'unreadable'
  guidelines: WorkflowFile | 'unreadable'
}

export async function readReviewSetup(api: EngineHost, folder: string): Promise<ReviewSetup> {
  const [first, other, guidelines] = await Promise.all(
    [WORKFLOW, otherWorkflow, GUIDELINES].map((path) => readWorkflowFile(api, folder, path)),
  )
  return { workflow: first ?? other!, guidelines: guidelines! }
}

export type InstallProblem = 'conflict' | 'write_failed'
export type InstallResult = { written: string[]; problem: InstallProblem | null }

interface Wanted {
  /** Null where one stands already. */
  workflow: string | null
  /** Null: they stay as they are. */
  guidelines: string | null
  /** The revision that these guidelines were made of; null where there were none. */
  basis: string | null
}

/** The workflow first. Where something has come there meanwhile, the Engine refuses. */
export async function installReviewWorkflow(
  api: EngineHost,
  folder: string,
  { workflow, guidelines, basis }: Wanted,
): Promise<InstallResult> {
  // Two would both review, and both be paid.
  if (workflow !== null && (await readWorkflowFile(api, folder, otherWorkflow)) !== null) {
    return { written: [], problem: 'conflict' }
  }
  const files = [
    { path: WORKFLOW, content: workflow, revision: null },
    { path: GUIDELINES, content: guidelines, revision: basis },
  ]
  const written: string[] = []
  for (const { path, content, revision } of files) {
    if (content === null) continue
    const body = { path, content, encoding: 'utf-8' as const, ...(revision && { expected_revision: revision }) }
    const { kind, answer } = await ask(api, 'PUT /v1/workspace/files', { body, expectedWorkspace: folder })
    // Whatever became of the answer, the file tells.
    const now = kind === 'refused' ? null : await readWorkflowFile(api, folder, path)
    if (now === null || now === 'unreadable' || now.content !== content) {
      return { written, problem: answer?.status === 409 ? 'conflict' : 'write_failed' }
    }
    written.push(path)
  }
  return { written, problem: null }
}
