/**
 * What a worker's receipt shows for what it has done. All of it comes from agents: texts, paths, and pictures as data. What
 * they have written is shown without the credentials that may stand in it.
 */
import type { FleetEvent, FleetEvidence, FleetReceipt } from '#core/engine/fleet.ts'
import { isRecord } from '#core/records/open.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export interface EvidenceItem {
  label: string
  path: string | null
  kind: string
  mimeType: string | null
  sizeBytes: number | null
  checksum: string | null
  isImage: boolean
  /** The picture itself. */
  dataUrl: string | null
}

export interface EvidenceCheck {
  name: string
  /** Null where nobody says. */
  passed: boolean | null
  detail: string | null
}

export interface FleetEvidenceView {
  summary: string | null
  items: EvidenceItem[]
  checks: EvidenceCheck[]
  previewText: string | null
  truncated: boolean
}

const longestPreview = 4000
/**
 * The limits count what is left after credentials were taken out, since `shown` cuts last.
 */
const longestSummary = 320
const longestLine = 240

/**
 * Gives the trimmed text. Blank strings and everything that isn't a string become null, so callers
 * need to check for null only.
 */
const textOf = (value: unknown) => (typeof value === 'string' && value.trim()) || null
const firstText = (...values: unknown[]) => values.map(textOf).find((text) => text !== null) ?? null
/** Before it is cut: half a secret looks like none. */
const shown = (text: string | null | undefined, longest?: number) =>
  text ? redactCredentials(text).slice(0, longest) : null
/**
 * "shots/a.png" and "shots\a.png" both give "a.png". A path that ends in a slash has an empty last
 * part and is shown whole.
 */
const lastSegment = (path: string) => path.split(/[/\\]/).at(-1) || path

/** No picture that could run or fetch anything. */
const isImageData = (text: string | null) =>
  text !== null && /^data:image\/(?:png|jpeg|webp|gif);base64,[A-Za-z0-9+/=]+$/.test(text)
/**
 * Either sign is enough, the type or the ending. This only sorts items: an SVG counts as a picture
 * here, but its data never passes `isImageData`.
 */
const looksLikeImage = (path: string | null, mimeType: string | null) =>
  /^image\//i.test(mimeType ?? '') || /\.(?:png|jpe?g|webp|gif|svg|avif)$/i.test(path ?? '')

/**
 * The starting point for items of which little is known; what is known is spread over it.
 */
const noItem = { path: null, mimeType: null, sizeBytes: null, checksum: null, dataUrl: null }

/**
 * Agents list evidence as plain strings or as records, and both end up in the same shape. Null
 * means that there is nothing to show.
 */
function itemOf(value: unknown): EvidenceItem | null {
  const text = textOf(value)
  if (text !== null) {
    // Has to come before the path is looked at, or the whole data text would be taken for a path.
    if (isImageData(text)) {
      return { ...noItem, label: translate('fleet.evidence.image'), kind: 'screenshot', isImage: true, dataUrl: text }
    }
    const isImage = looksLikeImage(text, null)
    return { ...noItem, label: lastSegment(text), path: text, kind: isImage ? 'screenshot' : 'artifact', isImage }
  }
  if (!isRecord(value)) return null
  const path = firstText(value.path, value.file)
  const mimeType = firstText(value.mime_type, value.mimeType)
  // Takes the first field that holds an allowed picture, not the first that is filled, so an unfit
  // `data_url` doesn't hide a good `dataUrl`.
  const dataUrl = [value.data_url, value.dataUrl, value.image_data_url].map(textOf).find(isImageData) ?? null
  // The agent's own words come first, then the file's name, then a general word for a picture. A
  // record with none of them is dropped below, as there would be nothing to call it.
  const label = firstText(
    value.label,
    value.caption,
    path && lastSegment(path),
    dataUrl && translate('fleet.evidence.image'),
  )
  if (!label) return null
  const isImage = dataUrl !== null || looksLikeImage(path, mimeType)
  // A kind that the agent gives wins over the guess from the picture. The size is taken only as a
  // number, so "120" as text counts as unknown.
  return {
    ...{ label, path, mimeType, dataUrl, isImage },
    kind: textOf(value.kind) ?? (isImage ? 'screenshot' : 'artifact'),
    sizeBytes: typeof value.size_bytes === 'number' ? value.size_bytes : null,
    checksum: textOf(value.checksum),
  }
}

export function evidenceItemsOf(content: unknown): EvidenceItem[] {
  if (!isRecord(content)) return []
  const lists = [content.screenshots, content.images, content.artifacts, content.evidence]
  // The order of the lists is the order on the page. What isn't a list is skipped, and the empty
  // array makes `flatMap` drop entries that gave no item.
  return lists.flatMap((list) => (Array.isArray(list) ? list.flatMap((one) => itemOf(one) ?? []) : []))
}

const statusWords: Readonly<Record<string, boolean>> = {
  ...{ pass: true, passed: true, ok: true },
  ...{ fail: false, failed: false, error: false },
}

