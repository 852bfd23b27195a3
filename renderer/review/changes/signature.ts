/** Short names for things that are long, or that nobody should read: 8 hexadecimal digits of 32-bit FNV-1a. */
import type { ReviewFile } from './types.ts'

export function fnvHashValues(values: readonly (string | number | boolean | null | undefined)[]): string {
  let hash = 2_166_136_261
  const mix = (unit: number) => {
    hash = Math.imul(hash ^ unit, 16_777_619)
  }
  for (const value of values) {
    const text = `${value ?? ''}`
    for (let at = 0; at < text.length; at++) mix(text.charCodeAt(at))
    mix(255)
  }
  return (hash >>> 0).toString(16).padStart(8, '0')
}

/** Another one whenever the file's content is, however much of its patch came along. */
export const changeSignature = ({ path, revision, added, removed }: ReviewFile): string =>
  fnvHashValues(revision === null ? [path, added, removed] : [path, revision])
