/** What the agent asks the person to allow, and what came of it. */
import { formatClockTime, formatOrList } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AutoReviewBlock } from '#core/engine/autoReview.ts'
import type { StandingRuleCandidate } from '#core/engine/conversation.ts'
import { ProposedRoutine, routineTool } from '#core/engine/automations.ts'
import { isRecord, read } from '#core/records/open.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { approvalDiff, approvalFiles, isOutsideWorkspace } from './approvalPaths.ts'
import { searchConsentFor, searchConsentOf } from './commands/searchConsent.ts'
import { remembered } from './identity.ts'
import { canAnswer, mayApprove } from './permissions.ts'
import { fileBaseName, normalizeToolName, type ToolInput } from './tools.ts'
import type { ApprovalCategory, ApprovalView, AutoReviewBlockView, ThreadApproval, ThreadState } from './types.ts'

/**
 * Each category carries a heading, an effect and the words for a row that needs the person. The
 * double Record makes the compiler demand all three for every category, so a new one can't be
 * added without its texts, and callQuestion can look them up without a fallback.
 */
const texts: Record<ApprovalCategory, Record<'heading' | 'effect' | 'needs', TextKey>> = {
  command: {
    heading: 'approval.heading.command',
    effect: 'ApprovalEffectRunsCommand',
    needs: 'needs.approve_command',
  },
  file: { heading: 'approval.heading.file', effect: 'ApprovalEffectChangesFiles', needs: 'needs.approve_file' },
  web: { heading: 'approval.heading.web', effect: 'ApprovalEffectUsesNetwork', needs: 'needs.approve_web' },
  agent: { heading: 'approval.heading.agent', effect: 'ApprovalEffectStartsAgent', needs: 'needs.approve_agent' },
  routine: {
    heading: 'approval.heading.routine',
    effect: 'ApprovalEffectStartsRoutine',
    needs: 'needs.approve_routine',
  },
  app: { heading: 'approval.heading.app', effect: 'ApprovalEffectConnectedApp', needs: 'needs.approve_app' },
  other: { heading: 'approval.heading.other', effect: 'ApprovalEffectUnclassified', needs: 'needs.approve' },
}

/**
 * These lists are compared exactly, and with the name that normalizeToolName gives, so an entry
 * must be spelled in that normalized form to match.
 */
const commandTools = ['exec_shell', 'exec_shell_interact', 'task_shell_start', 'run_tests', 'run_verifiers']
const fileTools = ['write_file', 'edit_file', 'apply_patch', 'fim_edit']
const webTools = ['fetch_url', 'web_search', 'web.run', 'web_run', 'web.fetch', 'web_fetch']

/**
 * The first test that fits decides, so their order is part of the rule. The input goes along
 * because normalizeToolName may use it; callers that know only the tool leave it out, and input
 * that isn't a record counts as absent.
 */
export function approvalCategory(toolName: string, input?: unknown): ApprovalCategory {
  const name = normalizeToolName(toolName, isRecord(input) ? input : undefined)
  // First, because other programs name their tools as they like: "mcp_credit_pay" edits nothing.
  if (name.startsWith('mcp_')) return 'app'
  // Stands before the pattern for files, so that a routine can't be taken for a change of files by
  // the spelling of its name.
  if (name === routineTool) return 'routine'
  if (commandTools.includes(name)) return 'command'
  // The pattern looks anywhere in the name and ignores case, so a tool missing from the list, such
  // as "MultiEdit", still counts as a change of files. It runs before the tests for web and
  // agents: a name like "agents/editor" becomes "file", not "agent".
  if (fileTools.includes(name) || /patch|write|edit/i.test(name)) return 'file'
  if (webTools.includes(name)) return 'web'
  return name === 'agent' || name === 'spawn_agent' || name.startsWith('agents/') ? 'agent' : 'other'
}

/** Where only the tool is known. */
export const approvalHeading = (toolName: string): string => translate(texts[approvalCategory(toolName)].heading)

/** What a tool does, where the program knows that. */
export function toolEffect(toolName: string): string | null {
  // Connected apps and unclassified tools get null, since their general texts would say nothing
  // about what the tool does. callQuestion does show those texts, because a question always needs
  // an effect.
  const category = approvalCategory(toolName)
  return category === 'app' || category === 'other' ? null : translate(texts[category].effect)
}

