/** Cards that a tool asks for by name. */
import { normalizeVuzezColorway } from '#core/templates/template.ts'
import { firstOf } from '#renderer/foundation/thread/receiptsText.ts'
import {
  CARD_CHANNELS,
  CHANNEL_STATUSES,
  type ChannelCard,
  clean,
  cleanList,
  connectionCard,
  type Fields,
  firstText,
  firstWritten,
  lastSegment,
  maintenanceCard,
  markdownCard,
  type VuzezCardRecord,
  wholeNumber,
} from './cards.ts'

/**
 * Gives null when the payload lacks what its card can't do without.
 */
type Reader = (payload: Fields) => VuzezCardRecord | null

/**
 * A name is required. `connected` is taken over just as a real boolean, so the text "true" leaves
 * the card as connectionCard made it.
 */
const readConnection: Reader = ({ connector, server, providerId, provider, reason, scopes, connected }) => {
  const name = firstText(connector, server)
  if (!name) return null
  const card = connectionCard(name, firstWritten(providerId, provider), firstWritten(reason), scopes)
  return typeof connected === 'boolean' ? { ...card, connected } : card
}

const readMaintenance: Reader = (payload) => {
  const environment = firstWritten(payload.environmentName, payload.environment, payload.repository)
  const command = firstWritten(payload.command)
  // `??` lets an exit code of 0 stand, and below it counts as a sign that something ran.
  const exitCode = wholeNumber(payload.exitCode) ?? wholeNumber(payload.exit_code)
  const output = firstText(payload.output, payload.outputTail, payload.output_tail)
  const summary = firstWritten(payload.summary)
  const card = maintenanceCard({ environment, summary, command, exitCode, output }, payload)
  const hasRun = command !== '' || exitCode !== undefined
  // An environment alone says nothing about what went wrong, so it gives no card. The missing
  // tools and stale lockfiles are asked of the finished card, since maintenanceCard reads them
  // from the payload.
  return hasRun || summary || output || card.missingTools.length || card.staleLockfiles.length ? card : null
}

/**
 * Without a title the last part of the path serves; if that is missing too, or the text is, there
 * is no card.
 */
const readMarkdown: Reader = (payload) => {
  const path = firstWritten(payload.path)
  const title = firstWritten(payload.title) || lastSegment(path)
  const text = firstWritten(payload.markdown, payload.content)
  const { wordCount } = payload
  // A count that is no finite number above 0 is passed on as undefined. A usable one is rounded
  // down, so 12.7 becomes 12.
  const isCounted = typeof wordCount === 'number' && Number.isFinite(wordCount) && wordCount > 0
  return title && text ? markdownCard(title, path, text, isCounted ? Math.floor(wordCount) : undefined) : null
}

/**
 * Just the target is required. An unknown or missing status becomes "connected", an unknown
 * channel becomes "slack", and an empty detail becomes null.
 */
const readChannel: Reader = (payload) => {
  const target = firstWritten(payload.target)
  if (!target) return null
  return {
    kind: 'channel_status',
    channel: normalizeCardChannel(payload.channel),
    target: clean(target, 100),
    status: CHANNEL_STATUSES.find((status) => status === payload.status) ?? 'connected',
    detail: clean(firstWritten(payload.detail), 240) || null,
  }
}

/**
 * Name and purpose are both required. Texts and lists are cut to fixed lengths, and `instructions`
 * is left out altogether when neither it nor `soul` was written.
 */
const readProposal: Reader = (payload) => {
  const name = firstWritten(payload.name)
  const purpose = firstWritten(payload.purpose)
  if (!name || !purpose) return null
  const instructions = firstWritten(payload.instructions, payload.soul)
  return {
    kind: 'vuzez_proposal',
    name: clean(name, 60),
    purpose: clean(purpose, 160),
    color: normalizeVuzezColorway(payload.color),
    suggestedAgent: firstOf(firstWritten(payload.suggestedAgent), 60) || null,
    suggestedTriggers: cleanList(payload.suggestedTriggers ?? payload.triggers, 6),
    ...(instructions && { instructions: clean(instructions, 4000) }),
  }
}

/**
 * Several names lead to one reader. The keys are typed as unknown so that whatever a payload has
 * as its kind can be looked up; a number or an object finds nothing.
 */
const readers = new Map<unknown, Reader>([
  ['connection_required', readConnection],
  ['oauth_elicitation', readConnection],
  ['maintenance_warning', readMaintenance],
  ['environment_preflight', readMaintenance],
  ['environment.maintenance_warning', readMaintenance],
  ['markdown_artifact', readMarkdown],
  ['channel_status', readChannel],
  ['vuzez_proposal', readProposal],
  ['specialist_vuzez', readProposal],
])

export function parseVuzezCardPayload(payload: Fields): VuzezCardRecord | null {
  // A payload can name its card in `vuzez_card` as a text. If that field is missing or holds
  // something else, `kind` is used.
  const kind = typeof payload.vuzez_card === 'string' ? payload.vuzez_card : payload.kind
  // Null for an unknown kind matters to vuzezCardOf, which then tries its next source.
  return readers.get(kind)?.(payload) ?? null
}

/**
 * The keys are in lower case because the name is put in lower case before the lookup: "SMS" gives
 * "phone".
 */
const otherChannelNames = new Map<string, ChannelCard['channel']>([
  ['sms', 'phone'],
  ['apple_messages', 'imessage'],
  ['messages', 'imessage'],
  ['weixin', 'wechat'],
])

/**
 * A channel's own name must match exactly, case included; after that the other names are tried.
 * Whatever is left, a missing value too, becomes "slack".
 */
export const normalizeCardChannel = (value: unknown): ChannelCard['channel'] =>
  CARD_CHANNELS.find((channel) => channel === value) ??
  otherChannelNames.get(firstWritten(value).toLowerCase()) ??
  'slack'
