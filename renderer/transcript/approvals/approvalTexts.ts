/** What an approval shows of the call that it is about: no secret, and nothing that reads otherwise than it runs. */
import { redactCredentials, redactNamedValue } from '#renderer/content/display/redact.ts'
import { redactCommand } from '#renderer/content/display/redactCommand.ts'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { parametersText, shownText } from '#renderer/transcript/toolFacts/toolFacts.ts'

/** Until it is decided, nothing that would run may pass for a secret. */
export const withoutSecrets = (command: string, { state }: ApprovalView): string =>
  state === 'waiting' ? redactCommand(command) : redactCredentials(command)

export const approvalCommand = (approval: ApprovalView): string =>
  spelledOut(withoutSecrets(approval.command ?? '', approval).trim())

/** Tools of other programs run commands too, under a name of their choice. */
function inputText(approval: ApprovalView, input: object): string {
  const hide = (name: string, value: string) =>
    /command|cmd|script/i.test(name) ? withoutSecrets(value, approval) : redactNamedValue(name, value)
  return spelledOut(parametersText(input, hide))
}

export const approvalSubject = (approval: ApprovalView): string | null =>
  approvalCommand(approval) || shownText(approval.path || approval.summary || approval.intent || '') || null

/** What the call was given stands at the end, where nothing else tells it. */
export function approvalDetailsText(approval: ApprovalView): string | null {
  const { summary, diff, intent, input } = approval
  const shown = (part: string | null) => shownText(part?.trim() ?? '')
  const command = approvalCommand(approval)
  const parts = [shown(summary), command && `$ ${command}`, shown(diff), shown(intent)]
  if (input && Object.keys(input).length) parts.push(inputText(approval, input))
  return [...new Set(parts.filter(Boolean))].join('\n') || null
}

export const hasApprovalDetails = ({ summary, command, diff, intent, input }: ApprovalView): boolean =>
  [summary, command, diff, intent].some((part) => part?.trim()) || Object.keys(input ?? {}).length > 0

export function outsideText({ outsideWorkspace, workspaceName: repo }: ApprovalView): string | null {
  if (!outsideWorkspace) return null
  return repo ? translate('approval.verb.file_outside', { repo }) : translate('approval.verb.file_outside_repo')
}

export const bandVerb = (approval: ApprovalView): string =>
  (approval.category === 'file' && outsideText(approval)) || translate(`approval.verb.${approval.category}`)

/** The rule that "always" would save. */
export const savedRuleText = ({ canSaveRule, rulePreview }: ApprovalView): string | null =>
  canSaveRule && rulePreview
    ? translate('approval.scope.repo_saves', { rule: spelledOut(redactCommand(rulePreview)) })
    : null

/** What "always" would save, or why it can't be chosen. */
export function repoScopeText(approval: ApprovalView): string {
  const { outsideWorkspace, workspaceName, ruleBlock } = approval
  const rule = savedRuleText(approval)
  if (rule) return rule
  if (!outsideWorkspace) return translate(`approval.scope.repo_unavailable_${ruleBlock ?? 'kind'}`)
  return translate('approval.scope.repo_unavailable_outside', {
    repo: workspaceName ?? translate('approval.this_repo'),
  })
}

export function diffLineKind(line: string): 'hunk' | 'meta' | 'add' | 'del' | undefined {
  if (line.startsWith('@@')) return 'hunk'
  if (/^(?:\+\+\+|---|diff --git)/.test(line)) return 'meta'
  if (line.startsWith('+')) return 'add'
  return line.startsWith('-') ? 'del' : undefined
}
