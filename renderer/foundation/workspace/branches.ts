/** What the branches of new worktrees are called. */
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'

export const DEFAULT_BRANCH_PREFIX = 'ridavuz'

const part = /^[A-Za-z0-9][A-Za-z0-9._-]*$/

export const isValidBranchPrefix = (text: string): boolean =>
  !text.includes('..') && text.split('/').every((name) => part.test(name) && !/(?:\.lock|\.)$/.test(name))

export function branchPrefix(): string {
  const chosen = readPref('branch-prefix')
  return chosen && isValidBranchPrefix(chosen) ? chosen : DEFAULT_BRANCH_PREFIX
}

export const setBranchPrefix = (text: string): void =>
  writePref('branch-prefix', text === DEFAULT_BRANCH_PREFIX ? null : text)

export function randomWorkspaceBranch(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(3))
  return `${branchPrefix()}/${[...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('')}`
}

/** Where several agents begin with the same work, each has its own. `agent` is null for the Engine's. */
export function agentBranchName(branch: string, agent: string | null, count: number): string {
  const name = branch.trim()
  if (count <= 1) return name
  const suffix = (agent ?? DEFAULT_BRANCH_PREFIX)
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
  return `${name.replace(/\/+$/, '')}-${suffix || 'agent'}`
}
