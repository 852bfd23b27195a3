/**
 * What is published: a folder with a file for each channel, "latest.json" and "beta.json", and beside them the programs
 * that these name. Each names one version, with an Ed25519 signature over `signedText`. Nothing of a release is fetched
 * before that has been checked, and nothing runs whose checksum isn't the signed one.
 */
import { createPublicKey, type KeyObject, verify } from 'node:crypto'
import { z } from '#core/schema.ts'

export type Channel = 'latest' | 'beta'

export const Release = z.object({
  version: z
    .string()
    .max(64)
    .regex(/^\d+\.\d+\.\d+(-[\w.-]+)?(\+[\w.-]+)?$/),
  notes: z.string().default(''),
  /** A name in the same folder. */
  file: z
    .string()
    .max(200)
    .regex(/^\w[\w .+-]*$/),
  size: z.int().min(1),
  /** In hexadecimal digits. */
  sha512: z.string().regex(/^[0-9a-f]{128}$/),
  /** In base64. */
  signature: z.string().max(200),
})
export type Release = z.infer<typeof Release>

export const signedText = ({ version, file, size, sha512 }: Omit<Release, 'notes' | 'signature'>) =>
  [version, file, size, sha512].join('\n')

export const isSigned = (release: Release, key: KeyObject) =>
  verify(null, Buffer.from(signedText(release)), key, Buffer.from(release.signature, 'base64'))

/** A public key as base64 of its DER form (SPKI); null when it is none for these signatures. */
export function readKey(text: string): KeyObject | null {
  try {
    const key = createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' })
    return key.asymmetricKeyType === 'ed25519' ? key : null
  } catch {
    return null
  }
}

const entities = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'" }
const notesLimit = 700

/** As plain text, for a message box. */
export function cleanReleaseNotes(notes: string): string {
  let text = notes.replace(/<\/(p|li|h\d)\s*>/gi, '\n').replace(/<[^<>]*>/g, '')
  for (const [entity, character] of Object.entries(entities)) text = text.replaceAll(entity, character)
  text = text
    .replace(/^#+\s*/gm, '')
    .replace(/\*\*(.+?)\*\*/g, '$1')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return text.length > notesLimit ? `${text.slice(0, notesLimit).replace(/\s+\S*$/, '')}…` : text
}
