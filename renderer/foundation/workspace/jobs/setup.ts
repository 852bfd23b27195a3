/** Runs the commands that make a worktree ready, one after the other. */
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import {
  clearJobIntent,
  clearSettledJobIntent,
  withJobIntentLock,
} from '#renderer/foundation/workspace/marks/jobIntents.ts'
import { isRetryableJobFailure, newJobOperationKey, runJobOperation } from './operations.ts'

export interface SetupRun {
  host: EngineHost
  storeId: string
  threadId: string
  workspace: string
  env: Readonly<Record<string, string>>
  commands: readonly string[]
  /** Whoever asked is still there. */
  isAlive(): boolean
  /** And person, folder and Engine are the same. */
  isSameScope(): boolean
  /** What the person reads when something else is under way in the folder. */
  recoveryMessage: string
  execute?: typeof runJobOperation
}

export type SetupRunResult =
  | { kind: 'ok' }
  | { kind: 'cancelled' }
  /** It may have run, or still run. */
  | { kind: 'unconfirmed'; jobId: string | null }
  | { kind: 'refused'; message: string }
  | { kind: 'failed'; log: string }

const longestMs = 600_000
const longestLog = 4000

/**
 * Stops at the first result other than 'ok' and hands it on, so no later command runs after one
 * that went wrong. An empty list is 'ok'.
 */
export async function runSetupCommands({ commands, ...run }: SetupRun): Promise<SetupRunResult> {
  for (const command of commands) {
    const result = await runOne(run, command)
    if (result.kind !== 'ok') return result
  }
  return { kind: 'ok' }
}

async function runOne(run: Omit<SetupRun, 'commands'>, command: string): Promise<SetupRunResult> {
  const { host, storeId, threadId, workspace, env, isAlive, isSameScope, execute = runJobOperation } = run
  const mayRun = () => isAlive() && isSameScope()
  // Each command gets a fresh key, since a key stands for one request, command included.
  const intent = { key: newJobOperationKey(), threadId, workspace, purpose: 'setup' } as const
  const told = await withJobIntentLock(storeId, intent, async (bind) => {
    // The mark is set by now though nothing was sent: it must go here, or it would keep the next
    // setup out of the folder.
    if (!mayRun()) {
      await clearJobIntent(storeId, intent)
      return null
    }
    const result = await execute(host, threadId, command, {
      ...{ env, timeoutMs: longestMs, purpose: intent.purpose, operationKey: intent.key, storeId, workspace },
      // Asked again right before sending. On false runJobOperation fails without an operation,
      // which counts as settled, so the mark goes below.
      onBinding: async (fingerprint) => mayRun() && bind(fingerprint),
    })
    // An unclear end leaves the mark in place, and reconcileJobIntent can ask by its key later.
    await clearSettledJobIntent(storeId, intent, result)
    return result
  })
  // Comes before any look at the result, so 'cancelled' can also stand for a command that has run.
  if (!isAlive()) return { kind: 'cancelled' }
  if (!isSameScope()) return { kind: 'unconfirmed', jobId: null }
  if (!told.started) return { kind: 'refused', message: run.recoveryMessage }
  const result = told.value
  if (!result) return { kind: 'cancelled' }
  if (!result.ok) {
    if (isRetryableJobFailure(result)) return { kind: 'unconfirmed', jobId: result.operation?.job_id ?? null }
    return { kind: 'refused', message: result.message }
  }
  const { status, exitCode, stdout, stderr } = result.value
  if (status === 'Completed' && exitCode === 0) return { kind: 'ok' }
  // Cut from the front after trimming: of 5000 characters the first 1000 go, and the end, with
  // stderr last, stays.
  return { kind: 'failed', log: `${stdout}\n${stderr}`.trim().slice(-longestLog) }
}
