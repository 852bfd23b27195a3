/**
 * Whether a connector of another program can be taken over as it is. What would work differently here, or can't be known, is
 * said in its notes.
 */
import { judgeAddress } from './judgeAddress.ts'
import { judgeCommand } from './judgeCommand.ts'
import { createNotes, type Notes } from './notes.ts'
import type { Description } from './shapes.ts'
import type { CarriedServer, Target } from './target.ts'
import { readTexts, type SetupContext } from './values.ts'

/**
 * The target without its server part. That part goes into `body`, which is null together with
 * `saveAs` when a note blocks.
 */
export interface SetupCandidate extends Omit<Target, 'server'> {
  name: string
  saveAs: string | null
  body: (CarriedServer & { name: string; enabled: false }) | null
  notes: Notes
}

const ownServers = ['ridavuz-cu', 'ridavuz-browser']
const toolName = /^\w[\w.-]{0,127}$/

const nowhere: Target = { kind: null, target: '', fingerprint: null, server: {} }

/** A name that the Engine takes, as near to this one as can be. */
export function safeServerName(text: string): string | null {
  // 'my server!' becomes 'my-server-' and then 'my-server', while '..' becomes '-' and then
  // nothing, so null. Hyphens at the end go last, as the cut at 64 can leave one there.
  const name = text
    .trim()
    .replace(/[^\w.-]+|\.{2,}/g, '-')
    .replace(/^[^\w]+/, '')
    .slice(0, 64)
    .replace(/-+$/, '')
  return name || null
}

export function judgeSetupServer(name: string, description: Description, context: SetupContext): SetupCandidate {
  const notes = createNotes(description.notes)
  const saveAs = safeServerName(name)
  if (saveAs === null) notes.add('invalid_name')
  else if (saveAs !== name) notes.add('renamed', saveAs)
  // Adds to the same notes, so it has to run before they are asked below whether anything blocks.
  const { server, ...target } = judgeTarget(name, description, notes, context)
  const tools = { enabled_tools: toolsIn(description.allowedTools), disabled_tools: toolsIn(description.deniedTools) }
  // An empty list is left out, so that the body has no filter where none was given.
  const filters = Object.fromEntries(Object.entries(tools).filter(([, names]) => names.length > 0))
  if (target.kind && Object.keys(filters).length > 0) notes.add('tools_filter')
  const isCarried = saveAs !== null && !notes.has('blocks')
  return {
    ...{ name, ...target, notes },
    saveAs: isCarried ? saveAs : null,
    body: isCarried ? { name: saveAs, enabled: false, ...server, ...filters } : null,
  }
}

function judgeTarget(name: string, description: Description, notes: Notes, context: SetupContext): Target {
  const { command, url, isOff } = description
  // The command is still of unknown type here, hence String. An entry is refused by its name in
  // any case, or by these words anywhere in its command.
  if (ownServers.includes(name.toLowerCase()) || /ridavuz computer use/i.test(String(command))) {
    notes.add('own_server')
    return nowhere
  }
  // The note came with the description and blocks already, so no second one about a missing target
  // is added.
  if (description.notes.includes('app_extension')) return nowhere
  const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''
  // Equal means both or neither, and neither can be judged. An empty string counts as not given,
  // so a command of '' beside an address is still an address.
  if (isGiven(command) === isGiven(url)) {
    notes.add('no_target')
    return nowhere
  }
  if (isOff) notes.add('off_at_source')
  return isGiven(command) ? judgeCommand(description, notes, context) : judgeAddress(description, notes, context)
}

function toolsIn(given: unknown): string[] {
  const names = readTexts(given) ?? []
  return names.every((name) => toolName.test(name)) ? names : []
}