export function evidenceChecksOf(content: unknown): EvidenceCheck[] {
  const checks = isRecord(content) && Array.isArray(content.checks) ? content.checks.filter(isRecord) : []
  return checks.flatMap((check) => {
    // A check without a name of its own goes by its command, then its id. With none of the three
    // it is left out.
    const name = firstText(check.name, check.command, check.id)
    if (!name) return []
    // Looks for a real boolean, so that `passed: false` is found too and isn't overruled by `ok`
    // or the status.
    const told = [check.passed, check.ok].find((one) => typeof one === 'boolean')
    // The status only counts where no boolean was given: "Passed" becomes true, "failed" false,
    // and "skipped" stays null.
    const passed = told ?? statusWords[textOf(check.status)?.toLowerCase() ?? ''] ?? null
    const detail = firstText(check.summary, check.message, check.notes)
    return { name: redactCredentials(name), passed, detail: detail && redactCredentials(detail) }
  })
}

/** The same file stands there once, with all that is known of it. */
function merge(items: readonly EvidenceItem[]): EvidenceItem[] {
  const merged: EvidenceItem[] = []
  for (const item of items) {
    // An item with a path is the same as another with that path, whatever their labels. Without a
    // path, kind and label must both agree.
    const same = merged.find(({ path, kind, label }) =>
      item.path ? path === item.path : kind === item.kind && label === item.label,
    )
    // A copy, because later items fill its gaps and the caller's own objects must stay as they
    // are.
    if (!same) merged.push({ ...item })
    else {
      // Only gaps are filled, so what came first stays. With a size of 10 known and 12 arriving
      // later, 10 is kept. `isImage` becomes true as soon as one of them says so.
      same.dataUrl ??= item.dataUrl
      same.mimeType ??= item.mimeType
      same.checksum ??= item.checksum
      same.sizeBytes ??= item.sizeBytes
      same.isImage ||= item.isImage
    }
  }
  return merged
}

/** `evidence`: null until somebody has asked for it. */
export function buildEvidenceView(receipt: FleetReceipt, evidence: FleetEvidence | null): FleetEvidenceView {
  // The receipt's artifacts and notes are shown even while the evidence is null; checks and
  // preview stay empty until it is there.
  const content = evidence?.content
  const artifacts = receipt.artifacts.map((artifact): EvidenceItem => {
    const { kind, mime_type: mimeType = null, size_bytes: sizeBytes = null, checksum = null } = artifact
    // A blank path counts as none, and the item is then called by its kind.
    const path = artifact.path.trim() || null
    const isImage = looksLikeImage(path, mimeType)
    return { ...noItem, label: path ? lastSegment(path) : kind, path, kind, mimeType, sizeBytes, checksum, isImage }
  })
  const noted = firstText(receipt.score?.notes, receipt.failure_class)
  const text = textOf(content)
  const told = isRecord(content)
    ? firstText(content.summary, content.verdict, content.message, content.notes, content.reason)
    : null
  // A record is shown as indented JSON, a string as it stands. Other content, such as a list, has
  // no preview.
  const preview = isRecord(content) ? JSON.stringify(content, null, 2) : text
  // The summary is what the content says of itself, cut at 320 characters; failing that the
  // receipt's note, uncut; failing that the first line of a plain text, cut at 240. The receipt's
  // artifacts go into `merge` first, so their details win over those of the evidence.
  return {
    summary: shown(told, longestSummary) ?? shown(noted) ?? shown(text?.split('\n', 1)[0], longestLine),
    items: merge([...artifacts, ...evidenceItemsOf(content)]),
    checks: evidenceChecksOf(content),
    previewText: shown(preview, longestPreview),
    truncated: evidence?.truncated ?? false,
  }
}

/** One line for an event. */
export function fleetEventSummary({ event, payload }: FleetEvent): string {
  const clip = (text: string | null) => shown(text, longestLine)
  // A payload of plain text is its own summary. Without any text the name of the event has to do.
  if (!isRecord(payload)) return clip(textOf(payload)) ?? event
  const { summary, reason, tool, call_id: call, result, model, message } = payload
  const { input_tokens: input, output_tokens: output, exit_code: exit, restart_count: restarts } = payload
  const isNumber = (value: unknown): value is number => typeof value === 'number'
  // The order decides: a payload with both `tool` "grep" and an exit code shows the tool alone.
  // Tokens need both numbers. An exit code of 0 still counts, because the type is tested and not
  // the value.
  const lines = [
    () => clip(firstText(summary, reason)),
    () => textOf(tool) && `${textOf(tool)}${textOf(call) ? ` (${textOf(call)})` : ''}`,
    () => textOf(result) && translate('fleet.event.result', { result: textOf(result)! }),
    () =>
      isNumber(input) &&
      isNumber(output) &&
      translate('fleet.event.tokens', { input: formatNumber(input), output: formatNumber(output) }),
    () => textOf(model) && translate('fleet.event.model', { model: textOf(model)! }),
    () => isNumber(exit) && translate('fleet.event.exit_code', { code: exit }),
    () => isNumber(restarts) && translate('fleet.event.restart', { n: restarts }),
    () => clip(textOf(message)),
  ]
  // Each line is made only when those before it gave nothing, and the first that has text ends the
  // search.
  for (const line of lines) {
    const text = line()
    if (text) return text
  }
  return event
}
