/**
 * All that pages can ask of the Engine, with what is said both ways. Each group has a file here, and the Engine answers it
 * with `answers`. Event streams and the account have no line: the host alone asks for them.
 */
import { agentLines, agentListLines } from './agentRuns.ts'
import { askLines } from './asks.ts'
import { automationLines } from './automations.ts'
import { blockLines, reviewerLines } from './autoReview.ts'
import { commandLines, extensionLines } from './commands.ts'
import { copyLines, fileRewindLines } from './copies.ts'
import { externalAgentLines } from './externalAgents.ts'
import { goalLines } from './goals.ts'
import { infoLines } from './info.ts'
import { jobLines } from './jobs.ts'
import type { Line } from './line.ts'
import { modeLines } from './modes.ts'
import { permissionLines } from './permissions.ts'
import { connectLines, providerLines } from './providers.ts'
import { settingLines } from './settings.ts'
import { signInLines } from './signIn.ts'
import { threadLines, threadListLines, threadReadLines } from './threads.ts'
import { controlLines, turnLines } from './turns.ts'
import { quotaLines, usageLines } from './usage.ts'
import { workspaceLines } from './workspace.ts'

export const engineLines = {
  ...agentLines,
  ...agentListLines,
  ...askLines,
  ...automationLines,
  ...blockLines,
  ...commandLines,
  ...connectLines,
  ...controlLines,
  ...copyLines,
  ...extensionLines,
  ...externalAgentLines,
  ...fileRewindLines,
  ...goalLines,
  ...infoLines,
  ...jobLines,
  ...modeLines,
  ...permissionLines,
  ...providerLines,
  ...quotaLines,
  ...reviewerLines,
  ...settingLines,
  ...signInLines,
  ...threadLines,
  ...threadListLines,
  ...threadReadLines,
  ...turnLines,
  ...usageLines,
  ...workspaceLines,
}

export type EngineLines = typeof engineLines
export type LineName = keyof EngineLines

export const lineOf = (name: LineName): Line => engineLines[name]
