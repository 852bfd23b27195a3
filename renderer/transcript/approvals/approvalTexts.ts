/** What an approval shows of the call that it is about: no secret, and nothing that reads otherwise than it runs. */
import { redactCredentials, redactNamedValue } from '#core/secrets/credentials.ts'
import { redactCommand } from '#renderer/content/display/redactCommand.ts'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { describeRrule } from '#renderer/foundation/schedule/schedules.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { parametersText } from '#renderer/transcript/toolFacts/toolFacts.ts'

/** Until it is decided, nothing that would run may pass for a secret. */
export const withoutSecrets = (command: string, { state }: ApprovalView): string =>
  state === 'waiting' ? redactCommand(command) : redactCredentials(command)

export const approvalCommand = (approval: ApprovalView): string =>
  spelledOut(withoutSecrets(approval.command ?? '', approval).trim())

/**
 * Without a command, the person decides by these words: where something is written, and what. A file can run later and is
 * read in ways that nobody here knows, so until then they stand there whole. A secret on one's own screen is the lesser
 * harm.
 */
export const approvalWords = (words: string, { state, command }: ApprovalView): string =>
  spelledOut(state === 'waiting' && !command ? words : redactCredentials(words), true)

/** Tools of other programs run commands and write files too, under names of their choice. */
function inputText(approval: ApprovalView, input: object): string {
  const hide = (name: string, value: string) => {
    if (/command|cmd|script/i.test(name)) return withoutSecrets(value, approval)
    return approval.state === 'waiting' ? redactNamedValue(name, '') || value : redactNamedValue(name, value)
  }
  return spelledOut(parametersText(input, hide))
}

const routineSubject = ({ routine }: ApprovalView) =>
  routine && translate('common.pair', { a: spelledOut(routine.name), b: describeRrule(routine.rrule) })

export const approvalSubject = (approval: ApprovalView): string | null =>
  routineSubject(approval) ||
  approvalCommand(approval) ||
  approvalWords(approval.path || approval.summary || approval.intent || '', approval) ||
  null

/** "Run npm test" says no more than the command below it, and of a long one it would push the end out of sight. */
const onlyNames = (summary: string | null, command: string) => summary?.trim().replace(/^\S+\s+/, '') === command

/** What the call was given stands at the end, where nothing else tells it. */
export function approvalDetailsText(approval: ApprovalView): string | null {
  const { summary, path, diff, intent, input } = approval
  const command = approval.command?.trim()
  const shown = (part: string | null) => approvalWords(part?.trim() ?? '', approval)
  const parts = command
    ? [onlyNames(summary, command) ? '' : shown(summary), `$ ${approvalCommand(approval)}`]
    : [shown(summary), path && !summary?.includes(path) && shown(path)]
  // Behind the text of a file, anything else would read as its last line.
  parts.push(shown(intent), shown(diff))
  if (input && isToldByDetails(approval)) parts.push(inputText(approval, input))
  return [...new Set(parts.filter(Boolean))].join('\n') || null
}

/** Only the details show what the call was given. */
export const isToldByDetails = ({ input }: ApprovalView): boolean => Object.keys(input ?? {}).length > 0

export function hasApprovalDetails(approval: ApprovalView): boolean {
  const { summary, command, path, diff, intent, routine } = approval
  if (routine) return true
  return [summary, command, path, diff, intent].some((part) => part?.trim()) || isToldByDetails(approval)
}

export function outsideText({ outsideWorkspace, workspaceName: repo }: ApprovalView): string | null {
  if (!outsideWorkspace) return null
  return repo ? translate('approval.verb.file_outside', { repo }) : translate('approval.verb.file_outside_repo')
}

export const bandVerb = (approval: ApprovalView): string =>
  (approval.category === 'file' && outsideText(approval)) || translate(`approval.verb.${approval.category}`)

/** What stands behind that verb. Many summaries begin with the same. */
export function bandSubject(approval: ApprovalView): string | null {
  const { command, path } = approval
  const [subject, verb] = [approvalSubject(approval), `${bandVerb(approval)} `]
  return !command && !path && subject?.startsWith(verb) ? subject.slice(verb.length) : subject
}

/** The rule that "always" would save. */
export const savedRuleText = ({ canSaveRule, rulePreview: rule, command }: ApprovalView): string | null =>
  canSaveRule && rule
    ? translate('approval.scope.repo_saves', { rule: spelledOut(command ? redactCommand(rule) : rule) })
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
