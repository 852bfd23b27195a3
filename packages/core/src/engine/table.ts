/**
 * All that pages can ask of the Engine, with what is said both ways. Each group has a file here, and the Engine answers it
 * with `answers`. Event streams and the account have no line: the host alone asks for them.
 */
import { agentMailLines } from './agentMail.ts'
import { agentRunLines, memberLines } from './agentRuns.ts'
import { artifactLines } from './artifacts.ts'
import { approvalListLines, askLines } from './asks.ts'
import { automationLines, taskLines } from './automations.ts'
import { blockLines, reviewerLines } from './autoReview.ts'
import { commandLines, extensionLines } from './commands.ts'
import { computerLines } from './computer.ts'
import { connectorLines } from './connectors.ts'
import { copyLines, fileRewindLines } from './copies.ts'
import { externalAgentLines } from './externalAgents.ts'
import { changeLines, gitLines, receiptLines, worktreeLines } from './git.ts'
import {
  fleetBoardLines,
  fleetEventLines,
  fleetRunLines,
  fleetWorkerLines,
  savedSessionLines,
  terminalSessionLines,
} from './fleet.ts'
import { goalLines } from './goals.ts'
import { hookLines } from './hooks.ts'
import { infoLines } from './info.ts'
import { jobLines, operationLines } from './jobs.ts'
import type { Line } from './line.ts'
import { memoryLines } from './memory.ts'
import { modeLines } from './modes.ts'
import { osselLines } from './ossels.ts'
import { permissionLines } from './permissions.ts'
import { placementLines } from './placements.ts'
import { planLines } from './plan.ts'
import { featureLines, marketplaceLines, pluginIndexLines, pluginLines } from './plugins.ts'
import { profileLines } from './profiles.ts'
import { connectLines, providerLines } from './providers.ts'
import { settingLines } from './settings.ts'
import { signInLines } from './signIn.ts'
import { skillLines, standingLines } from './skills.ts'
import { terminalLines } from './terminals.ts'
import { threadLines, threadListLines, threadReadLines } from './threads.ts'
import { asideLines, controlLines, turnLines } from './turns.ts'
import { quotaLines, usageLines } from './usage.ts'
import { voiceLines } from './voice.ts'
import { workerPoolLines } from './workerPools.ts'
import { workspaceLines } from './workspace.ts'

/**
 * Keys are method and path in one string, and they must differ across all groups: with a repeated
 * key the later spread silently replaces the earlier, in the value and in the type. As long as
 * they differ, order has no effect. 'GET /v1/apps/plugins/catalog' and 'GET
 * /v1/apps/plugins/{name}' are two keys, so both stay, though the path of the first also fits the
 * pattern of the second. A new group has to be imported and spread here, or its names aren't part
 * of `LineName`.
 */
export const engineLines = {
  ...agentMailLines,
  ...agentRunLines,
  ...approvalListLines,
  ...artifactLines,
  ...asideLines,
  ...askLines,
  ...automationLines,
  ...blockLines,
  ...changeLines,
  ...commandLines,
  ...computerLines,
  ...connectLines,
  ...connectorLines,
  ...controlLines,
  ...copyLines,
  ...extensionLines,
  ...externalAgentLines,
  ...featureLines,
  ...fileRewindLines,
  ...fleetBoardLines,
  ...fleetEventLines,
  ...fleetRunLines,
  ...fleetWorkerLines,
  ...gitLines,
  ...goalLines,
  ...hookLines,
  ...infoLines,
  ...jobLines,
  ...marketplaceLines,
  ...memberLines,
  ...memoryLines,
  ...modeLines,
  ...operationLines,
  ...osselLines,
  ...permissionLines,
  ...placementLines,
  ...planLines,
  ...pluginIndexLines,
  ...pluginLines,
  ...profileLines,
  ...providerLines,
  ...quotaLines,
  ...receiptLines,
  ...reviewerLines,
  ...savedSessionLines,
  ...settingLines,
  ...signInLines,
  ...skillLines,
  ...standingLines,
  ...taskLines,
  ...terminalLines,
  ...terminalSessionLines,
  ...threadLines,
  ...threadListLines,
  ...threadReadLines,
  ...turnLines,
  ...usageLines,
  ...voiceLines,
  ...workerPoolLines,
  ...workspaceLines,
  ...worktreeLines,
}

/**
 * Taken from the value, so that each line keeps its own query, body and answer. Annotating
 * `engineLines` with a general type would lose them.
 */
export type EngineLines = typeof engineLines
/**
 * The union of the exact keys. It works because the groups use `satisfies Lines`, which checks
 * them without widening their keys. A misspelt route is thus a type error.
 */
export type LineName = keyof EngineLines

/**
 * Gives up the exact type of the line for the common `Line`, for code that handles any of them
 * alike. Index `EngineLines` where the exact body or answer matters. The name isn't checked at run
 * time: a string cast to `LineName` that is no key gives undefined.
 */
export const lineOf = (name: LineName): Line => engineLines[name]
