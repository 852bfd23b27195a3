/**
 * A template as a link: `ridavuz://vuzez/#vuzez-template=TOKEN`. The token is the template as JSON in base64url, and
 * may carry a signature of the platform behind a dot.
 */
import { fromBase64Url, toBase64Url } from '#core/web.ts'
import { normalizeVuzezTemplate, type VuzezTemplate } from './template.ts'

const mark = 'vuzez-template='

export interface LinkedVuzezTemplate extends VuzezTemplate {
  signature?: string
  /** The whole token, which the platform can check. */
  signedToken?: string
}

/** The fragment of a link, with its "#". */
export function encodeVuzezTemplate(template: Parameters<typeof normalizeVuzezTemplate>[0]) {
  const { instructions, ...sent } = normalizeVuzezTemplate(template)
  return `#${mark}${toBase64Url(JSON.stringify(sent))}`
}

/** Reads a link, its fragment or the bare token. */
export function parseVuzezTemplateLink(given: string): LinkedVuzezTemplate | null {
  const text = given.trim()
  const at = text.indexOf(mark)
  const token = at < 0 ? text.replace(/^#/, '') : text.slice(at + mark.length).split(/[&#\s]/, 1)[0]!
  if (token.length > 16_384) return null
  const [, payload, signature] = /^([\w-]+)(?:\.([\w-]{16,}))?$/.exec(token) ?? []
  const template = payload === undefined ? null : readPayload(payload)
  return template && signature ? { ...template, signature, signedToken: token } : template
}

function readPayload(payload: string) {
  let record: unknown
  try {
    record = JSON.parse(fromBase64Url(payload))
  } catch {
    return null
  }
  if (typeof record !== 'object' || record === null || Array.isArray(record)) return null
  const { version = 1, name } = record as { version?: unknown; name?: unknown }
  if (version !== 1 || typeof name !== 'string' || name.trim() === '') return null
  return normalizeVuzezTemplate(record)
}
