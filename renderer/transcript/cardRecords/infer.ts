/** Cards that nobody asked for, recognised in what a call did: a sign-in is due, a setup failed, a document was written. */
import { parseJsonText } from '#renderer/foundation/thread/tools.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'
import {
  artifactTitleOf,
  connectionCard,
  type Fields,
  firstWritten,
  isMarkdownName,
  maintenanceCard,
  markdownCard,
  type VuzezCardRecord,
  wholeNumber,
} from './cards.ts'
import { authenticationFailed, connectorOfTool, isConnectorTool, namesConnector } from './connectors.ts'

/** As much of an item as a card is read from. */
export type CardSource = Partial<Pick<EngineItem, 'kind' | 'status' | 'summary' | 'detail' | 'metadata'>>

/** An object, or the text of one. */
export function objectOf(value: unknown): Fields | null {
  // A text that gives no object, such as a plain sentence or a JSON list, ends as null, so callers
  // need not ask first whether it was JSON.
  const parsed = typeof value === 'string' ? parseJsonText(value) : value
  return isRecord(parsed) ? parsed : null
}

type Call = ReturnType<typeof readCall>

/**
 * Brings the different spellings of one fact together, so that what follows need not know which
 * tool spoke. For the command, the metadata comes before the tool's input. `text` holds summary
 * and detail on separate lines, as the patterns search both.
 */
function readCall(item: CardSource) {
  const told: Fields = item.metadata ?? {}
  const input = objectOf(told.tool_input) ?? {}
  const summary = firstWritten(item.summary)
  const detail = firstWritten(item.detail)
  return {
    kind: item.kind ?? '',
    name: firstWritten(told.tool_name, told.tool),
    command: firstWritten(told.command, input.command, input.CommandLine, input.cmd),
    text: `${summary}\n${detail}`,
    told,
    input,
    summary,
    detail,
  }
}

/**
 * The lookup is exact in its case, which is why "Bash" is listed beside "bash".
 */
const commandTools = new Set(['bash', 'Bash', 'exec_shell', 'run_command', 'shell', 'setup'])

/**
 * A call that failed can give a sign-in card or a maintenance card, and one that went well can
 * give a document. An item that is still running gives null.
 */
export function inferVuzezCard(item: CardSource): VuzezCardRecord | null {
  const call = readCall(item)
  const { kind, told } = call
  // A due sign-in counts as a failure even if the status says "completed"; otherwise such a call
  // would be searched for a document.
  const hasFailed =
    item.status === 'failed' || kind === 'error' || told.is_error === true || told.auth_required === true
  if (!hasFailed) return !item.status || item.status === 'completed' ? writtenDocument(call) : null
  // A blocked call gets no card, whatever its text says.
  if (told.blocked === true) return null
  const isCommand = kind === 'command_execution' || commandTools.has(call.name) || call.command !== ''
  // The sign-in is tried first, since its card names the service; maintenance gets what is left.
  return missingConnection(call, isCommand) ?? failedMaintenance(call, isCommand)
}

/** Of a text that is trimmed. */
const firstLine = (text: string) => text.split('\n', 1)[0]!.trim()

/**
 * A command counts as a connector just when its metadata names one or says that a sign-in is due.
 * A "git fetch" that fails with "401" and has no such metadata therefore goes on to
 * failedMaintenance. The result is null too when no name for the service can be found.
 */
function missingConnection({ kind, name, told, text, summary, detail }: Call, isCommand: boolean) {
  const isConnector = namesConnector(told) || (!isCommand && isConnectorTool(kind, name, text))
  if (!isConnector || !(told.auth_required === true || authenticationFailed.test(text))) return null
  const found = connectorOfTool(name, told, text)
  // Who says outright that a sign-in is due keeps the summary for what was to be done.
  const reason = firstLine((told.auth_required === true && detail) || summary || detail)
  return found && connectionCard(found.connector, found.providerId ?? '', reason, told.scopes)
}

/**
 * The "m" flag makes ^ and $ work on each line: "yarn" alone on a line counts as an install, while
 * "yarn build" does not.
 */
