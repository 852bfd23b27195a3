/** What was said in calls, kept for the composer that each call belongs to. */
import { z } from '#core/schema.ts'
import { createSignal, type Off } from '#core/signal.ts'
import {
  moveRecordsWithPrefix,
  onRecordsChanged,
  readRecordsWithPrefix,
  writeRecord,
} from '#renderer/foundation/kept/records.ts'
import { read } from '#core/records/open.ts'

export const VOICE_PROVIDER_NAMES = {
  openai: 'OpenAI',
  google: 'Google Gemini',
  xai: 'xAI Grok',
  alibaba: 'Alibaba Qwen',
} as const

export interface VoicePlace {
  account: string | null
  workspace: string | null
  composerKey: string
}

export interface VoiceTargetRecord extends VoicePlace {
  incarnation: string | null
  threadId: string | null
  callId: string
}

type MovedTo = VoicePlace & Pick<VoiceTargetRecord, 'threadId'>

const VoiceSegment = z.object({ role: z.string(), text: z.string(), segment: z.union([z.string(), z.number()]) })
export type VoiceSegment = z.infer<typeof VoiceSegment>

const VoiceSegmentRecord = z.object({
  ...VoiceSegment.shape,
  recordKey: z.string(),
  callId: z.string(),
  at: z.number(),
  order: z.number(),
  /** The database refused it: it lasts as long as the page. */
  temporary: z.boolean().optional(),
})
export type VoiceSegmentRecord = z.infer<typeof VoiceSegmentRecord>

export const voiceRecordPrefix = ({ account, workspace, composerKey }: VoicePlace): string =>
  `voice:${JSON.stringify([account, workspace, composerKey])}:`

const temporary = new Map<string, VoiceSegmentRecord>()
/** What a call has reported so far; a window has one at a time. */
let recorded = { callId: '', segments: new Set<string>() }
const changed = createSignal()
const moved = createSignal<[from: VoicePlace, to: MovedTo]>()
let clearings = 0

// The database tells of its own changes, in this window and in the others.
onRecordsChanged((keys) => {
  if (keys.some((key) => key.startsWith('voice:'))) changed.tell()
})

addEventListener('ridavuz:clear-records', () => {
  clearings++
  temporary.clear()
  changed.tell()
})

export const subscribeVoiceHistory = (listener: () => void): Off => changed.on(listener)

/** A call may report a segment more than once. */
export async function recordVoiceSegment(target: VoiceTargetRecord, said: VoiceSegment): Promise<void> {
  const { role, text, segment } = said
  const { callId } = target
  const key = JSON.stringify([callId, role, segment])
  if (recorded.callId !== callId) recorded = { callId, segments: new Set() }
  const { segments } = recorded
  if (text.trim() === '' || segments.has(key)) return
  segments.add(key)

  const recordKey = voiceRecordPrefix(target) + key
  const record = { role, text, segment, recordKey, callId, at: Date.now(), order: segments.size }
  const before = clearings
  if ((await writeRecord(recordKey, record)) || clearings !== before) return
  temporary.set(recordKey, { ...record, temporary: true })
  changed.tell()
}

const temporaryUnder = (prefix: string) =>
  [...temporary.values()].filter(({ recordKey }) => recordKey.startsWith(prefix))

export async function readVoiceHistory(prefix: string): Promise<VoiceSegmentRecord[]> {
  const kept = await readRecordsWithPrefix(prefix).catch(() => [])
  const records = kept.flatMap(({ value }) => read(VoiceSegmentRecord, value) ?? [])
  return [...records, ...temporaryUnder(prefix)].sort((one, other) => one.at - other.at || one.order - other.order)
}

/** For a call that goes on meanwhile. */
export const onVoiceHistoryMoved = moved.on

/** When a new conversation gets its id, or loses it again. */
export async function moveVoiceHistory(from: VoicePlace, to: MovedTo): Promise<void> {
  const [before, after] = [voiceRecordPrefix(from), voiceRecordPrefix(to)]
  if (before === after) return
  moved.tell(from, to)
  await moveRecordsWithPrefix(before, after, (record, recordKey) => ({ ...(record as object), recordKey }))
  for (const record of temporaryUnder(before)) {
    const recordKey = after + record.recordKey.slice(before.length)
    temporary.delete(record.recordKey)
    temporary.set(recordKey, { ...record, recordKey })
  }
  changed.tell()
}

export async function deleteVoiceHistory(records: readonly VoiceSegmentRecord[]): Promise<void> {
  for (const { recordKey } of records) temporary.delete(recordKey)
  await Promise.all(records.map(({ recordKey }) => writeRecord(recordKey, null)))
  changed.tell()
}
