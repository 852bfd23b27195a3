const beginnings: [mime: string, begins: RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8/],
  ['image/webp', /^RIFF.{4}WEBP/s],
]
/** More is taken by no provider. */
const largest = 3_500_000

/** A picture of a kind that models read, by what the file is and not by its name. */
export function pictureIn(dataBase64: string): { mime: string; dataBase64: string } | null {
  const begin = Buffer.from(dataBase64.slice(0, 24), 'base64').toString('latin1')
  const mime = beginnings.find(([, begins]) => begins.test(begin))?.[0]
  return mime && dataBase64.length * 0.75 <= largest ? { mime, dataBase64 } : null
}
