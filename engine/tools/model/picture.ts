import { imageTypeOf } from '#core/records/images.ts'

/** More is taken by no provider. */
const largest = 3_500_000

/** A picture of a kind that models read, by what the file is and not by its name. */
export function pictureIn(dataBase64: string): { mime: string; dataBase64: string } | null {
  const mime = imageTypeOf(Buffer.from(dataBase64.slice(0, 24), 'base64').toString('latin1'))
  return mime && dataBase64.length * 0.75 <= largest ? { mime, dataBase64 } : null
}