/** With the call's input where no other field shows it: nobody should allow what they can't see. */
export function approvalView(
  state: ThreadState,
  approval: ThreadApproval,
  answers: boolean = canAnswer(state),
): ApprovalView {
  // Without a conversation id nobody shares the thread yet, so the people are withheld.
  // callQuestion takes any non-null value as a shared conversation, which removes the choices that
  // reach beyond the one call.
  const people = state.conversationId === null ? null : state.people
  return searchConsentFor(state, approval)
    ? consentQuestion(approval, answers)
    : callQuestion(approval, answers, state.workspace, people)
}

/** What any question has, whatever it is about. */
const commonFields = (approval: ThreadApproval, answers: boolean) => ({
  id: approval.id,
  state: approval.state,
  summary: approval.summary || approval.description || null,
  intent: approval.intent,
  status: approvalStatusText(approval),
  sending: approval.sending !== null,
  agentKey: approval.agentId,
  toolCallId: approval.toolCallId,
  answerable: answers && approval.state === 'waiting',
})

/** `people` are those of a shared conversation. */
const callQuestion = remembered(
  (
    approval: ThreadApproval,
    answers: boolean,
    workspace: string | null,
    people: ThreadState['people'] | null,
  ): ApprovalView => {
    // Input of any other shape becomes an empty record, so that the property reads below can't
    // throw.
    const input = isRecord(approval.input) ? approval.input : {}
    // The category decides which fields are filled: files and diff only for "file", the command
    // only for "command", the routine only for "routine". The others stay null, and isHidden
    // relies on that.
    const category = approvalCategory(approval.toolName, input)
    const files = category === 'file' ? approvalFiles(input) : []
    // Joining no files gives an empty string, which becomes null; "a.ts" and "b.ts" give "a.ts,
    // b.ts".
    const path = files.join(', ') || null
    const diff = category === 'file' ? approvalDiff(input, path) : null
    const command = category === 'command' && typeof input.command === 'string' ? input.command : null
    // One file outside is enough to mark the whole call, and with it to rule out a standing rule.
    const outsideWorkspace = files.some((file) => isOutsideWorkspace(file, workspace))
    // Pages and agents stand in the summary.
    const routine = category === 'routine' ? read(ProposedRoutine, input) : null
    // True when no field of its own shows what the call would do. An "mcp_" tool has neither
    // command, path, diff nor routine, so its raw input is added to the view; exec_shell with the
    // command "ls" is already told. A routine that can't be read falls back to its raw input in
    // the same way.
    const isHidden = (command ?? path ?? diff ?? routine) === null && category !== 'web' && category !== 'agent'
    const rule = rulePreview(approval.standingRuleCandidates)
    // Where this is false, canSaveRule is false and ruleBlock is null. Where it is true, a rule
    // can either be saved or ruleBlock gives the reason why there is none.
    const mayKeepRules = !people && !outsideWorkspace
    const approvers = people ? approversAmong(people) : []
    return {
      ...commonFields(approval, answers),
      category,
      heading: translate(texts[category].heading),
      effect: translate(texts[category].effect),
      needs: translate(texts[category].needs),
      command,
      path,
      diff,
      outsideWorkspace,
      workspaceName: workspace && fileBaseName(workspace),
      canSaveRule: mayKeepRules && rule !== null,
      rulePreview: rule,
      ruleBlock: mayKeepRules && rule === null ? ruleBlockOf(approval, input) : null,
      rememberScope: approval.rememberScope,
      approvers: approvers.length ? translate('approval.for', { names: formatOrList(approvers) }) : null,
      // Each routine is another one: nobody allows those that they haven't seen.
      options: people || routine ? ['allow', 'deny'] : ['allow', 'allow_conversation', 'deny'],
      ...(routine && { routine }),
      ...(isHidden && { input }),
    }
  },
)

/** Whether another company may carry out a search, and which. */
const consentQuestion = remembered(
  (approval: ThreadApproval, answers: boolean): ApprovalView => ({
    ...commonFields(approval, answers),
    category: 'web',
    heading: translate('search_consent.title'),
    effect: translate(texts.web.effect),
    needs: translate(texts.web.needs),
    command: null,
    path: null,
    diff: null,
    outsideWorkspace: false,
    workspaceName: null,
    canSaveRule: false,
    rulePreview: null,
    ruleBlock: null,
    rememberScope: null,
    approvers: null,
    options: ['allow', 'deny'],
    searchConsent: searchConsentOf(approval.input)!,
  }),
)

