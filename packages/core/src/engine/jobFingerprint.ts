/**
 * What binds the key of an operation to one request. Page and Engine sign the same text with the key, so each can tell
 * whether the other speaks of the same command.
 */
import type { JobPurpose } from './jobs.ts'

export interface JobRequest {
  threadId: string
  workspace: string
  command: string
  env: Readonly<Record<string, string>>
  timeoutMs: number
  purpose: JobPurpose
}

/** As the Engine keeps it. */
export const trimCommand = (command: string): string =>
  command.replace(/^\p{White_Space}+/u, '').replace(/(?<!\p{White_Space})\p{White_Space}+$/u, '')

/** The order of their bytes in UTF-8, which isn't that of JavaScript's texts. */
function compareBytes(a: string, b: string): number {
  const [ours, theirs] = [[...a], [...b]]
  const at = ours.findIndex((letter, index) => letter !== theirs[index])
  return at < 0 ? ours.length - theirs.length : ours[at]!.codePointAt(0)! - (theirs[at]?.codePointAt(0) ?? -1)
}

function textOf({ threadId, workspace, command, env, timeoutMs, purpose }: JobRequest): string {
  const variables = Object.entries(env).sort(([a], [b]) => compareBytes(a, b))
  const said = [threadId, workspace, trimCommand(command), null, timeoutMs, false, variables, purpose]
  return JSON.stringify([2, ...said])
}

/** What browsers and Node both have. */
interface Web {
  TextEncoder: new () => { encode(text: string): Uint8Array }
  crypto: {
    subtle: {
      importKey(form: 'raw', key: Uint8Array, how: object, canLeave: boolean, uses: string[]): Promise<unknown>
      sign(how: string, key: unknown, text: Uint8Array): Promise<ArrayBuffer>
    }
  }
}

const web = globalThis as unknown as Web

/** HMAC-SHA-256 in hexadecimal. Rejects where a browser offers no cryptography. */
export async function jobRequestFingerprint(key: string, request: JobRequest): Promise<string> {
  const { subtle } = web.crypto
  const encoder = new web.TextEncoder()
  const secret = await subtle.importKey('raw', encoder.encode(key), { name: 'HMAC', hash: 'SHA-256' }, false, ['sign'])
  const signed = await subtle.sign('HMAC', secret, encoder.encode(textOf(request)))
  return [...new Uint8Array(signed)].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