const upkeepCommand = new RegExp(
  `^[ \\t]*yarn[ \\t]*$|\\b(?:${[
    'git (?:pull|fetch|submodule|clone|worktree)',
    'npm (?:ci|install)|pnpm (?:install|i)|yarn (?:install|add)|bun install',
    'cargo fetch|pip3? install|uv sync|bundle install|poetry install|go mod download',
  ].join('|')})\\b`,
  'im',
)
/**
 * These phrases are enough by themselves, even for an item that is no command.
 */
const upkeepFailed =
  /pull commands? for .{1,200}? failed|maintenance command|setup (?:script|command) failed|failed to run and returned with a return code/i
/**
 * "exited with code 128" gives "128", and a minus sign is kept.
 */
const exitCodeWords = /\b(?:exit code|return code(?: of)?|exited with(?: code)?)[ :]+(-?\d+)/i
/**
 * "pull failed in acme/site." gives "acme/site": the last character can't be a full stop, so the
 * end of a sentence stays outside.
 */
const repositoryWords = /\b(?:for|in|from) ([\w.-]+\/[\w.-]*[\w-])/

function failedMaintenance(call: Call, isCommand: boolean) {
  const { told, text, summary, detail } = call
  // Some calls tell their command just in the summary: "git pull failed" gives "git pull". It is
  // trimmed because the pattern for a bare "yarn" takes the spaces around it along.
  const named = upkeepCommand.exec(summary)?.[0].trim() ?? ''
  const isUpkeep = isCommand && (named !== '' || upkeepCommand.test(call.command))
  if (!isUpkeep && !upkeepFailed.test(text)) return null

  const command = call.command || named
  // The fields come before the words in the text. `??` keeps an exit code of 0, which `||` would
  // pass over.
  const exitCode =
    wholeNumber(told.exit_code) ?? wholeNumber(told.exitCode) ?? wholeNumber(exitCodeWords.exec(text)?.[1])
  // A summary that begins with "{" is data and no sentence, so it is left blank here. The output
  // still falls back to the whole summary when there is no detail.
  const facts = {
    environment: firstWritten(told.environmentName, told.environment, repositoryWords.exec(text)?.[1]),
    summary: summary.startsWith('{') ? '' : firstLine(summary),
    output: detail || summary,
    command,
    exitCode,
  }
  return maintenanceCard(facts, told)
}

const writingTool = /^(?:write|write_file|edit|edit_file|save_artifact|create_file|turn_artifact|file_change|file)$/i
/**
 * Finds the path in a summary such as "Wrote docs/plan.md today", which gives "docs/plan.md".
 */
const markdownFile = /(?<![\w./\\-])[\w./\\-]+\.(?:markdown|mdx|md)\b/i
/**
 * In characters; a shorter text gives no card.
 */
const SHORTEST_DOCUMENT = 24

function isWriting({ kind, name, told, input }: Call): boolean {
  if (kind === 'file_change' || told.artifact_kind === 'markdown') return true
  // This one also reads.
  if (name === 'File') return input.action === 'write' || input.action === 'edit' || input.action === 'patch'
  return writingTool.test(name)
}

/**
 * Needs a Markdown path and enough text. The path comes from a field if there is one, else from
 * the summary.
 */
function writtenDocument(call: Call) {
  if (!isWriting(call)) return null
  const { told, input, summary, detail } = call
  const given = firstWritten(told.path, told.file_path, input.path, input.file_path, input.Path, input.target_file)
  const path = given || (markdownFile.exec(summary)?.[0] ?? '')
  if (!isMarkdownName(path)) return null
  // The metadata comes before the tool's input, and the detail is the last resort. It has to hold
  // a "#" or a line break, so that a single line like "The file has been written" is not taken for
  // the document.
  const text =
    firstWritten(told.markdown, told.content) ||
    firstWritten(input.content, input.Content, input.markdown, input.new_string, input.Replacement) ||
    (/[#\n]/.test(detail) ? detail : '')
  return text.length >= SHORTEST_DOCUMENT ? markdownCard(artifactTitleOf(text, path), path, text) : null
}