/** What would be allowed for good: "npm test, npm run *". */
export function rulePreview(candidates: readonly StandingRuleCandidate[]): string | null {
  // The command goes before the path, and the path before the tool's name. A command "npm test"
  // marked exact stays as it is, while "npm run" without the mark becomes "npm run *", since it
  // then stands for whatever begins that way.
  const rules = candidates.map(({ tool, command, command_exact, path }) =>
    command ? (command_exact ? command : `${command} *`) : path || tool,
  )
  // No candidates join to an empty string, returned as null: callQuestion reads null as "no rule
  // can be offered".
  return rules.join(', ') || null
}

/**
 * Asked only when there are no candidates. That a subagent asked comes first, whatever the tool.
 * The file tools here are fewer than those of the category: fim_edit is a "file" there but a
 * "kind" here.
 */
function ruleBlockOf({ agentId, toolName }: ThreadApproval, input: ToolInput): ApprovalView['ruleBlock'] {
  if (agentId) return 'subagent'
  const name = normalizeToolName(toolName, input)
  if (name === 'exec_shell') return 'command'
  return ['write_file', 'edit_file', 'apply_patch'].includes(name) ? 'file' : 'kind'
}

const approversAmong = (people: ThreadState['people']) =>
  [...people.values()].filter(({ role }) => mayApprove(role)).map(({ name }) => name)

/** Who can answer in a shared conversation, by name. */
export const approversOf = ({ people }: ThreadState): string[] => approversAmong(people)

/**
 * Builds the text's key from parts, so every combination needs an entry in the locale. Allowed by
 * a named person for the conversation gives "approval.allowed_by_conversation"; allowed without a
 * name for the workspace gives "approval.allowed_repo".
 */
export function approvalStatusText(approval: ThreadApproval): string | null {
  const { state, remember, rememberScope, decidedBy, refused, refusedBy } = approval
  const values = { time: formatClockTime(approval.decidedAt), name: decidedBy?.name ?? '' }
  const by = decidedBy ? '_by' : ''
  if (state === 'allowed') {
    // The workspace is tested first because remember can be set along with it, and would otherwise
    // claim the narrower scope.
    const scope = rememberScope === 'workspace' ? '_repo' : remember ? '_conversation' : ''
    return translate(`approval.allowed${by}${scope}`, values)
  }
  if (state === 'denied') return translate(`approval.denied${by}`, values)
  if (state === 'timed_out') return translate('approval.timed_out')
  // What remains is waiting or closed. Only a refused answer has something to tell there; one that
  // is merely waiting or was cancelled gets null.
  if (!refused) return null
  return refusedBy
    ? translate('approval.already_answered_by', { name: refusedBy.name })
    : translate('approval.already_answered')
}

/** The calls that the automatic reviewer stopped. */
export const autoReviewBlockViews = (state: ThreadState, isOwner: boolean): AutoReviewBlockView[] =>
  state.autoReviewBlocks.map((block) => {
    const { receipt_id, call_digest } = block
    // An approval under way may be noted under either id, so both are looked up.
    const approving = state.autoReviewApproving.has(receipt_id) || state.autoReviewApproving.has(call_digest)
    return blockView(block, isOwner, approving)
  })

const blockView = remembered((block: AutoReviewBlock, isOwner: boolean, approving: boolean): AutoReviewBlockView => {
  // The receipt names the block if there is one, else the digest. With both empty the target is an
  // empty string, and canApprove turns false because nothing could be addressed.
  const target = block.receipt_id || block.call_digest
  return {
    receiptId: block.receipt_id,
    callDigest: block.call_digest,
    toolId: block.tool_id,
    toolName: block.tool_name,
    actionSummary: block.action_summary,
    rule: block.rule ?? null,
    reason: block.reason,
    gate: block.gate,
    verdict: block.verdict,
    approved: block.approved,
    approvable: block.approvable,
    approving,
    canApprove: isOwner && block.approvable && !block.approved && target !== '',
    target,
  }
})
